// IDENTITY: a square matrix with ones on its diagonal.
#include "builtins/tq_args.h"

namespace tq {

// Creates a cleared n by n matrix, DOUBLE with the keyword and FLOAT without, and then sets every
// (n + 1)th element to one.
TQ_KEYWORDS(sf_identity, double);

template <class T>
static void fill_diagonal(c_data* matrix, int64_t n) {
  T* p = matrix->elems<T>();
  // For n = 3 these are places 0, 4 and 8.
  for (int64_t i = 0; i < n; ++i) p[i * (n + 1)] = 1;
}

void sf_identity(const s_arg& a) {
  const int32_t n = int_arg(a, 0);
  // The product is formed in 64 bits: 46340 passes, 46341 is too large.
  if (n < 0 || int64_t(n) * n > INT32_MAX) throw c_error(err_size_mismatch, s_arg::pos(0));
  const bool is_double = a.key_set(k_double);
  const int32_t extents[] = {n, n};
  a.result->create_array(is_double ? c_data::DOUBLE : c_data::FLOAT, 2, extents, c_data::zero);
  if (is_double) fill_diagonal<double>(a.result, n);
  else fill_diagonal<float>(a.result, n);
}

}  // namespace tq
