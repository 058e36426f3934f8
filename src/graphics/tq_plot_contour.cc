// Contour lines: where the surface over a grid crosses the levels, cell by cell.
#include <cmath>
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

// Where the level crosses the four sides of the cell whose upper right corner is (i, j): at most once on each, and not
// at a corner. Returns how often.
int crossings(const s_grid& grid, int i, int j, double level, s_point3* found) {
  const s_point3 corners[] = {grid.point(i - 1, j - 1), grid.point(i, j - 1), grid.point(i, j), grid.point(i - 1, j)};
  int n = 0;
  for (int k = 0; k < 4; ++k) {
    const s_point3 &a = corners[k], &b = corners[(k + 1) % 4];
    if (!((a.z < level && b.z > level) || (a.z > level && b.z < level))) continue;
    const double t = (level - a.z) / (b.z - a.z);
    found[n++] = {a.x + t * (b.x - a.x), a.y + t * (b.y - a.y), level};
  }
  return n;
}

}  // namespace

void c_plot_data::contour() {
  if (!draw_frame()) return;
  use_data_pen();
  const s_grid grid(*this);
  const bool at_level = m_t3d && !m_zvalue_set;
  const auto draw = [&](s_point3 a, s_point3 b) {
    m_device->cvt_dat2nor(a.x, a.y, a.z);
    m_device->cvt_dat2nor(b.x, b.y, b.z);
    m_device->line_nor(a.x, a.y, at_level ? a.z : m_zvalue, b.x, b.y, at_level ? b.z : m_zvalue);
  };
  for (int k = 0; k < m_levels.nelem(); ++k) {
    const double level = m_levels.elems<double>()[k];
    if (m_n_colors) m_device->set_color(m_c_colors.elems<int32_t>()[k % m_n_colors], -1);
    for (int i = 1; i < grid.nx; ++i)
      for (int j = 1; j < grid.ny; ++j) {
        s_point3 p[4];
        const int n = crossings(grid, i, j, level, p);
        if (n > 1) draw(p[0], p[1]);
        if (n > 3) draw(p[2], p[3]);
      }
  }
}

}  // namespace tq
