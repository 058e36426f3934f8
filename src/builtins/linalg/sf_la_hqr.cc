// LA_HQR: the eigenvalues of a matrix that LA_ELMHES has prepared. The matrix gives way to its Schur form.
#include <optional>
#include "builtins/linalg/tq_linalg.h"

namespace tq {

TQ_KEYWORDS(sf_la_hqr, double, permute_result, status);

void sf_la_hqr(const s_arg& a) {
  using namespace linalg;
  const c_data *const matrix = array_arg(a, 0, 2), *const vectors = a.count > 1 ? array_arg(a, 1, 2) : matrix;
  const int32_t n = check_square(matrix, s_arg::pos(0));
  check_extents(a.args[a.count - 1], n, n, s_arg::pos(a.count - 1));
  check_outputs(a, a.count);
  const s_block block = permuted_block(a, k_permute_result, n);
  with_precision(working_type(a.key(k_double), {matrix, vectors}), [&]<class T>() {
    const c_columns<T> h(matrix);
    std::optional<c_columns<T>> q;
    if (a.count > 1) q.emplace(vectors);
    const c_scratch<T> values(2 * int64_t(n));
    std::fill_n(values.data(), 2 * int64_t(n), T(0));
    c_work<T> w;
    const int info = !h.is_finite() ? not_finite : w.run([&] {
      return lapack::hseqr<T>(q ? 'S' : 'E', q ? 'V' : 'N', n, block.first, block.last, h, n, values,
                              real_only(values.data() + n), q ? q->data() : nullptr, n, w.work, w.n_work);
    });
    c_data schur_form, schur_vectors;
    h.store(&schur_form, matrix->desc);
    if (q) q->store(&schur_vectors, vectors->desc);
    a.result->create_vector(type_of<complex_of<T>>(), n, c_data::no_zero);
    for (int32_t k = 0; k < n; ++k) a.result->elems<complex_of<T>>()[k] = eigenvalue(values.data(), n, k);
    store_outputs(a, {{a.args[0], &schur_form}, {a.arg(1), &schur_vectors}}, info, k_status);
  });
}

}  // namespace tq
