// STRMATCH: whether texts match a wildcard pattern as a whole.
#include <fnmatch.h>
#include "builtins/elementary/tq_strings.h"

namespace tq {

TQ_KEYWORDS(sf_strmatch, fold_case);

void sf_strmatch(const s_arg& a) {
  check_texts(a, 0);
  std::string pattern = word_arg(a, 1);
  const bool fold_case = a.key_set(k_fold_case);
  // Case is folded by lowering both sides: the pattern once here, each text in a copy within the
  // loop.
  if (fold_case) c_util::str_lower(pattern);
  const c_texts texts(a, 0);
  uint8_t* result = create_like<uint8_t>(a.result, texts.shape());
  std::string folded;
  for (const std::string& text : texts) {
    if (fold_case) c_util::str_lower(folded = text);
    // An empty pattern matches nothing, not even an empty text, which fnmatch would accept.
    // Without flags, * also matches slashes and leading dots.
    const int status = pattern.empty() ? FNM_NOMATCH : fnmatch(pattern.c_str(), (fold_case ? folded : text).c_str(), 0);
    if (status < 0) throw c_error(err_never_happens, "");
    *result++ = status == 0;
  }
}

}  // namespace tq
