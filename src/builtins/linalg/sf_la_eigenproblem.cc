// LA_EIGENPROBLEM: eigenvalues and eigenvectors of any matrix, or of a pair of them.
#include "builtins/linalg/tq_linalg.h"

namespace tq {

// Solves for one matrix by LAPACK's geevx or for a pair by ggevx, chosen by the number of
// arguments. The solver leaves raw numbers in m_values, from which make_values builds the complex
// result and make_vectors learns which columns belong together. Outputs are stored last. When the
// solver reports a failure, the result is 0 and no vectors are stored.
TQ_KEYWORDS(sf_la_eigenproblem, alpha, balance, beta, double, eigenvectors, left_eigenvectors, norm_balance,
            permute_result, rcond_value, rcond_vector, scale_result, status);

namespace {

using namespace linalg;

template <class T>
class c_eigenproblem {
public:
  // The three runs of n in m_values have room for what either solver returns. Vectors that nobody
  // needs take n elements instead of n * n. The function needs() reads m_a, so m_a has to stay
  // declared before the matrices.
  c_eigenproblem(const s_arg& a, int32_t n)
      : m_a(a), n(n), m_values(3 * int64_t(n)), m_right(n, needs(k_eigenvectors) ? n : 1),
        m_left(n, needs(k_left_eigenvectors) ? n : 1) {
    if (a.key(k_rcond_value)) m_value_condition.create_vector(type_of<real>(), n, c_data::zero);
    if (a.key(k_rcond_vector)) m_vector_condition.create_vector(type_of<real>(), n, c_data::zero);
    // A pair has one column of scale factors for each matrix side: ggevx writes the left ones into
    // the first n elements and the right ones into the next n.
    const int32_t extents[] = {n, a.count};
    m_scale.create_array(type_of<real>(), a.count, extents, c_data::zero);
    if (a.count < 2) return;
    m_alpha.create_vector(type_of<complex>(), n, c_data::zero);
    m_beta.create_vector(type_of<T>(), n, c_data::zero);
  }

  void run() {
    const c_columns<T> matrix(m_a.args[0]);
    const int info = m_a.count > 1 ? solve_pair(matrix) : solve_one(matrix);
    if (info) m_a.result->set_i4(0);
    else make_values();
    c_data right, left;
    if (!info && m_a.key(k_eigenvectors)) make_vectors(m_right, right);
    if (!info && m_a.key(k_left_eigenvectors)) make_vectors(m_left, left);
    store(info, right, left);
  }

private:
  using real = real_of<T>;
  using complex = complex_of<T>;

  // Condition numbers need the vectors of both sides.
  bool needs(int key) const { return m_a.key(key) || m_a.key(k_rcond_value) || m_a.key(k_rcond_vector); }
  // RCOND_VALUE alone gives index 1 and 'E', RCOND_VECTOR alone gives 2 and 'V', both give 3 and
  // 'B'.
  char condition_job() const { return "NEVB"[(m_a.key(k_rcond_value) ? 1 : 0) + (m_a.key(k_rcond_vector) ? 2 : 0)]; }
  char vector_job(int key) const { return needs(key) ? 'V' : 'N'; }
  // An output that was not asked for was never created, and LAPACK gets a null pointer for it.
  // That is allowed because condition_job() tells it not to compute those numbers.
  static real* elements(c_data& v) { return v.is_array() ? v.elems<real>() : nullptr; }

  int solve_one(const c_columns<T>& matrix) {
    if (!matrix.is_finite()) return not_finite;
    // geevx takes 2n reals for complex matrices and 2n - 2 integers for real ones, so 2n is enough
    // for both.
    c_work<T> w(2 * int64_t(n), 2 * int64_t(n));
    return w.run([&] {
      // LAPACK wants the left side before the right one, for the jobs and for the matrices. A real
      // matrix gets the imaginary parts of its eigenvalues in the second run of m_values; a
      // complex one needs just the first run.
      return lapack::geevx<T>(balance_job(m_a, k_balance), vector_job(k_left_eigenvectors), vector_job(k_eigenvectors),
                              condition_job(), n, matrix, n, m_values, real_only(m_values.data() + n), m_left, n,
                              m_right, n, &m_block.first, &m_block.last, elements(m_scale), &m_norms[0],
                              elements(m_value_condition), elements(m_vector_condition), w.work, w.n_work,
                              complex_only(w.reals), real_only(w.ints));
    });
  }

