// LA_TRIDC: factors a tridiagonal matrix, whose three diagonals are vectors.
#include "builtins/linalg/tq_linalg.h"

namespace tq {

TQ_KEYWORDS(sp_la_tridc, double, status);

// The length of the subdiagonal sets the order n: three elements there ask for four on the
// diagonal and three above it. The five outputs must be different variables, since the first three
// replace the operands.
void sp_la_tridc(const s_arg& a) {
  using namespace linalg;
  const c_data* const below = array_arg(a, 0, 1);
  const int32_t n = below->nelem() + 1;
  const c_data* const diagonal = check_length(array_arg(a, 1, 1), n, s_arg::pos(1));
  const c_data* const above = check_length(array_arg(a, 2, 1), n - 1, s_arg::pos(2));
  check_outputs(a, 5);
  with_precision(working_type(a.key(k_double), {below, diagonal, above}), [&]<class T>() {
    const c_columns<T> l(below), d(diagonal), u(above);
    c_data lower, middle, upper, second, index;
    // Exchanges of neighbouring rows fill a second diagonal above the first, which ends two rows
    // before the last.
    second.create_vector(type_of<T>(), n - 2, c_data::no_zero);
    index.create_vector(c_data::LONG, n, c_data::no_zero);
    const int info = lapack::gttrf<T>(n, l, d, u, second.elems<T>(), index.elems<int32_t>());
    l.store(&lower, below->desc);
    d.store(&middle, diagonal->desc);
    u.store(&upper, above->desc);
    // The factors are stored before a singular matrix is reported, so the caller has them even
    // when an error follows.
    store_outputs(
        a, {{a.args[0], &lower}, {a.args[1], &middle}, {a.args[2], &upper}, {a.args[3], &second}, {a.args[4], &index}},
        info, k_status, singular_matrix);
  });
}

}  // namespace tq
