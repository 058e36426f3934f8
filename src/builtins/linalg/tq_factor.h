// Triangular factors of a matrix.
#pragma once
#include <atomic>
#include <vector>
#include "builtins/linalg/tq_linalg.h"
#include "core/tq_thread.h"
#include "core/tq_wait.h"

namespace tq::linalg {

// Factors a matrix in its place, as ?getrf does, panel after panel. Columns behind a square one are right-hand sides:
// they go through the same elimination, after which the upper triangle solves for them.
template <class T>
class c_elimination {
public:
  c_elimination(const c_columns<T>& matrix, int32_t* pivots) : m(matrix), m_pivots(pivots) {}

  // Each panel is factored as soon as the one before it has been applied to it, while other threads still apply that to
  // the panels behind. Work is taken in order, so what it waits for has been begun. Returns INFO.
  int run() {
    factor(0);
    const int32_t panels = (m.columns + width - 1) / width, steps = (m_end + width - 1) / width;
    if (panels == 1) return m_info;
    std::vector<std::atomic<int32_t>> applied(panels);  // how many panels each one has taken in
    const auto wait = [&](int32_t panel, int32_t step) {
      for (int32_t now; (now = applied[panel]) < step;) wait_for_change(applied[panel], now);
    };
    share_work(steps * panels, 1, double(m.rows) * width * width / 4, [&](int32_t number, int32_t) {
      const int32_t step = number / panels, panel = number % panels, first = panel * width;
      if (panel <= step) return;
      wait(step, step);
      wait(panel, step);
      apply(step * width, first, std::min(width, m.columns - first));
      if (panel == step + 1 && first < m_end) factor(first);
      applied[panel] = step + 1;
      tell_change(applied[panel]);
    });
    return m_info;
  }

  // Each panel is left as it was applied. LAPACK's routines want the later exchanges of rows in it, too.
  void finish() const {
    share_work(m_end, width, 16.0 * m_end, [&](int32_t first, int32_t count) {
      exchange_rows(std::min(first + width, m_end), m_end, first, count);
    });
  }

  // Takes new right-hand sides through the elimination.
  void apply(int32_t first, int32_t count) const {
    for (int32_t k = 0; k < m_end; k += width) apply(k, first, count);
  }

private:
  static constexpr int32_t width = 48;

  // The panel at row and column k, from there on.
  void factor(int32_t k) {
    const int32_t rows = m.rows - k, columns = std::min(width, m.columns - k);
    const int info = lapack::getrf<T>(rows, columns, &m(k, k), m.rows, m_pivots + k);
    if (info && !m_info) m_info = info + k;
    for (int32_t i = k; i < k + std::min(rows, columns); ++i) {
      m_pivots[i] += k;
      // LAPACK goes on as if it had not divided by NaN, and plain numbers would come out.
      if (const T pivot = m(i, i); pivot != pivot)
        for (int32_t j = k; j < k + columns; ++j) std::fill_n(&m(k, j), rows, pivot);
    }
  }

  void apply(int32_t k, int32_t first, int32_t count) const {
    const int32_t next = std::min(k + width, m_end), n = next - k;
    exchange_rows(k, next, first, count);
    solve_triangle(CblasLower, n, count, &m(k, k), m.rows, &m(k, first), m.rows);
    if (next < m.rows)
      multiply(false, m.rows - next, count, n, T(-1), &m(next, k), m.rows, &m(k, first), m.rows, T(1), &m(next, first),
               m.rows);
  }

  void exchange_rows(int32_t from, int32_t to, int32_t first, int32_t count) const {
    T* column = &m(0, first);
    for (int32_t k = 0; k < count; ++k, column += m.rows)
      for (int32_t i = from; i < to; ++i) {
        T* const other = column + m_pivots[i] - 1;
        __builtin_prefetch(other + m.rows, 1);
        std::swap(column[i], *other);
      }
  }

  const c_columns<T>& m;
  int32_t* const m_pivots;
  const int32_t m_end = std::min(m.rows, m.columns);
  int m_info = 0;
};

// The factors as LAPACK's routines want them.
template <class T>
int factor(const c_columns<T>& matrix, int32_t* pivots) {
  c_elimination<T> e(matrix, pivots);
  const int info = e.run();
  e.finish();
  return info;
}

}  // namespace tq::linalg
