// LA_CHOLSOL and CHOLSOL: solve linear systems by the factor that LA_CHOLDC or CHOLDC has made.
#include "builtins/linalg/tq_linalg.h"

namespace tq {

// Both routines end in LAPACK's potrs, which overwrites the right sides with the solutions, so the
// result takes the shape of the right sides. They differ in where the diagonal of the factor is:
// in the factor itself, or in a vector of its own.
TQ_KEYWORDS(sf_la_cholsol, double, upper);
TQ_KEYWORDS(sf_cholsol, double);

void sf_la_cholsol(const s_arg& a) {
  using namespace linalg;
  const c_data *const factor = array_arg(a, 0, 2), *const b = array_arg(a, 1);
  const int32_t n = check_square(factor, s_arg::pos(0));
  check_right_sides(b, n, s_arg::pos(1));
  // The keyword is qualified because both sets above have a DOUBLE.
  with_precision(working_type(a.key(sf_la_cholsol_key::k_double), {factor, b}), [&]<class T>() {
    const c_columns<T> triangle(factor), x(b);
    lapack::potrs<T>(a.key_set(k_upper) ? 'U' : 'L', n, x.columns, triangle, n, x, n);
    x.store(a.result, b->desc);
  });
}

void sf_cholsol(const s_arg& a) {
  using namespace linalg;
  const c_data *const factor = matrix_arg(a, 0), *const diagonal = array_arg(a, 1, 1), *const b = array_arg(a, 2);
  const int32_t n = check_square(factor, s_arg::pos(0));
  check_length(a.args[1], n, s_arg::pos(1));
  check_right_sides(b, n, s_arg::pos(2));
  with_precision(working_type(a.key(sf_cholsol_key::k_double), {factor, diagonal, b}), [&]<class T>() {
    const c_columns<T> triangle(factor), p(diagonal), x(b);
    // potrs reads the diagonal from the factor, so the separate one has to be put there first.
    for (int32_t i = 0; i < n; ++i) triangle(i, i) = p(i, 0);
    lapack::potrs<T>('L', n, x.columns, triangle, n, x, n);
    x.store(a.result, b->desc);
  });
}

}  // namespace tq
