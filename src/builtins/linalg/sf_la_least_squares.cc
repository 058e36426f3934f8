// LA_LEAST_SQUARES: the solution of a linear system with the smallest error, by one of four ways.
#include "builtins/linalg/tq_linalg.h"

namespace tq {

TQ_KEYWORDS(sf_la_least_squares, double, method, rank, rcondition, residual, status);

namespace {

using namespace linalg;

// The way by triangular factors, with exchanged columns as well, by singular values, and by these in parts.
enum e_method { triangles, exchanges, values, values_in_parts };

// x holds the right-hand sides and takes the solutions, each followed by what is left of the equations.
template <class T>
int solve(int method, double condition, const c_columns<T>& a, const c_columns<T>& x, int32_t& rank) {
  using real = real_of<T>;
  const int32_t m = a.rows, n = a.columns, k = x.columns;
  if (!a.is_finite()) {
    std::fill_n(x.data(), int64_t(x.rows) * k, T(0));
    return not_finite;
  }
  const c_scratch<int32_t> order(n);
  std::fill_n(order.data(), n, 0);
  const c_scratch<real> singular(rank);
  c_work<T> w(method == exchanges ? 2 * int64_t(n) : 5 * int64_t(rank));
  // LAPACK's own default finds no dependent columns where it exchanges them.
  const real limit = condition < 0 ? std::numeric_limits<real>::epsilon() : real(condition);
  return w.run([&] {
    switch (method) {
      case triangles: return lapack::gels<T>('N', m, n, k, a, m, x, x.rows, w.work, w.n_work);
      case exchanges:
        return lapack::gelsy<T>(m, n, k, a, m, x, x.rows, order, limit, &rank, w.work, w.n_work, complex_only(w.reals));
      case values:
        return lapack::gelss<T>(m, n, k, a, m, x, x.rows, singular, limit, &rank, w.work, w.n_work,
                                complex_only(w.reals));
      default:
        return lapack::gelsd<T>(m, n, k, a, m, x, x.rows, singular, limit, &rank, w.work, w.n_work,
                                complex_only(w.reals), w.ints);
    }
  });
}

// Whether a column, or a row of a wide matrix, had nothing but rounding errors left behind the others. LAPACK only
// refuses an exact 0 there, and makes a solution of the errors. The triangle is what it has put in the matrix's place.
template <class T>
bool is_dependent(const c_columns<T>& triangle) {
  using real = real_of<T>;
  const bool is_wide = triangle.rows < triangle.columns;
  const real length = real(std::max(triangle.rows, triangle.columns));  // errors add up along it
  const real limit = std::max(real(10), std::sqrt(length)) * std::numeric_limits<real>::epsilon();
  for (int32_t k = 0; k < std::min(triangle.rows, triangle.columns); ++k) {
    real size = 0;
    for (int32_t i = 0; i <= k; ++i) size = std::hypot(size, std::abs(is_wide ? triangle(k, i) : triangle(i, k)));
    if (std::abs(triangle(k, k)) < limit * size) return true;
  }
  return false;
}

// b - A x in the place of b.
template <class T>
void subtract_product(const c_columns<T>& a, const c_columns<T>& x, const c_columns<T>& b) {
  for (int32_t k = 0; k < b.columns; ++k)
    for (int32_t j = 0; j < a.columns; ++j)
      for (int32_t i = 0; i < a.rows; ++i) b(i, k) -= a(i, j) * x(j, k);
}

// The sum of squares that each solution leaves. LAPACK has it behind the solutions, unless the columns depend on each
// other.
template <class T>
void make_residual(const s_arg& a, const c_columns<T>& x, const c_columns<T>& b, int32_t n, int32_t rank,
                   c_data& residual) {
  const int32_t m = b.rows;
  const bool is_deficient = rank < std::min(m, n);
  if (is_deficient) subtract_product(c_columns<T>(a.args[0]), x, b);
  if (b.columns == 1) residual.create_scalar(type_of<real_of<T>>());
  else residual.create_vector(type_of<real_of<T>>(), b.columns, c_data::no_zero);
  for (int32_t k = 0; k < b.columns; ++k) {
    real_of<T> sum = 0;
    for (int32_t i = is_deficient ? 0 : n; i < m; ++i) sum += std::norm(is_deficient ? b(i, k) : x(i, k));
    residual.elems<real_of<T>>()[k] = sum;
  }
}

}  // namespace

void sf_la_least_squares(const s_arg& a) {
  const c_data *const matrix = array_arg(a, 0, 2), *const b = array_arg(a, 1);
  check_right_sides(b, rows_of(matrix), s_arg::pos(1));
  const int method = int_key(a, k_method, triangles, 0, 3);
  double condition = -1;
  if (const c_data* v = a.key(k_rcondition)) {
    v->check_scalar(s_arg::key_pos(k_rcondition));
    c_data::cvt(v->type, 0, v->data(), c_data::DOUBLE, 0, &condition);
  }
  with_precision(working_type(a.key(k_double), {matrix, b}), [&]<class T>() {
    const c_columns<T> whole(matrix), right(b);
    const int32_t m = whole.rows, n = whole.columns, count = right.columns;
    const c_columns<T> x(std::max(m, n), count), solution(n, count);
    std::fill_n(x.data(), int64_t(x.rows) * count, T(0));
    for (int32_t k = 0; k < count; ++k) std::copy_n(&right(0, k), m, &x(0, k));
    int32_t found_rank = std::min(m, n);
    const int info = solve(method, condition, whole, x, found_rank);
    if (method == triangles && !info && is_dependent(whole))
      a.machine->warning(std::string(low_rank) + ", and the solution may be wrong: set METHOD=1");

    c_data rank, residual;
    rank.set_i4(found_rank);
    if (a.key(k_residual)) make_residual(a, x, right, n, found_rank, residual);
    for (int32_t k = 0; k < count; ++k) std::copy_n(&x(0, k), n, &solution(0, k));
    solution.store(a.result);
    if (count == 1) a.result->desc->reform();
    store_outputs(a, {{a.key(k_rank), &rank}, {a.key(k_residual), &residual}}, info, k_status,
                  method == triangles ? low_rank : no_convergence);
  });
}

}  // namespace tq
