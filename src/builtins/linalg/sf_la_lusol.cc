// LA_LUSOL: solves linear systems by the factors that LA_LUDC has made.
#include "builtins/linalg/tq_solve.h"

namespace tq {

// Checks the factors, pivots and right-hand sides against each other, then solves all systems with
// one call of LAPACK's getrs.
TQ_KEYWORDS(sf_la_lusol, double);

void sf_la_lusol(const s_arg& a) {
  using namespace linalg;
  const c_data* const factors = array_arg(a, 0, 2);
  array_arg(a, 1, 1);
  const c_data* const b = array_arg(a, 2);
  const int32_t n = check_square(factors, s_arg::pos(0));
  check_length(a.args[1], n, s_arg::pos(1));
  check_right_sides(b, n, s_arg::pos(2));
  with_precision(working_type(a.key(k_double), {factors, b}), [&]<class T>() {
    const c_pivots pivots(a, 1, n);
    const c_columns<T> lu(factors), x(b);
    // x enters as the right-hand sides and is overwritten by the solutions, so it is stored only
    // after this.
    lapack::getrs<T>('N', n, x.columns, lu, n, pivots, x, n);
    x.store(a.result, b->desc);
  });
}

}  // namespace tq
