// LA_GM_LINEAR_MODEL: solves d = A x + B y for the smallest y.
#include "builtins/linalg/tq_linalg.h"

namespace tq {

// Checks the shapes, then has LAPACK's ggglm solve in the working precision. x becomes the result,
// and y replaces the fourth argument only after the status check.
TQ_KEYWORDS(sf_la_gm_linear_model, double);

void sf_la_gm_linear_model(const s_arg& a) {
  using namespace linalg;
  const c_data *const first = array_arg(a, 0, 2), *const second = array_arg(a, 1, 2), *const d = array_arg(a, 2, 1);
  a.args[3]->check_var(s_arg::pos(3));
  const int32_t m = columns_of(first), n = rows_of(first), p = columns_of(second);
  check_extents(a.args[1], p, n, s_arg::pos(1));
  check_length(a.args[2], n, s_arg::pos(2));
  // ggglm needs m <= n <= m + p. With m = 2 and p = 2, 5 rows are refused, since 5 > 4. The sum is
  // taken in 64 bits so that large extents can't overflow it.
  if (n < m || n > int64_t(m) + p) throw c_error(err_invalid_dimension, s_arg::pos(1), p);

  with_precision(working_type(a.key(k_double), {first, second, d}), [&]<class T>() {
    const c_columns<T> left(first), right(second), sum(d);
    if (!left.is_finite() || !right.is_finite()) check_info(not_finite);
    c_data y;
    y.create_vector(type_of<T>(), p, c_data::zero);
    a.result->create_vector(type_of<T>(), m, c_data::zero);
    c_work<T> w;
    const int info = w.run([&] {
      return lapack::ggglm<T>(n, m, p, left, n, right, n, sum, a.result->elems<T>(), y.elems<T>(), w.work, w.n_work);
    });
    check_info(info, low_rank);
    s_arg::put(a.args[3], std::move(y));
  });
}

}  // namespace tq
