// STRCMP: whether texts are equal, in whole or in their first bytes.
#include <cctype>
#include <string_view>
#include "builtins/elementary/tq_strings.h"

namespace tq {

TQ_KEYWORDS(sf_strcmp, fold_case);

static bool equal(std::string_view x, std::string_view y, bool fold_case) {
  if (!fold_case || x.size() != y.size()) return x == y;
  return std::equal(x.begin(), x.end(), y.begin(), [](unsigned char p, unsigned char q) {
    return p == q || toupper(p) == toupper(q);
  });
}

void sf_strcmp(const s_arg& a) {
  check_args(a);
  check_texts(a, 0);
  check_texts(a, 1);
  const size_t n = a.count > 2 ? size_t(count_arg(a, 2)) : std::string::npos;
  const bool fold_case = a.key_set(k_fold_case);
  const c_texts left(a, 0), right(a, 1);
  // A scalar meets every text of the other side; of two arrays the shorter one counts.
  const bool is_left = !right.shape() || (left.shape() && left.size() < right.size());
  uint8_t* result = create_like<uint8_t>(a.result, is_left ? left.shape() : right.shape());
  const int left_step = left.shape() != nullptr, right_step = right.shape() != nullptr;
  for (int i = 0, count = a.result->nelem(); i < count; ++i) {
    const std::string_view x = left[i * left_step], y = right[i * right_step];
    result[i] = equal(x.substr(0, n), y.substr(0, n), fold_case);
  }
}

}  // namespace tq
