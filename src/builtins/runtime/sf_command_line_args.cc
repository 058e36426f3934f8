// COMMAND_LINE_ARGS(): the words of the command line that are meant for the program.
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

TQ_KEYWORDS(sf_command_line_args, count);

void sf_command_line_args(const s_arg& a) {
  const std::vector<std::string>& words = a.session->get_args();
  if (words.empty()) a.result->set_sg("");
  else set_texts(a.result, words);
  c_data count;
  count.set_i4(int32_t(words.size()));
  s_arg::put(a.key(k_count), std::move(count));
}

}  // namespace tq
