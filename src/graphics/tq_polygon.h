// Fills polygons with whole-numbered vertices: which cells of each row of a grid lie inside. For POLYFILLV and for
// devices that keep their pixels in memory.
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <vector>

namespace tq {

// One side of the polygon, followed upwards. On each row `x` is the first column that the side's line reaches there.
class c_edge {
public:
  int32_t y_begin, y_end;  // its rows, without the last
  int32_t x;

  c_edge(int32_t x0, int32_t y0, int32_t x1, int32_t y1)  // y0 < y1
      : y_begin(y0), y_end(y1), x(x0), m_step(x0 < x1 ? 1 : -1), m_dx(std::abs(int64_t(x1) - x0)),
        m_dy(int64_t(y1) - y0), m_error(is_steep() ? 2 * m_dx - m_dy : 2 * m_dy - m_dx) {}

  void advance() {
    if (is_steep()) {
      const bool steps = m_error > 0;
      x += steps ? m_step : 0;
      m_error += 2 * (steps ? m_dx - m_dy : m_dx);
    } else {
      const int64_t more = m_error > 0 ? 0 : -m_error / (2 * m_dy) + 1;  // columns that it covers beside the first
      x += int32_t((more + 1) * m_step);
      m_error += 2 * (more * m_dy + m_dy - m_dx);
    }
  }

private:
  bool is_steep() const { return m_dy > m_dx; }

  int32_t m_step;
  int64_t m_dx, m_dy, m_error;
};

// Calls span(row, first column, last column) for the inside of a closed polygon, rows upwards and each from left to
// right. A row counts from the lower end of a side up to, but without, the upper one; columns count at both ends.
// Where sides cross, the even-odd rule holds.
template <class F>
void fill_polygon(int32_t n, const int32_t* x, const int32_t* y, F&& span) {
  std::vector<c_edge> edges;  // by their lowest row
  for (int32_t i = 0, last = n - 1; i < n; last = i++) {
    if (y[last] < y[i]) edges.emplace_back(x[last], y[last], x[i], y[i]);
    if (y[i] < y[last]) edges.emplace_back(x[i], y[i], x[last], y[last]);
  }
  std::sort(edges.begin(), edges.end(), [](const c_edge& a, const c_edge& b) { return a.y_begin < b.y_begin; });

  const auto is_left = [](const c_edge& a, const c_edge& b) { return a.x < b.x; };
  std::vector<c_edge> active;  // those that cross the row, from left to right
  auto next = edges.begin();
  for (int32_t row = 0; next != edges.end() || !active.empty(); ++row) {
    if (active.empty()) row = next->y_begin;
    while (next != edges.end() && next->y_begin == row) active.push_back(*next++);
    if (!std::is_sorted(active.begin(), active.end(), is_left)) std::sort(active.begin(), active.end(), is_left);
    for (size_t i = 0; i < active.size(); i += 2) span(row, active[i].x, active[i + 1].x);
    std::erase_if(active, [&](const c_edge& e) { return e.y_end == row + 1; });
    for (c_edge& e : active) e.advance();
  }
}

}  // namespace tq
