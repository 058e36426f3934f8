// LA_LUDC: factors a matrix into a lower and an upper triangle, which take its place.
#include "builtins/linalg/tq_factor.h"

namespace tq {

TQ_KEYWORDS(sp_la_ludc, double, interchanges, status);

void sp_la_ludc(const s_arg& a) {
  using namespace linalg;
  const c_data* const matrix = matrix_arg(a, 0);
  check_outputs(a, 2);
  with_precision(working_type(a.key(k_double), {matrix}), [&]<class T>() {
    const c_columns<T> lu(matrix);
    c_data factors, index, sign;
    index.create_vector(c_data::LONG, std::min(lu.rows, lu.columns), c_data::no_zero);
    int32_t* const pivots = index.elems<int32_t>();
    const int info = factor(lu, pivots);
    lu.store(&factors, matrix->desc);
    sign.set_i4(permutation_sign(pivots, index.nelem()));
    store_outputs(a, {{a.args[0], &factors}, {a.args[1], &index}, {a.key(k_interchanges), &sign}}, info, k_status,
                  singular_matrix);
  });
}

}  // namespace tq
