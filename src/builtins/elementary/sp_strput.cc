// STRPUT: writes a text over part of a variable's texts, whose lengths stay.
#include "builtins/elementary/tq_strings.h"

namespace tq {

void sp_strput(const s_arg& a) {
  check_target(a, 0);
  check_args(a);
  c_data* const target = a.args[0];
  target->check_sg(s_arg::pos(0));
  const std::string source = word_arg(a, 1);
  const size_t position = a.count > 2 ? size_t(count_arg(a, 2)) : 0;
  if (target->segment == c_data::seg_const) return;  // belongs to the code
  target->check_misc(c_data::STRING, target->shape());
  std::string* text = target->elems<std::string>();
  for (int i = 0, n = target->nelem(); i < n; ++i)
    if (position < text[i].size()) source.copy(&text[i][position], text[i].size() - position);
}

}  // namespace tq
