// LA_LINEAR_EQUATION: solves linear systems in one step, with improved solutions.
#include <numeric>
#include "builtins/linalg/tq_solve.h"
#include "core/tq_thread.h"

namespace tq {

TQ_KEYWORDS(sf_la_linear_equation, backward_error, double, forward_error, status);

namespace {

using namespace linalg;

// Improves a solution as ?gerfs does, but without an estimate of its errors, which takes longer than all the rest.
template <class T>
class c_improvement {
public:
  c_improvement(c_data* matrix, const c_columns<T>& lu, const c_scratch<int32_t>& pivots)
      : m_rows(static_cast<const T*>(arg_same(matrix->type, matrix, type_of<T>(), sizeof(T), m_memory))), m_lu(lu),
        m_pivots(pivots), n(lu.rows), m_rest(n), m_errors(n) {}

  void improve(const T* b, T* x) {
    constexpr real precision = std::numeric_limits<real>::epsilon() / 2;
    real last = 3;
    for (int step = 0; step < 5; ++step) {
      const real error = find_rest(b, x);
      if (!(error > precision && 2 * error <= last)) return;
      lapack::getrs<T>('N', n, 1, m_lu, n, m_pivots, m_rest, n);
      for (int32_t i = 0; i < n; ++i) x[i] += m_rest[i];
      last = error;
    }
  }

private:
  using real = real_of<T>;

  static real size(T v) {
    if constexpr (is_complex<T>) return std::abs(v.real()) + std::abs(v.imag());
    else return std::abs(v);
  }

  // What the solution leaves of the right-hand side. Returns the largest part of it beside the terms of its equation.
  real find_rest(const T* b, const T* x) {
    run_blocks(n, 16, 100000 / n + 2, [&](int32_t, int32_t first, int32_t count) {
      for (int32_t i = first; i < first + count; ++i) m_errors[i] = find_rest(i, b[i], x);
    });
    return *std::max_element(m_errors.data(), m_errors.data() + n);
  }

  // Several sums at a time, which the processor adds side by side.
  real find_rest(int32_t row, T b, const T* x) {
    constexpr int32_t width = 8;
    const T* const a = m_rows + int64_t(row) * n;
    T sums[width] = {};
    real sizes[width] = {};
    int32_t k = 0;
    for (; k + width <= n; k += width)
      for (int32_t i = 0; i < width; ++i) {
        sums[i] += a[k + i] * x[k + i];
        sizes[i] += size(a[k + i]) * size(x[k + i]);
      }
    for (; k < n; ++k) {
      sums[0] += a[k] * x[k];
      sizes[0] += size(a[k]) * size(x[k]);
    }
    m_rest[row] = b - std::accumulate(sums, sums + width, T(0));
    const real terms = std::accumulate(sizes, sizes + width, size(b));
    return terms == 0 ? 0 : size(m_rest[row]) / terms;
  }

  c_auto_mem<8> m_memory;
  const T* const m_rows;
  const c_columns<T>& m_lu;
  const c_scratch<int32_t>& m_pivots;
  const int32_t n;
  const c_scratch<T> m_rest;
  const c_scratch<real> m_errors;
};

// Improves many solutions at once by what solves the system for the rests that they leave of the right-hand sides. Each
// correction is smaller than the last one by about the same factor: one is enough unless the matrix is almost singular.
template <class T>
void improve_all(c_data* matrix, const c_columns<T>& lu, const c_scratch<int32_t>& pivots, const c_columns<T>& b,
                 const c_columns<T>& x) {
  using real = real_of<T>;
  const int32_t n = x.rows, m = x.columns;
  c_auto_mem<8> memory;
  const T* const rows = static_cast<const T*>(arg_same(matrix->type, matrix, type_of<T>(), sizeof(T), memory));
  const c_columns<T> rest(n, m);
  const auto largest = [n](const T* v) {
    real all = 0;
    for (int32_t i = 0; i < n; ++i) all = std::max(all, std::abs(v[i]));
    return all;
  };
  real last = 1;
  for (int step = 0; step < 5 && last * last > std::numeric_limits<real>::epsilon(); ++step) {
    rest.copy(b);
    lapack::add_product(true, n, m, n, T(-1), rows, x.data(), rest.data());
    lapack::getrs<T>('N', n, m, lu, n, pivots, rest, n);
    real correction = 0;  // beside its solution
    for (int32_t k = 0; k < m; ++k) correction = std::max(correction, largest(&rest(0, k)) / largest(&x(0, k)));
    if (step && !(2 * correction <= last)) return;
    for (int64_t i = 0; i < int64_t(n) * m; ++i) x.data()[i] += rest.data()[i];
    last = correction;
  }
}

// By the factors of the matrix.
template <class T>
void solve(const s_arg& a, const c_columns<T>& lu, const c_scratch<int32_t>& pivots) {
  c_data *const matrix = a.args[0], *const b = a.args[1];
  const int32_t n = lu.rows;
  const auto find = [&](const c_columns<T>& x) { lapack::getrs<T>('N', n, x.columns, lu, n, pivots, x, n); };
  if (a.key(k_forward_error) || a.key(k_backward_error)) {
    const c_columns<T> whole(matrix);
    c_refinement<T> r(b, b);
    find(r.x);
    r.run([&](const auto&... rest) {
      return lapack::gerfs<T>('N', n, r.x.columns, whole, n, lu, n, pivots, rest...);
    });
    return r.store(a, b->desc, k_forward_error, k_backward_error);
  }
  const c_columns<T> right(b), x(b);
  find(x);
  if (x.columns > 1) improve_all(matrix, lu, pivots, right, x);
  else c_improvement<T>(matrix, lu, pivots).improve(right.data(), x.data());
  x.store(a.result, b->desc);
}

}  // namespace

void sf_la_linear_equation(const s_arg& a) {
  const c_data *const matrix = matrix_arg(a, 0), *const b = array_arg(a, 1);
  check_right_sides(b, check_square(matrix, s_arg::pos(0)), s_arg::pos(1));
  with_precision(working_type(a.key(k_double), {matrix, b}), [&]<class T>() {
    const c_columns<T> lu(matrix);
    const c_scratch<int32_t> pivots(lu.rows);
    const int info = lapack::getrf<T>(lu.rows, lu.rows, lu, lu.rows, pivots);
    if (info) a.result->set_i4(0);
    else solve(a, lu, pivots);
    store_outputs(a, {}, info, k_status);
  });
}

}  // namespace tq
