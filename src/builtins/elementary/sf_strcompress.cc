// STRCOMPRESS: one blank in place of each run of white space, or none with /REMOVE_ALL.
#include "builtins/elementary/tq_strings.h"

namespace tq {

TQ_KEYWORDS(sf_strcompress, remove_all);

static bool is_space(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

static void compress(std::string& text, bool remove_all) {
  char* to = text.data();
  bool in_run = remove_all;
  for (const char c : text) {
    if (!is_space(c)) {
      *to++ = c;
      in_run = remove_all;
    } else if (!in_run) {
      *to++ = ' ';
      in_run = true;
    }
  }
  text.resize(size_t(to - text.data()));
}

void sf_strcompress(const s_arg& a) {
  take_texts(a, 0);
  std::string* text = a.result->elems<std::string>();
  for (int i = 0, n = a.result->nelem(); i < n; ++i) compress(text[i], a.key_set(k_remove_all));
}

}  // namespace tq
