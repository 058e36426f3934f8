// LA_INVERT: the inverse of a matrix. INVERT takes the status as its second argument.
#include "builtins/linalg/tq_linalg.h"

namespace tq {

TQ_KEYWORDS(sf_la_invert, double, status);
TQ_KEYWORDS(sf_invert, double);

void sf_la_invert(const s_arg& a) {
  using namespace linalg;
  const c_data* const matrix = matrix_arg(a, 0);
  const int32_t n = check_square(matrix, s_arg::pos(0));
  with_precision(working_type(a.key(sf_la_invert_key::k_double), {matrix}), [&]<class T>() {
    const c_columns<T> inverse(matrix);
    const c_scratch<int32_t> pivots(n);
    int info = lapack::getrf<T>(n, n, inverse, n, pivots);
    if (!info) {
      c_work<T> w;
      info = w.run([&] { return lapack::getri<T>(n, inverse, n, pivots, w.work, w.n_work); });
    }
    store_outputs(a, {}, info, k_status);
    if (info) a.result->set_i4(0);
    else inverse.store(a.result, matrix->desc);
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
