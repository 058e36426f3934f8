// LA_EIGENVEC: eigenvectors of a matrix from the Schur form that LA_HQR has made, for all or for selected eigenvalues.
#include <optional>
#include "builtins/linalg/tq_linalg.h"

namespace tq {

// Computes vectors from a Schur form and the matrix that led to it. The constructor fixes the
// selection, in ascending order and with conjugate pairs whole. run() then finds condition numbers
// if asked, turns the vectors back to the balanced matrix and on to the one before, and scales
// them to length 1 last, as undoing the balancing changes lengths. LAPACK computes all n vectors;
// the selection applies when results are copied out.
TQ_KEYWORDS(sf_la_eigenvec, balance, double, eigenindex, left_eigenvectors, permute_result, rcond_value, rcond_vector,
            scale_result, select);

namespace {

using namespace linalg;

template <class T>
class c_eigenvec {
public:
  c_eigenvec(const s_arg& a, int32_t n)
      : m_a(a), n(n), m_schur(a.args[0]), m_right(a.args[1]), m_select(numbers_key(a, k_select, n)) {
    // Left and right vectors both start from the second argument, because trevc multiplies what it
    // finds by the matrix it is given and overwrites it.
    if (a.key(k_left_eigenvectors)) m_left.emplace(a.args[1]);
    find_selected();
  }

  void run() {
    if (!m_schur.is_finite()) check_info(not_finite);
    // Works on matrices of its own, so m_right and m_left still hold the second argument for the
    // next step.
    if (wants_conditions()) find_conditions();
    check_info(vectors_of_schur_form('B', m_left ? m_left->data() : nullptr, m_right.data()));
    turn_back();
    make_vectors(m_right, *m_a.result);
    c_data left, index;
    if (m_left) make_vectors(*m_left, left);
    index.create_vector(c_data::LONG, int32_t(m_selected.size()), c_data::no_zero);
    std::copy(m_selected.begin(), m_selected.end(), index.elems<int32_t>());
    s_arg::put({{m_a.key(k_rcond_value), &m_value_condition}, {m_a.key(k_rcond_vector), &m_vector_condition},
                {m_a.key(k_eigenindex), &index}, {m_a.key(k_left_eigenvectors), &left}});
    store_select();
  }

private:
  using real = real_of<T>;
  using complex = complex_of<T>;

  bool wants_conditions() const { return m_a.key(k_rcond_value) || m_a.key(k_rcond_vector); }

  // Whether eigenvalue k and the next one are a conjugate pair.
  bool is_pair(int32_t k) const { return !is_complex<T> && k < n - 1 && m_schur(k + 1, k) != T(0); }

  // Of a pair both are selected or none.
  void find_selected() {
    const c_scratch<int32_t> wanted(n);
    std::fill_n(wanted.data(), n, 1);
    if (m_select) c_data::cvt(n, m_select->type, 0, m_select->data(), c_data::LONG, 0, wanted.data());
    for (int32_t k = 0; k < n; ++k) {
      // If 1 and 2 are a pair and just 2 is wanted, `last` is 2, both are added, and the loop goes
      // on with 3. So no eigenvalue is added twice.
      const int32_t last = k + is_pair(k);
      if (wanted[k] || wanted[last])
        for (int32_t i = k; i <= last; ++i) m_selected.push_back(i);
      k = last;
    }
    if (m_selected.empty()) throw c_error(err_array_size, 0, 0);
  }

  int vectors_of_schur_form(char how, T* left, T* right) {
    // trevc takes 3n elements for real matrices and 2n for complex ones, which also need the n
    // reals.
    const c_scratch<T> work(3 * int64_t(n));
    const c_scratch<real> reals(n);
    int32_t found;
    // The null pointer stands for LAPACK's own selection, which is read only for the job 'S'.
    // Without a left matrix just the right side is computed.
    return lapack::trevc<T>(left ? 'B' : 'R', how, static_cast<int32_t*>(nullptr), n, m_schur, n, left, n, right, n, n,
                            &found, work, complex_only(reals));
  }

  // They need the vectors of the Schur form itself.
  void find_conditions() {
    const c_columns<T> left(n, n), right(n, n);
    check_info(vectors_of_schur_form('A', left.data(), right.data()));
    const c_scratch<real> values(n), vectors(n);
    // trsna wants n + 6 columns of n elements for the real types: 160 elements for n = 10.
    const c_scratch<T> work(int64_t(n) * (n + 6));
    const c_scratch<int32_t> ints(2 * int64_t(n));
    const c_scratch<real> reals(n);
    int32_t found;
    check_info(lapack::trsna<T>('B', 'A', static_cast<int32_t*>(nullptr), n, m_schur, n, left, n, right, n, values,
                                vectors, n, &found, work, n, real_only(ints), complex_only(reals)));
    copy_selected(values, m_value_condition);
    copy_selected(vectors, m_vector_condition);
  }

