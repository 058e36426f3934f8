// LA_LUMPROVE: improves solutions that LA_LUSOL has found, and estimates their errors.
#include "builtins/linalg/tq_solve.h"

namespace tq {

// Checks that the matrix, its factors, the pivots, b and x fit together, then lets LAPACK's gerfs
// refine x through the shared refinement object, which also stores the error estimates.
TQ_KEYWORDS(sf_la_lumprove, backward_error, double, forward_error);

void sf_la_lumprove(const s_arg& a) {
  using namespace linalg;
  const c_data *const matrix = array_arg(a, 0, 2), *const factors = array_arg(a, 1, 2);
  array_arg(a, 2, 1);
  const c_data *const b = array_arg(a, 3), *const x = array_arg(a, 4);
  const int32_t n = check_square(matrix, s_arg::pos(0));
  check_extents(a.args[1], n, n, s_arg::pos(1));
  check_length(a.args[2], n, s_arg::pos(2));
  check_right_sides(b, n, s_arg::pos(3));
  check_same_shape(x, b, s_arg::pos(4));
  with_precision(working_type(a.key(k_double), {matrix, factors, b, x}), [&]<class T>() {
    const c_pivots pivots(a, 2, n);
    const c_columns<T> whole(matrix), lu(factors);
    c_refinement<T> r(b, x);
    r.run([&](const auto&... rest) {
      // Both matrices are needed: gerfs computes what x leaves of the equations from the original
      // one, and solves for the correction by the factors.
      return lapack::gerfs<T>('N', n, r.x.columns, whole, n, lu, n, pivots, rest...);
    });
    r.store(a, x->desc, k_forward_error, k_backward_error);
  });
}

}  // namespace tq
