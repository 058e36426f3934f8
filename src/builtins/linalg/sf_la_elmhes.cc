// LA_ELMHES: turns a matrix into one that has zeros below its first subdiagonal, with the same eigenvalues. ELMHES does
// so without the outputs.
#include "builtins/linalg/tq_linalg.h"

namespace tq {

// Balances the matrix by LAPACK's gebal, reduces it by gehrd and, if a second argument is there,
// builds the transforming matrix by orghr. All of them work in place on h or a copy of it, so the
// order of steps matters. ELMHES calls the same code with a keyword list of its own making.
TQ_KEYWORDS(sf_la_elmhes, balance, double, norm_balance, permute_result, scale_result);
TQ_KEYWORDS(sf_elmhes, double, no_balance);

// The largest sum of a column.
template <class T>
static real_of<T> norm_1(const linalg::c_columns<T>& m) {
  real_of<T> norm = 0;
  for (int32_t k = 0; k < m.columns; ++k) {
    real_of<T> sum = 0;
    for (int32_t i = 0; i < m.rows; ++i) sum += std::abs(m(i, k));
    if (!(sum <= norm)) norm = sum;
  }
  return norm;
}

void sf_la_elmhes(const s_arg& a) {
  using namespace linalg;
  const c_data* const matrix = array_arg(a, 0, 2);
  const int32_t n = check_square(matrix, s_arg::pos(0));
  const char job = balance_job(a, k_balance);
  // The reduction is stored in n - 1 reflectors, so there must be at least one.
  if (n < 2) throw c_error(err_array_size, 0, 0);
  with_precision(working_type(a.key(sf_la_elmhes_key::k_double), {matrix}), [&]<class T>() {
    using real = real_of<T>;
    const c_columns<T> h(matrix);
    if (!h.is_finite()) check_info(not_finite);
    const c_scratch<T> reflectors(n - 1);
    c_data scale, block, norm, vectors;
    scale.create_vector(type_of<real>(), n, c_data::no_zero);
    block.create_vector(c_data::LONG, 2, c_data::no_zero);
    int32_t* const b = block.elems<int32_t>();
    // Writes the bounds of the block straight into the output, from where the two calls below read
    // them to leave the rest alone.
    check_info(lapack::gebal<T>(job, n, h, n, b, b + 1, scale.elems<real>()));
    // The norm is that of the balanced matrix, so it is taken after gebal and before gehrd
    // overwrites h.
    norm.create_scalar(type_of<real>());
    *norm.elems<real>() = norm_1(h);
    c_work<T> w;
    check_info(w.run([&] { return lapack::gehrd<T>(n, b[0], b[1], h, n, reflectors, w.work, w.n_work); }));
    if (a.count > 1) {
      const c_columns<T> q(n, n);
      // gehrd leaves its reflectors below the subdiagonal of h, and orghr turns them into the
      // matrix in place, hence the copy.
      q.copy(h);
      check_info(w.run([&] { return lapack::orghr<T>(n, b[0], b[1], q, n, reflectors, w.work, w.n_work); }));
      q.store(&vectors);
    }
    h.store(a.result);
    s_arg::put({{a.key(k_scale_result), &scale}, {a.key(k_permute_result), &block}, {a.key(k_norm_balance), &norm},
                {a.arg(1), &vectors}});
  });
}

void sf_elmhes(const s_arg& a) {
  c_data balance;
  balance.set_i4(!a.key_set(k_no_balance));
  // Must follow the order of the keywords of sf_la_elmhes: BALANCE, DOUBLE, then the three
  // outputs, which are absent here. BALANCE is 1 unless NO_BALANCE is set.
  c_data* keys[] = {&balance, a.key(sf_elmhes_key::k_double), nullptr, nullptr, nullptr};
  s_arg inner = a;
  inner.keys = keys;
  inner.n_keys = 5;
  sf_la_elmhes(inner);
}

}  // namespace tq
