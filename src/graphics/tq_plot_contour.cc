// Contour lines: where the surface over a grid crosses the levels, cell by cell.
#include <algorithm>
#include <cmath>
#include <vector>

#include "core/tq_signal.h"
#include "graphics/tq_plot.h"

namespace tq {

namespace {

struct s_point3 { double x, y, z; };

// The grid. X and Y are known for each column and row, or for each point.
struct s_grid {
  int nx, ny;
  const double *x, *y, *z;
  int64_t x_row, y_column, y_row;  // from an element to that of the next row or column

  explicit s_grid(const c_plot_data& p)
      : nx(p.m_z.desc->extent(0)), ny(p.m_z.desc->extent(1)), x(p.m_x.elems<double>()), y(p.m_y.elems<double>()),
        z(p.m_z.elems<double>()), x_row(p.m_x.nelem() == nx ? 0 : nx), y_column(p.m_y.nelem() == ny ? 0 : 1),
        y_row(y_column ? nx : 1) {}

  double height(int i, int j) const { return z[i + int64_t(j) * nx]; }
  s_point3 point(int i, int j) const { return {x[i + j * x_row], y[i * y_column + j * y_row], height(i, j)}; }
};

// Where the level crosses the four sides of the cell whose upper right corner is (i, j): at most once on each. A corner
// on the level counts as above it, so that lines go on through it. Returns how often.
int crossings(const s_grid& grid, int i, int j, double level, s_point3* found) {
  const int columns[] = {i - 1, i, i, i - 1, i - 1}, rows[] = {j - 1, j - 1, j, j, j - 1};
  int n = 0;
  for (int k = 0; k < 4; ++k) {
    const double from = grid.height(columns[k], rows[k]), to = grid.height(columns[k + 1], rows[k + 1]);
    const bool rises = from < level && to >= level, falls = from >= level && to < level;
    if (!rises && !falls) continue;  // also where one of them is no number
    // From the upper end on: neighbours find the very same point.
    const int high = k + rises, low = k + falls;
    const s_point3 a = grid.point(columns[high], rows[high]), b = grid.point(columns[low], rows[low]);
    const double t = (a.z - level) / (a.z - b.z);
    found[n++] = {a.x + t * (b.x - a.x), a.y + t * (b.y - a.y), level};
  }
  return n;
}

// The first cell of row j from column i on whose corners don't all lie on one side.
int next_crossed(const s_grid& grid, int i, int j, double level) {
  const double *lower = &grid.z[int64_t(j - 1) * grid.nx], *upper = lower + grid.nx;
  const auto above = [&](int column) { return (lower[column] >= level) + (upper[column] >= level); };
  int left = i < grid.nx ? above(i - 1) : 0;
  for (; i < grid.nx; ++i) {
    const int right = above(i);
    if ((left + right) % 4) break;
    left = right;
  }
  return i;
}

// The pieces of one level, put together to lines: their dashes go on from cell to cell, and thick ones have no gaps.
class c_contour_lines {
public:
  void add(s_point3 a, s_point3 b) { m_ends.insert(m_ends.end(), {a, b}); }

  // First the lines that end somewhere, from there on, then the closed ones.
  template <class F>
  void draw(c_device& device, F&& draw_piece) {
    m_order.resize(m_ends.size());
    for (size_t i = 0; i < m_order.size(); ++i) m_order[i] = int(i);
    std::sort(m_order.begin(), m_order.end(), is_before{m_ends});
    m_is_drawn.assign(m_ends.size() / 2, false);
    for (const bool is_closed : {false, true})
      for (const int start : m_order) {
        if (m_is_drawn[start / 2] || (!is_closed && next(start) >= 0)) continue;
        device.begin_path();
        device.begin_path();
        for (int end = start; end >= 0; end = next(end ^ 1)) {
          draw_piece(m_ends[end], m_ends[end ^ 1]);
          m_is_drawn[end / 2] = true;
        }
        device.end_path();
        device.end_path();
      }
    m_ends.clear();
  }

private:
  struct is_before {
    const std::vector<s_point3>& ends;
    bool operator()(int a, int b) const {
      return ends[a].x < ends[b].x || (ends[a].x == ends[b].x && ends[a].y < ends[b].y);
    }
  };

  // The end of another piece at the same point that isn't drawn yet, or -1.
  int next(int end) const {
    const auto [first, last] = std::equal_range(m_order.begin(), m_order.end(), end, is_before{m_ends});
    for (auto i = first; i != last; ++i)
      if (*i / 2 != end / 2 && !m_is_drawn[*i / 2]) return *i;
    return -1;
  }

  std::vector<s_point3> m_ends;  // two for each piece
  std::vector<int> m_order;      // the ends by their places
  std::vector<bool> m_is_drawn;  // the pieces
};

}  // namespace

void c_plot_data::contour() {
  if (!draw_frame()) return;
  use_data_pen();
  const s_grid grid(*this);
  const bool at_level = m_t3d && !m_zvalue_set;
  const bool is_joined = m_linestyle || m_thick > 1;
  const c_plot_window in_window = window();
  c_contour_lines lines;
  const auto draw = [&](s_point3 a, s_point3 b) {
    check_interrupt();
    for (s_point3* p : {&a, &b}) {
      m_device->cvt_dat2nor(p->x, p->y, p->z);
      if (!at_level) p->z = m_zvalue;
      m_device->cvt_nor2dev(p->x, p->y, p->z);
    }
    in_window.line(*m_device, a.x, a.y, b.x, b.y);
  };
  for (int k = 0; k < m_levels.nelem(); ++k) {
    const double level = m_levels.elems<double>()[k];
    if (m_n_colors) m_device->set_color(m_c_colors.elems<int32_t>()[k % m_n_colors], -1);
    for (int j = 1; j < grid.ny; ++j)
      for (int i = next_crossed(grid, 1, j, level); i < grid.nx; i = next_crossed(grid, i + 1, j, level)) {
        s_point3 p[4];
        const int n = crossings(grid, i, j, level, p);
        for (int k = 1; k < n; k += 2) {
          if (p[k - 1].x == p[k].x && p[k - 1].y == p[k].y) continue;  // a single corner on the level
          if (is_joined) lines.add(p[k - 1], p[k]);
          else draw(p[k - 1], p[k]);
        }
      }
    lines.draw(*m_device, draw);
  }
}

}  // namespace tq
