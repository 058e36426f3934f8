// LA_LINEAR_EQUATION: solves linear systems in one step, with improved solutions.
#include <cmath>
#include "builtins/linalg/tq_factor.h"
#include "builtins/linalg/tq_solve.h"

namespace tq {

TQ_KEYWORDS(sf_la_linear_equation, backward_error, double, forward_error, status);

namespace {

using namespace linalg;

template <class T>
real_of<T> largest(const T* v, int32_t n) {
  real_of<T> all = 0;
  for (int32_t i = 0; i < n; ++i) all = std::max(all, std::abs(v[i]));
  return all;
}

// Solves for the right-hand sides behind the factors, which have gone through the elimination. Then what solves the
// system for the rests that the solutions leave improves them. Each correction is smaller than the last one by about
// the same factor: one is enough unless the matrix is almost singular.
template <class T>
void solve(c_data* matrix, const c_columns<T>& lu, const c_elimination<T>& elimination, const c_columns<T>& b,
           const c_columns<T>& x) {
  using real = real_of<T>;
  const int32_t n = x.rows, m = x.columns;
  c_auto_mem<8> memory;
  const T* const rows = static_cast<const T*>(arg_same(matrix->type, matrix, type_of<T>(), sizeof(T), memory));
  const c_scratch<real> corrections(m);  // beside their solutions
  std::fill_n(corrections.data(), m, real(2));
  const auto find = [&](int32_t first, int32_t count) {
    solve_triangle(CblasUpper, n, count, lu.data(), n, &lu(0, n + first), n);
  };
  share_work(m, 16, double(n) * n, [&](int32_t first, int32_t count) {
    find(first, count);
    std::copy_n(&lu(0, n + first), int64_t(n) * count, &x(0, first));
  });
  for (int step = 0; step < 5; ++step) {
    share_work(n, 64, double(n) * std::max(m, 16), [&](int32_t first, int32_t count) {
      for (int32_t k = 0; k < m; ++k) std::copy_n(&b(first, k), count, &lu(first, n + k));
      multiply(true, count, m, n, T(-1), rows + int64_t(first) * n, n, x.data(), n, T(1), &lu(first, n), n);
    });
    share_work(m, 16, double(n) * n, [&](int32_t first, int32_t count) {
      elimination.apply(n + first, count);
      find(first, count);
      for (int32_t k = first; k < first + count; ++k) {
        const T* const change = &lu(0, n + k);
        const real size = largest(&x(0, k), n), correction = size > 0 ? largest(change, n) / size : 0;
        // One that overflows would leave no number in the others.
        const bool helps = std::isfinite(size) && 2 * correction <= corrections[k];
        corrections[k] = helps ? correction : 0;
        if (helps)
          for (int32_t i = 0; i < n; ++i) x(i, k) += change[i];
      }
    });
    const real worst = *std::max_element(corrections.data(), corrections.data() + m);
    if (!(worst * worst > std::numeric_limits<real>::epsilon())) return;
  }
}

}  // namespace

void sf_la_linear_equation(const s_arg& a) {
  c_data *const matrix = matrix_arg(a, 0), *const b = array_arg(a, 1);
  check_right_sides(b, check_square(matrix, s_arg::pos(0)), s_arg::pos(1));
  with_precision(working_type(a.key(k_double), {matrix, b}), [&]<class T>() {
    const c_columns<T> right(b), lu(matrix, right);
    const int32_t n = lu.rows;
    const c_scratch<int32_t> pivots(n);
    c_elimination<T> elimination(lu, pivots.data());
    const int info = elimination.run();
    if (info) {
      a.result->set_i4(0);
    } else if (a.key(k_forward_error) || a.key(k_backward_error)) {
      const c_columns<T> whole(matrix);
      c_refinement<T> r(b, b);
      elimination.finish();
      lapack::getrs<T>('N', n, r.x.columns, lu, n, pivots, r.x, n);
      r.run(
          [&](const auto&... rest) { return lapack::gerfs<T>('N', n, r.x.columns, whole, n, lu, n, pivots, rest...); });
      r.store(a, b->desc, k_forward_error, k_backward_error);
    } else {
      const c_columns<T> x(n, right.columns);
      solve(matrix, lu, elimination, right, x);
      x.store(a.result, b->desc);
    }
    store_outputs(a, {}, info, k_status, singular_matrix);
  });
}

}  // namespace tq
