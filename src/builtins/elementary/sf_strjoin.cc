// STRJOIN: joins texts along the first dimension, or all of them with /SINGLE.
#include "builtins/elementary/tq_strings.h"

namespace tq {

TQ_KEYWORDS(sf_strjoin, single);

static std::string join(const std::string* first, int n, const std::string& delimiter) {
  // Delimiters stand only between texts, hence n - 1 of them, and n must be at least 1. Three
  // texts of 2 bytes with a delimiter of 1 need 2 + 6 = 8.
  size_t size = delimiter.size() * size_t(n - 1);
  for (int i = 0; i < n; ++i) size += first[i].size();
  std::string joined;
  joined.reserve(size);
  for (int i = 0; i < n; ++i) {
    if (i) joined += delimiter;
    joined += first[i];
  }
  return joined;
}

void sf_strjoin(const s_arg& a) {
  check_texts(a, 0);
  const std::string delimiter = a.count > 1 ? word_arg(a, 1) : std::string();
  const c_texts texts(a, 0);
  const c_array_desc* shape = texts.shape();
  if (!shape || shape->ndim < 2 || a.key_set(k_single))
    return a.result->set_sg(join(texts.begin(), texts.size(), delimiter));

  const int row = shape->extent(0);
  // The first dimension disappears and the others stay. Texts of shape [3, 4] give 4 results, and
  // joined[1] is made of texts 3 to 5, which lie side by side.
  a.result->create_array(c_data::STRING, shape->ndim - 1, &shape->dims[1], c_data::no_zero);
  std::string* joined = a.result->elems<std::string>();
  for (int i = 0, n = a.result->nelem(); i < n; ++i) joined[i] = join(&texts[i * row], row, delimiter);
}

}  // namespace tq
