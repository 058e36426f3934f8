// LA_EIGENQL: eigenvalues and eigenvectors of a symmetric or Hermitian matrix, or of a pair of them. Only the triangle
// on and below the diagonal counts.
#include <optional>
#include "builtins/linalg/tq_linalg.h"

namespace tq {

// Finds all or selected eigenvalues of a matrix or a pair, and their vectors on request. The
// keywords are read into an s_wanted first, to which the solver object keeps a reference. Its
// run() sorts out empty intervals and numbers that are not finite, hands over to conquer() or
// select(), and returns m_found values. The two leave the vectors in different matrices, and
// store() picks the right one.
TQ_KEYWORDS(sf_la_eigenql, double, eigenvectors, failed, generalized, method, range, search_range, status, tolerance);

namespace {

using namespace linalg;

// The order is that of the numbers 0 to 2 in METHOD.
enum e_method { bisection, representations, divide_conquer };

// What the caller wants to have.
struct s_wanted {
  int method, problem;
  char vectors = 'N', range = 'A';
  int32_t first = 1, last = 1;  // by their order, from 1
  double low = 0, high = 0;     // above and up to these values
  double tolerance = 0;
};

s_wanted read_keywords(const s_arg& a, int32_t n) {
  s_wanted w;
  w.method = int_key(a, k_method, bisection, 0, 2);
  w.problem = int_key(a, k_generalized, 1, 1, 3);
  if (w.problem == 2 && a.count > 1) throw c_error(err_range, s_arg::key_pos(k_generalized));
  if (a.key(k_eigenvectors)) w.vectors = 'V';
  if (const c_data* range = numbers_key(a, k_range, 2)) {
    const std::vector<int32_t> r = numbers_of<int32_t>(range);
    if (r[0] < 0 || r[0] > r[1] || r[1] >= n) throw c_error(err_range, s_arg::key_pos(k_range));
    w.range = 'I';
    // RANGE counts from 0 and LAPACK from 1: with n = 5, [0, 2] becomes 1 to 3, the three smallest
    // eigenvalues.
    w.first = r[0] + 1;
    w.last = r[1] + 1;
  }
  if (const c_data* range = numbers_key(a, k_search_range, 2)) {
    const std::vector<double> r = numbers_of<double>(range);
    // Written as a negation so that NaN is refused, too. Equal bounds pass and are dealt with in
    // run(). As this comes after RANGE, SEARCH_RANGE wins when both are given.
    if (!(r[0] <= r[1])) throw c_error(err_range, s_arg::key_pos(k_search_range));
    w.range = 'V';
    w.low = r[0];
    w.high = r[1];
  }
  if (const c_data* t = a.key(k_tolerance)) {
    t->check_def(s_arg::key_pos(k_tolerance));
    t->check_num(s_arg::key_pos(k_tolerance));
    t->check_size_one(s_arg::key_pos(k_tolerance));
    c_data::cvt(t->type, 0, t->data(), c_data::DOUBLE, 0, &w.tolerance);
  }
  return w;
}

template <class T>
class c_eigenql {
public:
  // m_found starts at n because divide and conquer reports no count: it finds all.
  // has_own_vectors() reads m_w, which is therefore declared before the matrices.
  c_eigenql(const s_arg& a, const s_wanted& wanted, int32_t n)
      : m_a(a), m_w(wanted), n(n), m_matrix(a.args[0]), m_values(n), m_vectors(n, has_own_vectors() ? n : 1),
        m_failed(n), m_found(n) {
    if (a.count > 1) m_second.emplace(a.args[1]);
    // After a failure run() may still return m_found values, so those that LAPACK did not set have
    // to be defined.
    std::fill_n(m_values.data(), n, real(0));
    std::fill_n(m_failed.data(), n, 0);
  }

  void run() {
    // LAPACK refuses an interval whose lower bound is not below the upper one. The bounds are
    // compared in the working type, since 1 and 1 + 1e-12 differ as doubles but are equal in
    // single precision. Divide and conquer takes no interval.
    const bool is_empty = m_w.range == 'V' && m_w.method != divide_conquer && !(real(m_w.low) < real(m_w.high));
    const bool is_finite = m_matrix.is_finite('L') && (!m_second || m_second->is_finite('L'));
    if (is_empty || !is_finite) m_found = 0;
    // Input that is not finite comes first, so that it is reported even when the interval is
    // empty.
    const int info = !is_finite ? not_finite : is_empty ? 0 : m_w.method == divide_conquer ? conquer() : select();
    // When nothing is found and nothing has failed, neither branch touches the result.
    if (m_found) {
      m_a.result->create_vector(type_of<real>(), m_found, c_data::no_zero);
      std::copy_n(m_values.data(), m_found, m_a.result->elems<real>());
    } else if (info) {
      m_a.result->set_i4(0);
    }
    store(info);
  }

private:
  using real = real_of<T>;

