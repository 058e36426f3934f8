// STRLOWCASE and STRUPCASE.
#include "builtins/elementary/tq_strings.h"

namespace tq {

// Works in place: take_texts first puts the texts into the result, and change then rewrites each
// of them there.
static void change_case(const s_arg& a, void (*change)(std::string&)) {
  take_texts(a, 0);
  std::string* text = a.result->elems<std::string>();
  for (int i = 0, n = a.result->nelem(); i < n; ++i) change(text[i]);
}

void sf_strlowcase(const s_arg& a) { change_case(a, c_util::str_lower); }
void sf_strupcase(const s_arg& a) { change_case(a, c_util::str_upper); }

}  // namespace tq
