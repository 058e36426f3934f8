// LA_SVD: the singular values and vectors of a matrix.
#include "builtins/linalg/tq_linalg.h"

namespace tq {

TQ_KEYWORDS(sp_la_svd, divide_conquer, double, status);

void sp_la_svd(const s_arg& a) {
  using namespace linalg;
  const c_data* const matrix = matrix_arg(a, 0);
  check_outputs(a, 4, 1);
  with_precision(working_type(a.key(k_double), {matrix}), [&]<class T>() {
    const c_columns<T> whole(matrix);
    const int32_t m = whole.rows, n = whole.columns, k = std::min(m, n);
    const int32_t extents[] = {k, n};
    // The right vectors come as rows, which is the language's order for columns. A failure may leave all unwritten.
    c_data values, left, right;
    values.create_vector(type_of<real_of<T>>(), k, c_data::zero);
    right.create_array(type_of<T>(), 2, extents, c_data::zero);
    const c_columns<T> u(m, k);
    std::fill_n(u.data(), int64_t(m) * k, T(0));
    real_of<T>* const s = values.elems<real_of<T>>();
    T* const vt = right.elems<T>();

    int info = not_finite;
    if (!whole.is_finite()) {
      // LAPACK might never end
    } else if (a.key_set(k_divide_conquer)) {
      const int64_t small = k, large = std::max(m, n);
      c_work<T> w(std::max(5 * small * small + 7 * small, 2 * large * small + 2 * small * small + small), 8 * small);
      info = w.run([&] {
        return lapack::gesdd<T>('S', m, n, whole, m, s, u, m, vt, k, w.work, w.n_work, complex_only(w.reals), w.ints);
      });
    } else {
      c_work<T> w(5 * int64_t(k));
      info = w.run([&] {
        return lapack::gesvd<T>('S', 'S', m, n, whole, m, s, u, m, vt, k, w.work, w.n_work, complex_only(w.reals));
      });
    }
    if constexpr (is_complex<T>)
      for (int64_t i = 0; i < int64_t(k) * n; ++i) vt[i] = std::conj(vt[i]);
    u.store(&left);
    store_outputs(a, {{a.args[1], &values}, {a.args[2], &left}, {a.args[3], &right}}, info, k_status, no_convergence);
  });
}

}  // namespace tq