  void copy_selected(const c_scratch<real>& from, c_data& to) {
    to.create_vector(type_of<real>(), int32_t(m_selected.size()), c_data::no_zero);
    real* out = to.elems<real>();
    for (int32_t k : m_selected) *out++ = from[k];
  }

  // From the balanced matrix to the one before. Outside of the block, the scale factors are numbers of rows.
  void turn_back() {
    const char job = balance_job(m_a, k_balance);
    const s_block block = permuted_block(m_a, k_permute_result, n);
    const c_scratch<real> scale(n);
    std::fill_n(scale.data(), n, real(1));
    // Without SCALE_RESULT the factors stay 1, which is right only if no rows were exchanged. A
    // block smaller than the matrix shows that some may have been, and their numbers would be
    // lacking.
    if (const c_data* v = numbers_key(m_a, k_scale_result, n))
      c_data::cvt(n, v->type, 0, v->data(), type_of<real>(), 0, scale.data());
    else if (job != 'N' && (block.first > 1 || block.last < n))
      throw c_error(err_keyword_combination, "PERMUTE_RESULT needs SCALE_RESULT");
    // gebak uses the factors outside the block as row indices, so one beyond 1 to n would reach
    // outside the matrix. With n = 4 and a block from 2 to 3, elements 0 and 3 are checked. The
    // negation refuses NaN, too.
    for (int32_t k = 0; k < n; ++k)
      if ((k + 1 < block.first || k + 1 > block.last) && !(scale[k] >= 1 && scale[k] <= n))
        throw c_error(err_range, s_arg::key_pos(k_scale_result));
    // The two sides need separate calls: right vectors are multiplied by the scale factors, left
    // ones are divided by them.
    check_info(lapack::gebak<T>(job, 'R', n, block.first, block.last, scale, n, m_right, n));
    if (m_left) check_info(lapack::gebak<T>(job, 'L', n, block.first, block.last, scale, n, *m_left, n));
  }

  // The selected vectors with a length of 1.
  void make_vectors(const c_columns<T>& from, c_data& to) {
    // All vectors are made complex before any is picked, because a pair shares two real columns.
    const c_scratch<complex> all(int64_t(n) * n);
    copy_vectors(from, [&](int32_t k) { return is_pair(k); }, all.data());
    const int32_t extents[] = {n, int32_t(m_selected.size())};
    to.create_array(type_of<complex>(), 2, extents, c_data::no_zero);
    complex* out = to.elems<complex>();
    for (int32_t k : m_selected) {
      const complex* const v = all.data() + int64_t(k) * n;
      // Summed as double, since squares can leave the range of single precision: 1e20 squared is
      // 1e40, while a float ends near 3.4e38.
      double sum = 0;
      for (int32_t i = 0; i < n; ++i) sum += std::norm(std::complex<double>(v[i]));
      const real factor = real(1 / std::sqrt(sum));
      for (int32_t i = 0; i < n; ++i) *out++ = v[i] * factor;
    }
  }

  // A LONG array comes back with 1 for what was selected. Of a pair only the first one is marked, unless condition
  // numbers were asked for.
  void store_select() {
    if (!m_select || m_select->type != c_data::LONG || !m_select->is_variable()) return;
    c_data marks;
    marks.create_array(c_data::LONG, m_select->desc, c_data::zero);
    for (size_t i = 0; i < m_selected.size(); ++i) {
      const int32_t k = m_selected[i];
      marks.elems<int32_t>()[k] = 1;
      // The second of a pair always follows the first in m_selected, so stepping on is within
      // bounds. For a selected pair 0 and 1 of three, the marks are [1, 0, 0], or [1, 1, 0] with
      // condition numbers.
      if (is_pair(k)) marks.elems<int32_t>()[m_selected[++i]] = wants_conditions();
    }
    s_arg::put(m_a.key(k_select), std::move(marks));
  }

  const s_arg& m_a;
  const int32_t n;
  const c_columns<T> m_schur, m_right;
  std::optional<c_columns<T>> m_left;
  const c_data* const m_select;
  std::vector<int32_t> m_selected;  // eigenvalues
  c_data m_value_condition, m_vector_condition;
};

}  // namespace

void sf_la_eigenvec(const s_arg& a) {
  const c_data *const schur = matrix_arg(a, 0), *const vectors = matrix_arg(a, 1);
  const int32_t n = check_square(schur, s_arg::pos(0));
  check_extents(a.args[1], n, n, s_arg::pos(1));
  with_precision(working_type(a.key(k_double), {schur, vectors}), [&]<class T>() { c_eigenvec<T>(a, n).run(); });
}

}  // namespace tq
