// SURFACE and SHADE_SURF: a grid of heights as a mesh without its hidden lines, as boxes, or as shaded cells.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "core/tq_signal.h"
#include "graphics/tq_clip.h"
#include "graphics/tq_plot.h"
#include "io/tq_io.h"

namespace tq {

namespace {

// Corners of the grid and of each cell are numbered around it: 0 at the first column and row, 1 at the last column.
constexpr int column_of[] = {0, 1, 1, 0}, row_of[] = {0, 0, 1, 1};

// The highest and lowest pixel that has been drawn in each column of the device: what lies between them is hidden, as
// the nearest cells are drawn first. Paper has finer pixels than its units may be.
class c_horizon {
public:
  explicit c_horizon(c_device* device)
      : m_device(device),
        m_fine(device->m_kind == c_device::file ? 1 + 10000 / std::max(device->m_x_size, device->m_y_size) : 1),
        m_width(m_fine * device->m_x_size),
        m_height(m_fine * device->m_y_size),
        m_columns(m_width + 1, {m_height + 1, -1}) {}

  // Draws the visible parts of a line.
  void draw(double x0, double y0, double x1, double y1) {
    for (double* v : {&x0, &y0, &x1, &y1}) *v = (*v + 0.499) * m_fine;
    const double width = m_width, height = m_height;
    if (!clip_line({-width, -height, 2 * width, 2 * height}, x0, y0, x1, y1)) return;
    m_column = -1;
    walk(int(x0), int(y0), int(x1), int(y1));
    end_run();
  }

private:
  struct s_range {
    int low, high;
  };

  // A steep line has several pixels in a column, which don't hide each other.
  bool is_visible(int x, int y) {
    if (x < 0 || size_t(x) >= m_columns.size()) return false;
    s_range& r = m_columns[x];
    if (x != m_column) m_before = r;
    m_column = x;
    r = {std::min(r.low, y), std::max(r.high, y)};
    return y < m_before.low || y > m_before.high;
  }

  void put(int x, int y) {
    if (!is_visible(x, y)) return end_run();
    if (!m_in_run) m_x0 = x, m_y0 = y;
    m_in_run = true;
    m_x1 = x, m_y1 = y;
  }

  void end_run() {
    const auto unit = [&](int v) { return double(v) / m_fine; };
    if (m_in_run) m_device->line_dev(unit(m_x0), unit(m_y0), unit(m_x1), unit(m_y1));
    m_in_run = false;
  }

  // Every pixel of a line in turn, with both ends.
  void walk(int x, int y, int x1, int y1) {
    const int dx = std::abs(x1 - x), dy = std::abs(y1 - y), sx = x1 > x ? 1 : -1, sy = y1 > y ? 1 : -1;
    const bool is_steep = dy > dx;
    const int length = std::max(dx, dy), other = std::min(dx, dy);
    put(x, y);
    for (int i = 0, error = 0; i < length; ++i) {
      error += other;
      const bool steps = 2 * error > length;
      if (steps) error -= length;
      if (!is_steep || steps) x += sx;
      if (is_steep || steps) y += sy;
      put(x, y);
    }
  }

  c_device* const m_device;
  const int m_fine, m_width, m_height;
  std::vector<s_range> m_columns;
  int m_column = -1;  // where the line has arrived, and what was hidden there before it
  s_range m_before;
  bool m_in_run = false;
  int m_x0 = 0, m_y0 = 0, m_x1 = 0, m_y1 = 0;  // the visible run's ends
};

class c_surface {
public:
  explicit c_surface(c_plot_data& plot);
  void draw_cells(c_device::e_fill fill);
  void draw_mesh();
  void draw_boxes();

private:
  struct s_cell {
    int i, j;  // its first column and row
  };
  int point(s_cell c, int corner) const { return (c.j + row_of[corner]) * m_nx + c.i + column_of[corner]; }
  double x_at(int i, int j) const { return m_x[m_x_is_grid ? j * m_nx + i : i]; }
  double y_at(int i, int j) const { return m_y[m_y_is_grid ? j * m_nx + i : j]; }

  bool is_within(c_device::e_axis axis, double v) const;
  double cut_off(double height) const;
  void find_far_corner();
  std::vector<s_cell> far_to_near() const;
  bool is_orderly() const;
  std::vector<s_cell> by_depth() const;
  void draw_quad(c_device::e_coord coord, const double* x, const double* y, const double* z, c_device::e_fill fill);

