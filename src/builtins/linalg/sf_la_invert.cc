// LA_INVERT: the inverse of a matrix. INVERT takes the status as its second argument.
#include "builtins/linalg/tq_factor.h"

namespace tq {

TQ_KEYWORDS(sf_la_invert, double, status);
TQ_KEYWORDS(sf_invert, double);

// Stores the inverse by the factors, which are lost. LAPACK's way to it gains little from threads and makes zeros of NaN,
// so large matrices and those with NaN are solved for the columns of the identity instead.
template <class T>
static int invert(const linalg::c_columns<T>& lu, const linalg::c_scratch<int32_t>& pivots, const c_array_desc* shape,
                  c_data* result) {
  using namespace linalg;
  const int32_t n = lu.rows;
  const T last = lu(n - 1, n - 1);
  if (n < 100 && last == last) {
    c_work<T> w;
    const int info = w.run([&] { return lapack::getri<T>(n, lu, n, pivots, w.work, w.n_work); });
    lu.store(result, shape);
    return info;
  }
  // The columns of the transposed inverse are the rows of the array.
  result->create_array(type_of<T>(), shape, c_data::zero);
  T* const inverse = result->elems<T>();
  for (int64_t i = 0; i < n; ++i) inverse[i * (n + 1)] = 1;
  share_work(n, 128, double(n) * n, [&](int32_t first, int32_t count) {
    lapack::getrs<T>('T', n, count, lu.data(), n, pivots, inverse + int64_t(first) * n, n);
  });
  return 0;
}

void sf_la_invert(const s_arg& a) {
  using namespace linalg;
  const c_data* const matrix = matrix_arg(a, 0);
  const int32_t n = check_square(matrix, s_arg::pos(0));
  with_precision(working_type(a.key(sf_la_invert_key::k_double), {matrix}), [&]<class T>() {
    const c_columns<T> lu(matrix);
    const c_scratch<int32_t> pivots(n);
    int info = factor(lu, pivots.data());
    if (!info) info = invert(lu, pivots, matrix->desc, a.result);
    if (info) a.result->set_i4(0);
    store_outputs(a, {}, info, k_status, singular_matrix);
  });
}

void sf_invert(const s_arg& a) {
  c_data* keys[] = {a.key(sf_invert_key::k_double), a.arg(1)};
  s_arg inner = a;
  inner.count = 1;
  inner.keys = keys;
  inner.n_keys = 2;
  sf_la_invert(inner);
}

}  // namespace tq
