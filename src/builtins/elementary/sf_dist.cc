// DIST: for each element of an array its distance from the nearest corner, as filters in frequency space need it.
#include <algorithm>
#include <cmath>
#include "builtins/tq_args.h"

namespace tq {

void sf_dist(const s_arg& a) {
  const int64_t n = int_arg(a, 0);
  const int64_t m = a.count > 1 ? int_arg(a, 1) : n;
  if (n < 1 || m < 1 || n * m > INT32_MAX)
    throw c_error(err_array_size, 0, int(std::clamp<int64_t>(n * m, INT32_MIN, INT32_MAX)));
  const int32_t extents[] = {int32_t(n), int32_t(m)};
  a.result->create_array(c_data::FLOAT, 2, extents, c_data::no_zero);
  float* row = a.result->elems<float>();
  for (int64_t i = 0; i < m; ++i, row += n) {
    const double y = std::min(i, m - i);
    for (int64_t j = 0; j <= n / 2; ++j) row[j] = std::sqrt(double(j) * j + y * y);
    for (int64_t j = n / 2 + 1; j < n; ++j) row[j] = row[n - j];
  }
}

}  // namespace tq
