// LA_DETERM: the determinant of a matrix, by its triangular factors.
#include "builtins/linalg/tq_factor.h"

namespace tq {

// Eliminates the matrix into triangular factors and multiplies their diagonal, starting from the
// sign of the row exchanges. A singular matrix is an error unless CHECK is set, and then gives 0.
TQ_KEYWORDS(sf_la_determ, check, double, zero);

// The smallest factor that counts.
static double tolerance(const s_arg& a, bool is_single) {
  const c_data* const zero = a.key(k_zero);
  if (!zero) return is_single ? 1.0e-6 : 1.0e-12;
  double value;
  c_data::cvt(zero->type, 0, zero->data(), c_data::DOUBLE, 0, &value);
  return value;
}

void sf_la_determ(const s_arg& a) {
  using namespace linalg;
  const c_data* const matrix = matrix_arg(a, 0);
  if (const c_data* zero = a.key(k_zero)) {
    zero->check_scalar(s_arg::key_pos(k_zero));
    zero->check_num(s_arg::key_pos(k_zero));
  }
  const int32_t n = check_square(matrix, s_arg::pos(0));
  with_precision(working_type(a.key(k_double), {matrix}), [&]<class T>() {
    // Goes by the real part's type, so single precision complex numbers get 1e-6, too.
    const double least = tolerance(a, std::is_same_v<real_of<T>, float>);
    const c_columns<T> lu(matrix);
    const c_scratch<int32_t> pivots(n);
    const int info = c_elimination<T>(lu, pivots.data()).run();
    if (!a.key_set(k_check)) check_info(info, singular_matrix);

    T product = info ? T(0) : T(permutation_sign(pivots.data(), n));
    // One factor below the tolerance makes the whole product exactly 0. With one exchange, factors
    // 2 and 3 give -6; with a tolerance of 1e-6, factors 2 and 1e-7 give 0.
    for (int32_t i = 0; i < n && product != T(0); ++i)
      product = least > std::abs(lu(i, i)) ? T(0) : product * lu(i, i);
    a.result->create_scalar(type_of<T>());
    *a.result->elems<T>() = product;
  });
}

}  // namespace tq
