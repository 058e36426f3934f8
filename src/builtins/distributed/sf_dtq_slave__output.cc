// DTQ_SLAVE::OUTPUT: the lines that the slave's statements have printed, empty ones left out. CLEAR forgets them there.
#include "builtins/distributed/tq_slaves.h"

namespace tq {

TQ_KEYWORDS(sf_dtq_slave__output, clear);

void sf_dtq_slave__output(const s_arg& a) {
  const std::string text = master_of(a).master_output(slave_arg(a), a.has_key(k_clear) && a.key_set(k_clear));
  std::vector<std::string> lines;
  split_line(text, lines, "\n");
  set_texts(a.result, lines);
}

}  // namespace tq
