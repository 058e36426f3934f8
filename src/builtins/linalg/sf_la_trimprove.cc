// LA_TRIMPROVE: improves solutions that LA_TRISOL has found, and estimates their errors.
#include "builtins/linalg/tq_solve.h"

namespace tq {

// Refines solutions of tridiagonal systems by LAPACK's gtrfs, which takes the three original
// diagonals together with the four of the factors and the pivots. The order n comes from the first
// argument, and the others are checked against it.
TQ_KEYWORDS(sf_la_trimprove, backward_error, double, forward_error);

void sf_la_trimprove(const s_arg& a) {
  using namespace linalg;
  const int32_t n = array_arg(a, 0, 1)->nelem() + 1;
  // Indexed by argument. A first argument of 4 elements gives n = 5, so the second diagonal above,
  // argument 6, must have 3.
  const int32_t lengths[] = {n - 1, n, n - 1, n - 1, n, n - 1, n - 2, n};
  for (int i = 1; i < 8; ++i) check_length(array_arg(a, i, 1), lengths[i], s_arg::pos(i));
  const c_data *const b = array_arg(a, 8), *const x = array_arg(a, 9);
  check_right_sides(b, n, s_arg::pos(8));
  check_same_shape(x, b, s_arg::pos(9));
  c_data** const v = a.args;
  with_precision(working_type(a.key(k_double), {v[0], v[1], v[2], v[3], v[4], v[5], v[6], b, x}), [&]<class T>() {
    const c_pivots pivots(a, 7, 1);
    const c_columns<T> below(v[0]), diagonal(v[1]), above(v[2]), l(v[3]), d(v[4]), u(v[5]), second(v[6]);
    c_refinement<T> r(b, x);
    const int info = r.run([&](const auto&... rest) {
      return lapack::gtrfs<T>('N', n, r.x.columns, below, diagonal, above, l, d, u, second, pivots, rest...);
    });
    r.store(a, x->desc, k_forward_error, k_backward_error);
    check_info(info);
  });
}

}  // namespace tq
