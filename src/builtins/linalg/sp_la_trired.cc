// LA_TRIRED: turns a symmetric or Hermitian matrix into a tridiagonal one with the same eigenvalues. TRIRED returns the
// off-diagonal in a vector of full length, from its second element on.
#include "builtins/linalg/tq_linalg.h"

namespace tq {

TQ_KEYWORDS(sp_la_trired, double, upper);
TQ_KEYWORDS(sp_trired, double);

namespace {

using namespace linalg;

// LAPACK gets the rows as columns. So the triangles are those of the array's subscripts, and a Hermitian matrix is its
// own conjugate, like the vectors that come back. The off-diagonal begins at a place in its vector.
void reduce(const s_arg& a, const c_data* is_double, bool upper, int32_t place) {
  const c_data* const matrix = matrix_arg(a, 0);
  const int32_t n = check_square(matrix, s_arg::pos(0));
  check_outputs(a, 3);
  with_precision(working_type(is_double, {matrix}), [&]<class T>() {
    using real = real_of<T>;
    const c_columns<T> q(n, n);
    const c_scratch<T> reflectors(n);
    q.copy_rows(matrix);
    c_data vectors, diagonal, beside;
    diagonal.create_vector(type_of<real>(), n, c_data::no_zero);
    beside.create_vector(type_of<real>(), n - 1 + place, c_data::zero);
    const char triangle = upper ? 'U' : 'L';
    c_work<T> w;
    int info = w.run([&] {
      return lapack::sytrd<T>(triangle, n, q, n, diagonal.elems<real>(), beside.elems<real>() + place, reflectors,
                              w.work, w.n_work);
    });
    if (!info) info = w.run([&] { return lapack::orgtr<T>(triangle, n, q, n, reflectors, w.work, w.n_work); });
    check_info(info);
    if constexpr (is_complex<T>)
      for (int64_t i = 0; i < int64_t(n) * n; ++i) q.data()[i] = std::conj(q.data()[i]);
    q.store(&vectors, matrix->desc);
    s_arg::put({{by_product_arg(a, 0), &vectors}, {a.args[1], &diagonal}, {a.args[2], &beside}});
  });
}

}  // namespace

void sp_la_trired(const s_arg& a) { reduce(a, a.key(sp_la_trired_key::k_double), a.key_set(k_upper), 0); }

void sp_trired(const s_arg& a) { reduce(a, a.key(sp_trired_key::k_double), false, 1); }

}  // namespace tq