  int solve_pair(const c_columns<T>& matrix) {
    const c_columns<T> second(m_a.args[1]);
    if (!matrix.is_finite() || !second.is_finite()) return not_finite;
    const c_scratch<int32_t> flags(n);
    // ggevx takes up to 6n reals for complex matrices and n + 6 integers for real ones, besides
    // the n flags.
    c_work<T> w(6 * int64_t(n), n + 6);
    return w.run([&] {
      return lapack::ggevx<T>(balance_job(m_a, k_balance), vector_job(k_left_eigenvectors), vector_job(k_eigenvectors),
                              condition_job(), n, matrix, n, second, n, m_values, real_only(m_values.data() + n),
                              betas(), m_left, n, m_right, n, &m_block.first, &m_block.last, elements(m_scale),
                              elements(m_scale) + n, &m_norms[0], &m_norms[1], elements(m_value_condition),
                              elements(m_vector_condition), w.work, w.n_work, complex_only(w.reals), w.ints, flags);
    });
  }

  // The divisors follow the real and imaginary parts, or the complex values. With n = 3 they start
  // at element 6 for a real matrix and at element 3 for a complex one.
  T* betas() const { return m_values.data() + (is_complex<T> ? 1 : 2) * int64_t(n); }

  // Of a pair of matrices each value is a quotient, whose parts are outputs, too.
  void make_values() {
    m_a.result->create_vector(type_of<complex>(), n, c_data::no_zero);
    complex* const values = m_a.result->elems<complex>();
    for (int32_t k = 0; k < n; ++k) values[k] = eigenvalue(m_values.data(), n, k);
    if (m_a.count < 2) return;
    // ALPHA has the numerators, so it must be copied before the loop below divides the values in
    // place.
    std::copy_n(values, n, m_alpha.elems<complex>());
    std::copy_n(betas(), n, m_beta.elems<T>());
    for (int32_t k = 0; k < n; ++k) values[k] /= betas()[k];
  }

  void make_vectors(const c_columns<T>& from, c_data& to) const {
    const int32_t extents[] = {n, n};
    to.create_array(type_of<complex>(), 2, extents, c_data::no_zero);
    // For a real matrix, LAPACK puts the real part of a conjugate pair's vector into one column
    // and the imaginary part into the next. The raw values tell where such pairs are.
    const auto is_pair = [&](int32_t k) { return eigenvalue(m_values.data(), n, k).imag() != 0; };
    copy_vectors(from, is_pair, to.elems<complex>());
  }

  void store(int info, c_data& right, c_data& left) {
    c_data norm, block;
    if (m_a.count > 1) norm.create_vector(type_of<real>(), 2, c_data::no_zero);
    else norm.create_scalar(type_of<real>());
    // One norm for each matrix, so the output is a scalar for one and has two elements for a pair.
    std::copy_n(m_norms, m_a.count, norm.elems<real>());
    block.create_vector(c_data::LONG, 2, c_data::no_zero);
    block.elems<int32_t>()[0] = m_block.first;
    block.elems<int32_t>()[1] = m_block.last;
    // Takes just the vectors out after a failure. The other outputs are handed over all the same;
    // ALPHA and BETA of a pair are then still the zeros of the constructor.
    const auto unless_failed = [&](int key) { return info ? nullptr : m_a.key(key); };
    store_outputs(m_a, {{unless_failed(k_eigenvectors), &right}, {unless_failed(k_left_eigenvectors), &left},
                        {m_a.key(k_rcond_value), &m_value_condition}, {m_a.key(k_rcond_vector), &m_vector_condition},
                        {m_a.key(k_alpha), &m_alpha}, {m_a.key(k_beta), &m_beta}, {m_a.key(k_norm_balance), &norm},
                        {m_a.key(k_permute_result), &block}, {m_a.key(k_scale_result), &m_scale}}, info, k_status,
                  no_convergence);
  }

  const s_arg& m_a;
  const int32_t n;
  const c_scratch<T> m_values;  // as LAPACK returns them: real and imaginary parts apart, then the divisors
  const c_columns<T> m_right, m_left;
  c_data m_value_condition, m_vector_condition, m_scale, m_alpha, m_beta;
  s_block m_block{0, 0};
  real m_norms[2] = {0, 0};
};

}  // namespace

void sf_la_eigenproblem(const s_arg& a) {
  // Without a second argument the first stands in for it, so the choice of the type and the check
  // of the extents below need no case of their own.
  const c_data *const matrix = matrix_arg(a, 0), *const second = a.count > 1 ? matrix_arg(a, 1) : matrix;
  const int32_t n = check_square(matrix, s_arg::pos(0));
  check_extents(a.args[a.count - 1], n, n, s_arg::pos(0));
  with_precision(working_type(a.key(k_double), {matrix, second}), [&]<class T>() { c_eigenproblem<T>(a, n).run(); });
}

}  // namespace tq
