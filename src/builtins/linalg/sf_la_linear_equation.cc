// LA_LINEAR_EQUATION: solves linear systems in one step, with improved solutions.
#include "builtins/linalg/tq_solve.h"

namespace tq {

TQ_KEYWORDS(sf_la_linear_equation, backward_error, double, forward_error, status);

void sf_la_linear_equation(const s_arg& a) {
  using namespace linalg;
  const c_data *const matrix = matrix_arg(a, 0), *const b = array_arg(a, 1);
  const int32_t n = check_square(matrix, s_arg::pos(0));
  check_right_sides(b, n, s_arg::pos(1));
  with_precision(working_type(a.key(k_double), {matrix, b}), [&]<class T>() {
    const c_columns<T> whole(matrix), lu(n, n);
    const c_scratch<int32_t> pivots(n);
    lu.copy(whole);
    const int info = lapack::getrf<T>(n, n, lu, n, pivots);
    store_outputs(a, {}, info, k_status);
    if (info) return a.result->set_i4(0);

    c_refinement<T> r(b, b);
    lapack::getrs<T>('N', n, r.x.columns, lu, n, pivots, r.x, n);
    r.run([&](const auto&... rest) {
      return lapack::gerfs<T>('N', n, r.x.columns, whole, n, lu, n, pivots, rest...);
    });
    r.store(a, b->desc, k_forward_error, k_backward_error);
  });
}

}  // namespace tq
