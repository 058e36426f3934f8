// STRPOS: where a text occurs in others.
#include <cstring>
#include "builtins/elementary/tq_strings.h"

namespace tq {

TQ_KEYWORDS(sf_strpos, reverse_offset, reverse_search);

// Both directions take a time linear in the length of the text whatever is searched, unlike std::string::find.
static int32_t find_first(const std::string& text, const std::string& word, size_t start) {
  if (start >= text.size()) return -1;
  const void* found = memmem(text.data() + start, text.size() - start, word.data(), word.size());
  return found ? int32_t(static_cast<const char*>(found) - text.data()) : -1;
}

// The last place at or before `start`: the first one in the reversed text.
static int32_t find_last(const std::string& text, const std::string& reversed_word, size_t start) {
  const size_t size = reversed_word.size();
  if (text.size() < size) return -1;
  const size_t end = std::min(start, text.size() - size) + size;
  const std::string reversed(text.rend() - ptrdiff_t(end), text.rend());
  const int32_t found = find_first(reversed, reversed_word, 0);
  return found < 0 ? -1 : int32_t(end - size) - found;
}

void sf_strpos(const s_arg& a) {
  check_args(a);
  check_texts(a, 0);
  const std::string word = word_arg(a, 1);
  const int64_t position = a.count > 2 ? count_arg(a, 2) : 0;
  const bool backwards = a.key_set(k_reverse_search);
  const bool from_end = a.key_set(k_reverse_offset) || (backwards && a.count < 3);
  const std::string reversed_word(word.rbegin(), word.rend());
  const c_texts texts(a, 0);
  int32_t* result = create_like<int32_t>(a.result, texts.shape());
  for (const std::string& text : texts) {
    const int64_t last = int64_t(text.size()) - 1;
    const size_t start = size_t(from_end ? std::max<int64_t>(last - position, 0) : position);
    // An empty word is found at the position asked for, or else at the last one.
    if (word.empty()) *result++ = int32_t(a.count > 2 ? std::min(last, position) : last);
    else *result++ = backwards ? find_last(text, reversed_word, start) : find_first(text, word, start);
  }
}

}  // namespace tq
