// SMOOTH: replaces each element by the mean of the box around it.
#include <algorithm>
#include <complex>
#include <limits>
#include <vector>
#include "builtins/reduce/tq_lines.h"
#include "builtins/tq_args.h"
#include "builtins/tq_wide.h"

namespace tq {

TQ_KEYWORDS(sf_smooth, edge_truncate, exact, missing, nan);

namespace {

// Sums in which any number of elements fits.
template <class T> struct s_sum { using type = std::conditional_t<sizeof(T) == 8, __int128, int64_t>; };
template <> struct s_sum<float> { using type = double; };
template <> struct s_sum<double> { using type = double; };
template <class T> struct s_sum<std::complex<T>> { using type = std::complex<double>; };
template <class T> using sum_t = typename s_sum<T>::type;
// How often an element counts.
template <class T> using times_t = std::conditional_t<std::is_integral_v<T>, int64_t, double>;

// What a window holds, while elements and whole columns enter it. Only integers are taken out again: other sums would
// keep a NaN, and the rounding errors of a fill value.
template <class T>
struct s_window {
  using t_elem = T;
  static constexpr bool skips = false;
  sum_t<T> sum{};

  static bool counts(const T&) { return true; }
  void add(const T& v) { sum += sum_t<T>(v); }
  void add(const T& v, int32_t times) { sum += sum_t<T>(v) * times_t<T>(times); }
  void add(const s_window& w) { sum += w.sum; }
  void sub(const T& v) { sum -= sum_t<T>(v); }
  void sub(const s_window& w) { sum -= w.sum; }
};

// The same for finite elements only.
template <class T>
struct s_finite_window {
  using t_elem = T;
  static constexpr bool skips = true;
  sum_t<T> sum{};
  int32_t count = 0;

  static bool counts(const T& v) { return is_finite(v); }
  void add(const T& v) { if (counts(v)) sum += sum_t<T>(v), ++count; }
  void add(const T& v, int32_t times) { if (counts(v)) sum += sum_t<T>(v) * times_t<T>(times), count += times; }
  void add(const s_finite_window& w) { sum += w.sum; count += w.count; }
};

struct s_box {
  int32_t nx, ny, wx, wy;  // widths are odd
  bool is_line;            // an array of one dimension
  bool truncate, exact;
};

template <class W>
class c_smooth {
public:
  using T = typename W::t_elem;

  c_smooth(const s_box& box, const T* from, T* to, T missing)
      : m_box(box), m_count(int64_t(box.wx) * box.wy), m_factor(1.0 / double(m_count)), m_missing(missing),
        m_from(from), m_to(to) {}
  void run();

private:
  static constexpr int rows = 4;    // whose running sums are kept at once
  static constexpr int block = 64;  // results that are summed at once

  T mean(const W& w) const;
  void copy_all();
  void copy_edges();
  void sum_afresh();
  void truncate_line();
  void run_along(int32_t x_begin, int32_t x_end, int32_t y_begin, int32_t y_end);
  template <int n, class C> void run_rows(const C* columns, T* to, int32_t begin, int32_t end) const;
  void join_all(int32_t x_begin, int32_t x_end, int32_t y_begin, int32_t y_end);
  void join_along(int32_t x_begin, int32_t x_end, int32_t y_begin, int32_t y_end);
  template <int n, class C> void join_rows(const C* columns, T* to, int32_t begin, int32_t end) const;

