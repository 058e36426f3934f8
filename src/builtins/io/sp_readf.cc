// READF [, prompt], unit, variables: from the text of a unit. The next READF goes on in the same line.
#include "builtins/io/tq_unit_args.h"

namespace tq {

TQ_KEYWORDS(sp_readf, format, prompt, transfer_count);

void sp_readf(const s_arg& a) {
  count_transfer(a.key(k_transfer_count), [&](c_file_unit*& unit) {
    int first = 0;
    std::string prompt = prompt_arg(a, k_prompt, first);
    if (a.count - first < 2) throw c_error(err_too_few_args);
    unit = unit_arg(a, first);
    unit->transfer_count = 0;
    unit->prompt = prompt;
    c_read_targets targets(a, first + 1);
    read_values(a, unit, targets, k_format);
  });
}

}  // namespace tq
