// LA_HQR: the eigenvalues of a matrix that LA_ELMHES has prepared. The matrix gives way to its Schur form.
#include <optional>
#include "builtins/linalg/tq_linalg.h"

namespace tq {

// Finds eigenvalues by LAPACK's hseqr, and with a second argument also updates the vectors that it
// holds. Elements are scaled down first if they are huge, and the Schur form and the eigenvalues
// are scaled back before they are stored. A matrix with elements that aren't finite skips LAPACK
// but still goes through the storing steps.
TQ_KEYWORDS(sf_la_hqr, double, permute_result, status);

// What the elements are multiplied by while LAPACK works on them: it never ends where sums of them overflow.
template <class T>
static real_of<T> scale_of(const linalg::c_columns<T>& h) {
  // A power of two changes only the exponent. For double the limit is about 2^1008, so an element
  // of 2^1010 is worked on as 2^994.
  static constexpr real_of<T> scale = 0x1p-16, limit = std::numeric_limits<real_of<T>>::max() * scale;
  const auto is_huge = [](T v) { return std::max(std::abs(std::real(v)), std::abs(std::imag(v))) > limit; };
  return std::any_of(h.data(), h.data() + int64_t(h.rows) * h.columns, is_huge) ? scale : 1;
}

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
    // These zeros remain as the values when LAPACK is not called.
    std::fill_n(values.data(), 2 * int64_t(n), T(0));
    const bool is_finite = h.is_finite();
    const real_of<T> scale = is_finite ? scale_of(h) : 1;
    const auto multiply = [&](const auto& elements, int64_t count, real_of<T> factor) {
      for (int64_t i = 0; i < count; ++i) elements.data()[i] *= factor;
    };
    multiply(h, int64_t(n) * n, scale);
    c_work<T> w;
    const int info = !is_finite ? not_finite : w.run([&] {
      // 'V' multiplies the given vectors by the transformations, so q must hold those of the
      // reduction on entry. Real types get the real parts in the first n values and the imaginary
      // parts in the next n.
      return lapack::hseqr<T>(q ? 'S' : 'E', q ? 'V' : 'N', n, block.first, block.last, h, n, values,
                              real_only(values.data() + n), q ? q->data() : nullptr, n, w.work, w.n_work);
    });
    multiply(h, int64_t(n) * n, 1 / scale);
    // Eigenvalues grow with the matrix, so the same factor restores them. The Schur vectors don't
    // depend on it and stay as they are.
    multiply(values, 2 * int64_t(n), 1 / scale);
    c_data schur_form, schur_vectors;
    h.store(&schur_form, matrix->desc);
    if (q) q->store(&schur_vectors, vectors->desc);
    a.result->create_vector(type_of<complex_of<T>>(), n, c_data::no_zero);
    for (int32_t k = 0; k < n; ++k) a.result->elems<complex_of<T>>()[k] = eigenvalue(values.data(), n, k);
    store_outputs(a, {{q ? a.args[0] : by_product_arg(a, 0), &schur_form}, {a.arg(1), &schur_vectors}}, info, k_status,
                  no_convergence);
  });
}

}  // namespace tq
