// LA_CHOLDC: the triangular factor of a positive definite matrix, which takes the place of one of its triangles. CHOLDC
// keeps the matrix above the factor, whose diagonal becomes a vector.
#include "builtins/linalg/tq_linalg.h"

namespace tq {

TQ_KEYWORDS(sp_la_choldc, double, status, upper);
TQ_KEYWORDS(sp_choldc, double);

// Stores the factor in its triangle of the matrix, 'L' or 'U'.
template <class T>
static int make_factor(char triangle, const linalg::c_columns<T>& matrix) {
  if (!matrix.is_finite(triangle)) return linalg::not_finite;
  return lapack::potrf<T>(triangle, matrix.rows, matrix, matrix.rows);
}

void sp_la_choldc(const s_arg& a) {
  using namespace linalg;
  const c_data* const matrix = matrix_arg(a, 0);
  check_square(matrix, s_arg::pos(0));
  with_precision(working_type(a.key(sp_la_choldc_key::k_double), {matrix}), [&]<class T>() {
    const c_columns<T> factor(matrix);
    const int info = make_factor(a.key_set(k_upper) ? 'U' : 'L', factor);
    c_data result;
    factor.store(&result, matrix->desc);
    store_outputs(a, {{a.args[0], &result}}, info, k_status, indefinite_matrix);
  });
}

void sp_choldc(const s_arg& a) {
  using namespace linalg;
  const c_data* const matrix = matrix_arg(a, 0);
  const int32_t n = check_square(matrix, s_arg::pos(0));
  check_outputs(a, 2);
  with_precision(working_type(a.key(sp_choldc_key::k_double), {matrix}), [&]<class T>() {
    const c_columns<T> whole(matrix), factor(n, n);
    factor.copy(whole);
    check_info(make_factor('U', factor), indefinite_matrix);

    c_data result, diagonal;
    diagonal.create_vector(type_of<T>(), n, c_data::no_zero);
    for (int32_t i = 0; i < n; ++i) {
      diagonal.elems<T>()[i] = factor(i, i);
      for (int32_t k = 0; k < i; ++k) {
        if constexpr (is_complex<T>) whole(i, k) = std::conj(factor(k, i));
        else whole(i, k) = factor(k, i);
      }
    }
    whole.store(&result, matrix->desc);
    s_arg::put({{a.args[0], &result}, {a.args[1], &diagonal}});
  });
}

}  // namespace tq
