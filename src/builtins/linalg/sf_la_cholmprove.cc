// LA_CHOLMPROVE: improves solutions that LA_CHOLSOL has found, and estimates their errors.
#include "builtins/linalg/tq_solve.h"

namespace tq {

// Checks that the matrix, its Cholesky factor, the right sides and the solutions fit together,
// then lets LAPACK's porfs refine the solutions in one common precision. The refinement object
// holds the right sides and solutions and stores the results together with both error estimates.
TQ_KEYWORDS(sf_la_cholmprove, backward_error, double, forward_error, upper);

void sf_la_cholmprove(const s_arg& a) {
  using namespace linalg;
  const c_data *const matrix = array_arg(a, 0, 2), *const factor = array_arg(a, 1, 2);
  const c_data *const b = array_arg(a, 2), *const x = array_arg(a, 3);
  const int32_t n = check_square(matrix, s_arg::pos(0));
  check_extents(a.args[1], n, n, s_arg::pos(1));
  check_right_sides(b, n, s_arg::pos(2));
  check_same_shape(x, b, s_arg::pos(3));
  with_precision(working_type(a.key(k_double), {matrix, factor, b, x}), [&]<class T>() {
    const c_columns<T> whole(matrix), triangle(factor);
    c_refinement<T> r(b, x);
    r.run([&](const auto&... rest) {
      // Needs the matrix as well as its factor: residuals come from the first, corrections from
      // the second. The letter must name the triangle the factor is in.
      return lapack::porfs<T>(a.key_set(k_upper) ? 'U' : 'L', n, r.x.columns, whole, n, triangle, n, rest...);
    });
    r.store(a, x->desc, k_forward_error, k_backward_error);
  });
}

}  // namespace tq
