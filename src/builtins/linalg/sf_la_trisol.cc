// LA_TRISOL: solves tridiagonal systems by the factors that LA_TRIDC has made.
#include "builtins/linalg/tq_solve.h"

namespace tq {

// Solves by LAPACK's gttrs from the four diagonals of the factors and the pivots. The order n is
// the length of the first argument plus one.
TQ_KEYWORDS(sf_la_trisol, double);

void sf_la_trisol(const s_arg& a) {
  using namespace linalg;
  const int32_t n = array_arg(a, 0, 1)->nelem() + 1;
  // Exchanged rows fill a second diagonal above the main one, which has n - 2 elements: 3 for n =
  // 5.
  const int32_t lengths[] = {n - 1, n, n - 1, n - 2, n};
  for (int i = 1; i < 5; ++i) check_length(array_arg(a, i, 1), lengths[i], s_arg::pos(i));
  const c_data* const b = a.args[5];
  b->check_array(s_arg::pos(5));
  b->check_numstr(s_arg::pos(5));
  check_right_sides(b, n, s_arg::pos(5));
  with_precision(working_type(a.key(k_double), {a.args[0], a.args[1], a.args[2], a.args[3], b}), [&]<class T>() {
    const c_pivots pivots(a, 4, 1);
    const c_columns<T> l(a.args[0]), d(a.args[1]), u(a.args[2]), second(a.args[3]), x(b);
    // The solutions replace the right-hand sides in x.
    const int info = lapack::gttrs<T>('N', n, x.columns, l, d, u, second, pivots, x, n);
    check_info(info);
    x.store(a.result, b->desc);
  });
}

}  // namespace tq