  const s_box m_box;
  const int64_t m_count;
  const double m_factor;
  const T m_missing;
  const T* const m_from;
  T* const m_to;
};

template <class W>
typename W::t_elem c_smooth<W>::mean(const W& w) const {
  if constexpr (W::skips) return w.count ? T(w.sum / double(w.count)) : m_missing;
  else if constexpr (std::is_integral_v<T>) return T(w.sum / m_count);
  else return T(w.sum * m_factor);
}

// Windows of one element, and the edges of the array, whose windows would reach beyond it.
template <class W>
void c_smooth<W>::copy_all() {
  std::transform(m_from, m_from + int64_t(m_box.nx) * m_box.ny, m_to,
                 [this](const T& v) { return W::counts(v) ? v : m_missing; });
}

template <class W>
void c_smooth<W>::copy_edges() {
  const int32_t nx = m_box.nx, ny = m_box.ny, hx = m_box.wx / 2, hy = m_box.wy / 2;
  const T* from = m_from;
  T* to = m_to;
  for (int32_t y = 0; y < ny; ++y, from += nx, to += nx) {
    const bool is_edge = y < hy || y >= ny - hy;
    std::copy_n(from, is_edge ? nx : hx, to);
    if (!is_edge) std::copy_n(from + nx - hx, hx, to + nx - hx);
  }
}

// Every window that lies inside the array, element by element.
template <class W>
void c_smooth<W>::sum_afresh() {
  const int32_t nx = m_box.nx, ny = m_box.ny, wx = m_box.wx, wy = m_box.wy;
  for (int32_t y = 0; y <= ny - wy; ++y)
    for (int32_t x = 0; x <= nx - wx; x += block) {
      const int n = std::min(block, nx - wx + 1 - x);
      W w[block];
      for (int32_t j = 0; j < wy; ++j)
        for (int32_t i = 0; i < wx; ++i) {
          const T* const v = m_from + int64_t(y + j) * nx + x + i;
          for (int k = 0; k < n; ++k) w[k].add(v[k]);
        }
      T* const to = m_to + int64_t(y + wy / 2) * nx + x + wx / 2;
      for (int k = 0; k < n; ++k) to[k] = mean(w[k]);
    }
}

// The windows that reach beyond the ends of a vector, whose first and last elements are repeated.
template <class W>
void c_smooth<W>::truncate_line() {
  const int32_t n = m_box.nx, h = m_box.wx / 2;
  for (const int step : {1, -1}) {
    const int32_t end = step > 0 ? 0 : n - 1;
    W inside;  // the part of the window that is in the vector, which grows from window to window
    for (int32_t i = 0; i < h; ++i) inside.add(m_from[end + step * i]);
    for (int32_t i = 0; i < h; ++i) {
      inside.add(m_from[end + step * (i + h)]);
      W w = inside;
      w.add(m_from[end], h - i);
      m_to[end + step * i] = mean(w);
    }
  }
}

// Sums move on from element to element. Several rows at a time, since each sum waits for the one before it. The columns
// are windows of one column, or elements.
template <class W>
template <int n, class C>
void c_smooth<W>::run_rows(const C* columns, T* to, int32_t begin, int32_t end) const {
  const int32_t nx = m_box.nx, h = m_box.wx / 2;
  W w[n];
  for (int32_t j = begin - h; j <= begin + h; ++j)
    for (int r = 0; r < n; ++r) w[r].add(columns[r * int64_t(nx) + std::clamp(j, 0, nx - 1)]);
  for (int32_t x = begin; x < end; ++x) {
    const int32_t leaves = std::max(x - h, 0), enters = std::min(x + h + 1, nx - 1);
#pragma GCC unroll 4
    for (int r = 0; r < n; ++r) {
      const C* const row = columns + r * int64_t(nx);
      to[r * int64_t(nx) + x] = mean(w[r]);
      w[r].sub(row[leaves]);
      w[r].add(row[enters]);
    }
  }
}

// The sums of the columns move down from row to row, and the windows along them.
template <class W>
void c_smooth<W>::run_along(int32_t x_begin, int32_t x_end, int32_t y_begin, int32_t y_end) {
  if (x_begin >= x_end) return;
  if (m_box.ny == 1) return run_rows<1>(m_from, m_to, x_begin, x_end);
  const int32_t nx = m_box.nx, h = m_box.wy / 2;
  const auto row = [&](int32_t y) { return m_from + int64_t(std::clamp(y, 0, m_box.ny - 1)) * nx; };
  std::vector<W> columns(size_t(nx) * rows);
  const W* before = nullptr;
  for (int32_t y = y_begin; y < y_end; y += rows) {
    const int n = std::min(rows, y_end - y);
    for (int r = 0; r < n; ++r) {
      W* const c = &columns[size_t(nx) * r];
      if (before) {
        const T *const leaves = row(y + r - 1 - h), *const enters = row(y + r + h);
        for (int32_t x = 0; x < nx; ++x) {
          W w = before[x];
          w.sub(leaves[x]);
          w.add(enters[x]);
          c[x] = w;
        }
      } else {
        for (int32_t j = y - h; j <= y + h; ++j)
          for (int32_t x = 0; x < nx; ++x) c[x].add(row(j)[x]);
      }
      before = c;
    }
    T* const to = m_to + int64_t(y) * nx;
    if (n == rows) run_rows<rows>(columns.data(), to, x_begin, x_end);
    else for (int r = 0; r < n; ++r) run_rows<1>(&columns[size_t(nx) * r], to + int64_t(nx) * r, x_begin, x_end);
  }
}

// Where nothing is subtracted, elements come in blocks as long as the window. A window is the end of one block, whose
// sums are taken from behind, and the beginning of the next. Both sums of a block are taken at once, since each
// addition waits for the one before it.
template <class W>
template <int n, class C>
void c_smooth<W>::join_rows(const C* columns, T* to, int32_t begin, int32_t end) const {
  const int32_t nx = m_box.nx, width = m_box.wx, h = width / 2;
  const auto column = [&](int32_t x) { return columns + std::clamp(x, 0, nx - 1); };
  std::vector<W> ends(std::min(width, end - begin) * size_t(n)), next_ends(width < end - begin ? ends.size() : 0);
  W first[n];
  for (int32_t k = width; k-- > 0;) {
    const C* const c = column(begin - h + k);
    for (int r = 0; r < n; ++r) {
      first[r].add(c[r * int64_t(nx)]);
      if (k < end - begin) ends[size_t(k) * n + r] = first[r];
    }
  }
  for (; begin < end; begin += width) {
    const int32_t count = std::min(width, end - begin);
    const bool is_last = begin + count == end;
    W next[n], back[n];
    for (int32_t k = 0; k < count; ++k) {
      const C *const enters = column(begin + h + 1 + k), *const behind = column(begin + h + width - k);
#pragma GCC unroll 4
      for (int r = 0; r < n; ++r) {
        W sum = ends[size_t(k) * n + r];
        sum.add(next[r]);
        to[r * int64_t(nx) + begin + k] = mean(sum);
        next[r].add(enters[r * int64_t(nx)]);
        if (is_last) continue;
        back[r].add(behind[r * int64_t(nx)]);
        next_ends[size_t(width - 1 - k) * n + r] = back[r];
      }
    }
    ends.swap(next_ends);
  }
}

// The same with rows of columns in place of elements.
template <class W>
void c_smooth<W>::join_along(int32_t x_begin, int32_t x_end, int32_t y_begin, int32_t y_end) {
  const int32_t nx = m_box.nx, width = m_box.wy, h = width / 2;
  const auto row = [&](int32_t y) { return m_from + int64_t(std::clamp(y, 0, m_box.ny - 1)) * nx; };
  c_auto_mem<1> memory;  // keeps its pages from block to block
  W* const ends = static_cast<W*>(memory.alloc(size_t(nx) * std::min(width, y_end - y_begin) * sizeof(W)));
  std::vector<W> next(nx), columns(size_t(nx) * rows);
  for (int32_t y = y_begin; y < y_end; ++y) {
    const int32_t k = (y - y_begin) % width, r = (y - y_begin) % rows;
    if (!k) {
      std::ranges::fill(next, W());
      for (int32_t j = width; j-- > 0;) {
        const T* const v = row(y - h + j);
        for (int32_t x = 0; x < nx; ++x) next[x].add(v[x]);
        if (j < y_end - y) std::ranges::copy(next, &ends[size_t(nx) * j]);
      }
      std::ranges::fill(next, W());
    }
    const W* const end = &ends[size_t(nx) * k];
    const T* const enters = row(y + h + 1);
    W* const c = &columns[size_t(nx) * r];
    for (int32_t x = 0; x < nx; ++x) {
      W w = end[x];
      w.add(next[x]);
      c[x] = w;
      next[x].add(enters[x]);
    }
    T* const to = m_to + int64_t(y - r) * nx;
    if (r == rows - 1) join_rows<rows>(columns.data(), to, x_begin, x_end);
    else if (y == y_end - 1)
      for (int i = 0; i <= r; ++i) join_rows<1>(&columns[size_t(nx) * i], to + int64_t(nx) * i, x_begin, x_end);
  }
}

// Threads share the blocks.
template <class W>
void c_smooth<W>::join_all(int32_t x_begin, int32_t x_end, int32_t y_begin, int32_t y_end) {
  if (x_begin >= x_end || y_begin >= y_end) return;
  const bool one_row = m_box.ny == 1;
  const int32_t count = one_row ? x_end - x_begin : y_end - y_begin, width = one_row ? m_box.wx : m_box.wy;
  const int32_t size = one_row ? 1 : m_box.nx;
  run_blocks(count, width * int32_t(1 + 50000 / (int64_t(width) * size)), 2 + 200000 / size,
             [&](int32_t, int32_t first, int32_t n) {
               run_vectors([&] {
                 if (one_row) join_rows<1>(m_from, m_to, x_begin + first, x_begin + first + n);
                 else join_along(x_begin, x_end, y_begin + first, y_begin + first + n);
               });
             });
}

template <class W>
void c_smooth<W>::run() {
  const auto& [nx, ny, wx, wy, is_line, truncate, exact] = m_box;
  if (m_count == 1) return copy_all();
  const auto run_inside = [this](int32_t x_begin, int32_t x_end, int32_t y_begin, int32_t y_end) {
    if constexpr (std::is_integral_v<T>) run_along(x_begin, x_end, y_begin, y_end);
    else join_all(x_begin, x_end, y_begin, y_end);
  };
  if (truncate && !is_line) return run_inside(0, nx, 0, ny);
  if (truncate) truncate_line();
  else copy_edges();
  if (exact) sum_afresh();
  else run_inside(wx / 2, nx - wx / 2, wy / 2, ny - wy / 2);
}

// The widths of the box, made odd: one for all dimensions, or one for each.
void get_widths(const s_arg& a, int32_t* widths) {
  const c_array_desc& d = *a.args[0]->desc;
  const c_data* const arg = a.args[1];
  arg->check_def(s_arg::pos(1));
  std::vector<int32_t> w(d.ndim);
  if (arg->is_scalar()) {
    std::fill(w.begin(), w.end(), arg->cvt_i4());
  } else {
    if (arg->nelem() != int32_t(d.ndim)) throw c_error(err_invalid_dimension, s_arg::pos(1), arg->nelem());
    c_data::cvt(arg->nelem(), arg->type, int(arg->kind), arg->data(), c_data::LONG, 0, w.data());
  }
  for (unsigned k = 0; k < d.ndim; ++k)
    if (w[k] < 1 || w[k] > d.extent(k)) throw c_error(err_range, s_arg::pos(1));
  if (d.ndim > 2) throw c_error(err_not_implemented, "N-dim smooth");
  for (unsigned k = 0; k < d.ndim; ++k) widths[k] = w[k] | 1;
}

template <class W>
void smooth(const s_box& box, const c_data* from, c_data* to, const c_data& missing) {
  using T = typename W::t_elem;
  constexpr double nan = std::numeric_limits<double>::quiet_NaN();
  T stand_in{};  // which no integer needs
  if (missing.is_defined()) stand_in = *missing.elems<T>();
  else if constexpr (std::is_floating_point_v<T>) stand_in = T(nan);
  else if constexpr (!std::is_integral_v<T>) stand_in = T(nan, nan);
  run_vectors([&] { c_smooth<W>(box, from->elems<T>(), to->elems<T>(), stand_in).run(); });
}

}  // namespace

void sf_smooth(const s_arg& a) {
  c_data* const array = a.args[0];
  array->check_array(s_arg::pos(0));
  array->check_num(s_arg::pos(0));
  c_data missing;
  if (c_data* const key = a.key(k_missing)) {
    key->check_scalar(s_arg::key_pos(k_missing));
    key->check_numstr(s_arg::key_pos(k_missing));
    scalar_as(key, s_arg::key_pos(k_missing), array->type, missing);
  }
  int32_t widths[2] = {1, 1};
  get_widths(a, widths);
  const c_array_desc& d = *array->desc;
  const s_box box{d.extent(0), d.ndim > 1 ? d.extent(1) : 1, widths[0], widths[1], d.ndim == 1,
                  a.key_set(k_edge_truncate), a.key_set(k_exact)};
  if (!box.is_line && box.exact && box.truncate && (box.wx > 1 || box.wy > 1))
    throw c_error(err_not_implemented, "2D exact edge");

  a.result->create_array(array->type, &d, c_data::no_zero);
  with_type(array->type, [&](auto e) {
    using T = decltype(e);
    if constexpr (std::is_integral_v<T>) smooth<s_window<T>>(box, array, a.result, missing);
    else if constexpr (!std::is_same_v<T, std::string>) {
      if (a.key_set(k_nan)) smooth<s_finite_window<T>>(box, array, a.result, missing);
      else smooth<s_window<T>>(box, array, a.result, missing);
    }
  });
}

}  // namespace tq