  c_plot_data& m_plot;
  c_device* const m_device;
  const int m_nx, m_ny;
  const double *const m_x, *const m_y, *const m_z;
  const bool m_x_is_grid, m_y_is_grid;   // a value for each point, not for each column or row
  std::vector<double> m_px, m_py, m_pz;  // the points as they are seen, in normal coordinates
  int m_far = 0;                         // the farthest corner of the grid
  bool m_by_rows = true;                 // its farther neighbour lies in the same row
};

c_surface::c_surface(c_plot_data& p)
    : m_plot(p),
      m_device(p.m_device),
      m_nx(p.m_z.desc->extent(0)),
      m_ny(p.m_z.desc->extent(1)),
      m_x(p.m_x.elems<double>()),
      m_y(p.m_y.elems<double>()),
      m_z(p.m_z.elems<double>()),
      m_x_is_grid(p.m_x.nelem() > m_nx),
      m_y_is_grid(p.m_y.nelem() > m_ny) {
  const size_t n = size_t(m_nx) * m_ny;
  m_px.resize(n), m_py.resize(n), m_pz.resize(n);
  for (int j = 0, k = 0; j < m_ny; ++j)
    for (int i = 0; i < m_nx; ++i, ++k) {
      m_px[k] = x_at(i, j), m_py[k] = y_at(i, j);
      const bool is_seen = is_within(c_device::AXIS_X, m_px[k]) && is_within(c_device::AXIS_Y, m_py[k]);
      m_pz[k] = is_seen ? cut_off(m_z[k]) : NAN;
      m_device->cvt_dat2rot(m_px[k], m_py[k], m_pz[k]);
    }
  find_far_corner();
}

// Whether the axis reaches the value. FLOAT data that end with it may lie a little beside its end.
bool c_surface::is_within(c_device::e_axis axis, double v) const {
  const s_axis_scale& scale = m_device->m_scale[axis];
  double first = m_plot.m_axis[axis].m_min, last = m_plot.m_axis[axis].m_max;
  for (double* at : {&v, &first, &last}) scale.cvt_dat2nor(*at);
  const double part = (v - first) / (last - first);
  return part > -1e-6 && part < 1 + 1e-6;
}

// What lies above or below the z axis ends flat there. A missing height stays missing.
double c_surface::cut_off(double height) const {
  const auto [low, high] = std::minmax({m_plot.m_axis[c_device::AXIS_Z].m_min, m_plot.m_axis[c_device::AXIS_Z].m_max});
  return std::isfinite(height) ? std::clamp(height, low, high) : NAN;
}

// What hides what is decided by where the cells stand, not by how high they are: the corners are compared on the
// ground. If the reader looks straight down on it, what is lower on the surface counts as nearer.
void c_surface::find_far_corner() {
  double depth[4];
  for (int c = 0; c < 4; ++c) {
    const int i = column_of[c] * (m_nx - 1), j = row_of[c] * (m_ny - 1);
    double x = x_at(i, j), y = y_at(i, j), z = m_plot.m_axis[c_device::AXIS_Z].m_min;
    m_device->cvt_dat2rot(x, y, z);
    depth[c] = z - 1e-6 * y;
  }
  for (int c = 1; c < 4; ++c)
    if (depth[c] < depth[m_far]) m_far = c;
  const int in_row = m_far ^ 1, in_column = 3 - m_far;
  m_by_rows = !(depth[in_column] < depth[in_row]);
}

// Line by line from the far edge on, and in each line from the farthest corner on.
std::vector<c_surface::s_cell> c_surface::far_to_near() const {
  const int columns = m_nx - 1, rows = m_ny - 1;
  const int lines = m_by_rows ? rows : columns, length = m_by_rows ? columns : rows;
  std::vector<s_cell> cells;
  cells.reserve(size_t(lines) * length);
  for (int line = 0; line < lines; ++line)
    for (int at = 0; at < length; ++at) {
      const int i = m_by_rows ? at : line, j = m_by_rows ? line : at;
      cells.push_back({column_of[m_far] ? columns - 1 - i : i, row_of[m_far] ? rows - 1 - j : j});
    }
  return cells;
}

// Whether columns and rows lie one behind the other, in whichever direction.
bool c_surface::is_orderly() const {
  const auto runs_one_way = [](const double* v, int n) {
    const double* const end = v + n;
    const auto falls = [](double a, double b) { return !(a <= b); };
    const auto rises = [](double a, double b) { return !(a >= b); };
    return std::adjacent_find(v, end, falls) == end || std::adjacent_find(v, end, rises) == end;
  };
  return !m_x_is_grid && !m_y_is_grid && runs_one_way(m_x, m_nx) && runs_one_way(m_y, m_ny);
}

// By the farthest corner of each cell, for grids of any form.
std::vector<c_surface::s_cell> c_surface::by_depth() const {
  std::vector<std::pair<double, s_cell>> keys;
  keys.reserve(size_t(m_nx - 1) * (m_ny - 1));
  for (int j = 0; j < m_ny - 1; ++j)
    for (int i = 0; i < m_nx - 1; ++i) {
      const s_cell cell{i, j};
      double depth = INFINITY;
      for (int c = 0; c < 4; ++c) depth = std::min(depth, m_pz[point(cell, c)]);
      keys.push_back({depth, cell});
    }
  std::stable_sort(keys.begin(), keys.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
  std::vector<s_cell> cells(keys.size());
  std::transform(keys.begin(), keys.end(), cells.begin(), [](const auto& key) { return key.second; });
  return cells;
}

// Where a height is missing, the surface has a hole.
void c_surface::draw_quad(c_device::e_coord coord, const double* x, const double* y, const double* z,
                          c_device::e_fill fill) {
  check_interrupt();
  for (int c = 0; c < 4; ++c)
    if (!std::isfinite(x[c]) || !std::isfinite(y[c]) || !std::isfinite(z[c])) return;
  m_device->fill_draw(coord, x, y, z, fill);
}

void c_surface::draw_cells(c_device::e_fill fill) {
  for (const s_cell cell : is_orderly() ? far_to_near() : by_depth()) {
    double x[4], y[4], z[4];
    for (int c = 0; c < 4; ++c) {
      const int k = point(cell, c);
      x[c] = m_px[k], y[c] = m_py[k], z[c] = m_pz[k];
    }
    draw_quad(c_device::COORD_NORMAL_FLAT, x, y, z, fill);
  }
}

// Each cell draws the two sides at its nearest corner. The far border of the grid is left for the end, and that beside
// each line for the line's end: a border that is seen edge-on would hide the sides that end there.
void c_surface::draw_mesh() {
  c_horizon horizon(m_device);
  const auto draw_side = [&](s_cell cell, int from, int to) {
    const int k = point(cell, from), l = point(cell, to);
    double x0 = m_px[k], y0 = m_py[k], x1 = m_px[l], y1 = m_py[l];
    m_device->cvt_rot2dev(x0, y0);
    m_device->cvt_rot2dev(x1, y1);
    horizon.draw(x0, y0, x1, y1);
  };
  const int near = m_far ^ 2, in_row = m_far ^ 1, in_column = 3 - m_far;
  const int far_neighbour = m_by_rows ? in_row : in_column, near_neighbour = m_by_rows ? in_column : in_row;
  const auto cells = far_to_near();
  const size_t length = m_by_rows ? m_nx - 1 : m_ny - 1;  // of a line
  for (size_t n = cells.size(); n-- > 0;) {
    check_interrupt();
    draw_side(cells[n], near, near_neighbour);
    draw_side(cells[n], near, far_neighbour);
    if (n % length == 0) draw_side(cells[n], near_neighbour, m_far);
  }
  for (size_t n = length; n-- > 0;) draw_side(cells[n], far_neighbour, m_far);
}

// A box for each cell, as high as its corners in the mean: the two sides that the viewer sees, and the top.
void c_surface::draw_boxes() {
  const double ground = m_plot.m_axis[c_device::AXIS_Z].m_min;
  for (const s_cell cell : far_to_near()) {
    double x[4], y[4], height = 0;
    for (int c = 0; c < 4; ++c) {
      const int k = point(cell, c);
      x[c] = std::isfinite(m_px[k]) ? m_x[cell.i + column_of[c]] : NAN;
      y[c] = m_y[cell.j + row_of[c]];
      height += 0.25 * m_z[k];
    }
    height = cut_off(height);
    const auto draw_side = [&](int from, int to) {
      const double sx[] = {x[from], x[to], x[to], x[from]}, sy[] = {y[from], y[to], y[to], y[from]};
      const double sz[] = {height, height, ground, ground};
      draw_quad(c_device::COORD_DATA, sx, sy, sz, c_device::FILL_FLAT);
    };
    const double top[] = {height, height, height, height};
    draw_side((m_far + 1) % 4, (m_far + 2) % 4);
    draw_side((m_far + 2) % 4, (m_far + 3) % 4);
    draw_quad(c_device::COORD_DATA, x, y, top, c_device::FILL_FLAT);
  }
}

// The axes and titles of both routines. False when nothing else is to be drawn.
bool draw_surface_frame(c_plot_data& p) {
  p.begin_frame();
  p.draw_axes_beside(3);
  p.draw_title();
  if (p.m_nodata) return false;
  p.use_data_pen();
  return true;
}

}  // namespace

void c_plot_data::surface() {
  if (!draw_surface_frame(*this)) return;
  c_surface surface(*this);
  if (m_n_args != 1)
    surface.draw_cells(c_device::FILL_FLAT);
  else if (m_lego)
    surface.draw_boxes();
  else
    surface.draw_mesh();
}

void c_plot_data::shade_surf() {
  if (draw_surface_frame(*this)) c_surface(*this).draw_cells(c_device::FILL_SHADED);
}

}  // namespace tq
