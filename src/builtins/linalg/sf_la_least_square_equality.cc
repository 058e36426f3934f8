// LA_LEAST_SQUARE_EQUALITY: the solution of a linear system with the smallest error among those that fulfil other
// equations exactly.
#include "builtins/linalg/tq_linalg.h"

namespace tq {

// Minimizes the error of the first system under the exact equations of the second, by LAPACK's
// gglse. The call leaves the solution in the result and the remaining errors in the right-hand
// side, from which RESIDUAL is summed afterwards.
TQ_KEYWORDS(sf_la_least_square_equality, double, residual);

void sf_la_least_square_equality(const s_arg& a) {
  using namespace linalg;
  const c_data *const matrix = array_arg(a, 0, 2), *const second = array_arg(a, 1, 2);
  const c_data *const c = array_arg(a, 2, 1), *const d = array_arg(a, 3, 1);
  const int32_t n = columns_of(matrix), m = rows_of(matrix), p = rows_of(second);
  check_extents(a.args[1], n, p, s_arg::pos(1));
  check_length(a.args[2], m, s_arg::pos(2));
  check_length(a.args[3], p, s_arg::pos(3));
  // gglse needs p <= n <= m + p: more exact equations than unknowns, or too few equations in all,
  // are refused. This also keeps n - p within 0 and m for the sum below.
  if (p > n || n > int64_t(m) + p) throw c_error(err_invalid_dimension, s_arg::pos(1), p);
  if (const c_data* residual = a.key(k_residual)) residual->check_var(s_arg::key_pos(k_residual));

  with_precision(working_type(a.key(k_double), {matrix, second, c, d}), [&]<class T>() {
    using real = real_of<T>;
    const c_columns<T> equations(matrix), exact(second), right(c), exact_right(d);
    if (!equations.is_finite() || !exact.is_finite()) check_info(not_finite);
    a.result->create_vector(type_of<T>(), n, c_data::zero);
    c_work<T> w;
    const int info = w.run([&] {
      return lapack::gglse<T>(m, n, p, equations, m, exact, p, right, exact_right, a.result->elems<T>(), w.work,
                              w.n_work);
    });
    check_info(info, low_rank);
    c_data residual;
    residual.create_scalar(type_of<real>());
    real& sum = *residual.elems<real>() = 0;
    // gglse leaves the errors in elements n - p to m - 1. For m = 5, n = 3 and p = 1 these are 2,
    // 3 and 4; for n = m + p there are none and the sum stays 0.
    for (int32_t i = n - p; i < m; ++i) sum += std::norm(right(i, 0));
    s_arg::put(a.key(k_residual), std::move(residual));
  });
}

}  // namespace tq