  // Divide and conquer leaves the vectors in the matrix.
  bool has_own_vectors() const { return m_w.vectors == 'V' && m_w.method != divide_conquer; }

  // All eigenvalues.
  int conquer() {
    c_work<T> w;
    const auto call = [&](const auto&... rest) {
      // Both routines overwrite the matrix with the vectors, and sygvd also replaces the second
      // matrix by its Cholesky factor. They end in the same arguments, which `rest` carries.
      if (!m_second) return lapack::syevd<T>(m_w.vectors, 'L', n, m_matrix, n, rest...);
      return lapack::sygvd<T>(m_w.problem, m_w.vectors, 'L', n, m_matrix, n, *m_second, n, rest...);
    };
    return w.run([&] {
      return call(m_values, w.work, w.n_work, complex_only(w.reals), complex_only(w.n_reals), w.ints, w.n_ints);
    });
  }

  // Those that were asked for. For a pair of matrices bisection is the only way.
  int select() {
    const bool is_bisection = m_w.method == bisection || m_second;
    // 7n reals and 5n integers are what syevx and sygvx take. The third routine, syevr, is passed
    // the sizes of these arrays as well, and so starts with 1.
    c_work<T> w(is_bisection ? 7 * int64_t(n) : 1, is_bisection ? 5 * int64_t(n) : 1);
    // Two numbers for each vector, the first and last row where it is not zero. Only syevr fills
    // them.
    const c_scratch<int32_t> support(2 * int64_t(n));
    const auto call = [&](const auto&... range) {
      if (m_second)
        return lapack::sygvx<T>(m_w.problem, m_w.vectors, m_w.range, 'L', n, m_matrix, n, *m_second, n, range...,
                                w.work, w.n_work, complex_only(w.reals), w.ints, m_failed);
      if (is_bisection)
        return lapack::syevx<T>(m_w.vectors, m_w.range, 'L', n, m_matrix, n, range..., w.work, w.n_work,
                                complex_only(w.reals), w.ints, m_failed);
      return lapack::syevr<T>(m_w.vectors, m_w.range, 'L', n, m_matrix, n, range..., support, w.work, w.n_work,
                              complex_only(w.reals), complex_only(w.n_reals), w.ints, w.n_ints);
    };
    return w.run([&] {
      // These nine arguments are the same for all three routines. LAPACK looks at the bounds only
      // for range 'V' and at the indices only for 'I', so the defaults of s_wanted do no harm.
      return call(real(m_w.low), real(m_w.high), m_w.first, m_w.last, real(m_w.tolerance), &m_found, m_values,
                  m_vectors, n);
    });
  }

  // After a failure FAILED has the numbers of the vectors that were not found, from 1.
  void store(int info) {
    c_data vectors, failed;
    if (!info && m_found && m_w.vectors == 'V')
      (has_own_vectors() ? m_vectors : m_matrix).store_columns(&vectors, m_found);
    // Up to n, info of the bisection routines is the count of vectors that did not converge, and
    // their numbers lead m_failed. With info 2 and m_failed 3, 5, 0, ... the output is [3, 5].
    if (info > 0 && info <= n) {
      failed.create_vector(c_data::LONG, info, c_data::no_zero);
      std::copy_n(m_failed.data(), info, failed.elems<int32_t>());
    }
    const bool tells_failed = m_w.method == bisection && !m_second;
    store_outputs(
        m_a,
        {{info ? nullptr : m_a.key(k_eigenvectors), &vectors}, {tells_failed ? m_a.key(k_failed) : nullptr, &failed}},
        info, k_status, m_second && info > n ? "the second matrix is not positive definite" : no_convergence);
  }

  const s_arg& m_a;
  const s_wanted& m_w;
  const int32_t n;
  const c_columns<T> m_matrix;
  std::optional<c_columns<T>> m_second;
  const c_scratch<real> m_values;
  const c_columns<T> m_vectors;
  const c_scratch<int32_t> m_failed;
  int32_t m_found;
};

}  // namespace

void sf_la_eigenql(const s_arg& a) {
  const c_data *const matrix = matrix_arg(a, 0), *const second = a.count > 1 ? matrix_arg(a, 1) : matrix;
  const int32_t n = check_square(matrix, s_arg::pos(0));
  check_extents(a.args[a.count - 1], n, n, s_arg::pos(0));
  // Needs n to check RANGE, and has to live until the solver below is done.
  const s_wanted wanted = read_keywords(a, n);
  with_precision(working_type(a.key(k_double), {matrix, second}), [&]<class T>() {
    c_eigenql<T>(a, wanted, n).run();
  });
}

}  // namespace tq
