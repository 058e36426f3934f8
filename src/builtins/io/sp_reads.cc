// READS, text, variables: from a string, or from strings as lines.
#include "builtins/io/tq_unit_args.h"

namespace tq {

TQ_KEYWORDS(sp_reads, format);

void sp_reads(const s_arg& a) {
  const c_data* source = a.args[0];
  source->check_def(s_arg::pos(0));
  source->check_sg(s_arg::pos(0));
  if (a.count < 2) throw c_error(err_too_few_args);
  const auto* lines = source->elems<std::string>();
  std::string text;
  if (source->nelem() > 1)  // the last line may be empty
    for (int i = 0; i < source->nelem(); ++i) text.append(lines[i]).append("\n");
  c_file_unit unit;
  unit.open(source->nelem() > 1 ? &text : lines, c_file_unit::string_read);
  c_read_targets targets(a, 1);
  read_values(a, &unit, targets, k_format);
}

}  // namespace tq
