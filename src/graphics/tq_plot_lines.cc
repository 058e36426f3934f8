// Lines, steps and symbols through points: PLOT, OPLOT and PLOTS.
#include <algorithm>
#include <cmath>
#include <vector>

#include "graphics/tq_plot.h"

namespace tq {

namespace {

constexpr int steps = 10;  // as a symbol, of either sign

// Points of which those that aren't finite are left out, and lines break there.
struct s_points {
  double *x, *y;
  int n;
  bool is_valid(int i) const { return std::isfinite(x[i]) && std::isfinite(y[i]); }
};

s_points points_of(c_plot_data& plot) { return {plot.m_x.elems<double>(), plot.m_y.elems<double>(), plot.m_x.nelem()}; }

// The corners of steps: the level of each point runs from half way to half way between its neighbours, and where it has
// only one, as far to the other side.
class c_steps {
public:
  c_steps(const s_points& p, bool is_wanted) : m_x(is_wanted ? 2 * size_t(p.n) : 0), m_y(m_x.size()) {
    const auto half_way = [&](int i) { return i > 0 && i < p.n ? (p.x[i - 1] + p.x[i]) / 2 : NAN; };
    for (size_t k = 0; k < m_x.size(); k += 2) {
      const int i = int(k / 2);
      const double before = half_way(i), behind = half_way(i + 1);
      m_x[k] = std::isfinite(before) ? before : 2 * p.x[i] - behind;
      m_x[k + 1] = std::isfinite(behind) ? behind : 2 * p.x[i] - before;
      m_y[k] = m_y[k + 1] = p.y[i];
    }
  }
  s_points corners() { return {m_x.data(), m_y.data(), int(m_x.size())}; }

private:
  std::vector<double> m_x, m_y;
};

// Each run of valid points is one path. Within two paths the devices join what is connected, so that dashes go on from
// point to point.
void draw_lines(c_device& device, const c_plot_window& window, const s_points& points) {
  int i = 0;
  while (i < points.n) {
    const int first = i;
    while (i < points.n && points.is_valid(i)) ++i;
    if (i - first > 1) {
      device.begin_path();
      device.begin_path();
      for (int k = first + 1; k < i; ++k)
        window.line(device, points.x[k - 1], points.y[k - 1], points.x[k], points.y[k]);
      device.end_path();
      device.end_path();
    }
    ++i;
  }
}

// All in device units. Symbols are drawn from point `first` on.
void draw_points(const c_plot_data& plot, const c_plot_window& window, const s_points& p, int first,
                 const s_points& corners) {
  c_device& device = *plot.m_device;
  if (plot.m_psym <= 0) draw_lines(device, window, p);
  draw_lines(device, window, corners);
  const char character = " +*.#vox   "[std::abs(plot.m_psym)];
  if (character != ' ' && device.m_line_style) device.set_line_style(0);  // dashes would leave them open
  for (int i = first; i < p.n && character != ' '; ++i)
    if (p.is_valid(i) && window.holds(p.x[i], p.y[i]))
      device.draw_string(c_device::COORD_DEVICE, c_device::PLANE_XY, std::string(1, character), p.x[i], p.y[i], 0, 0,
                         0.015 * plot.m_symsize, -5, 0);
}

bool has_steps(const c_plot_data& plot) { return std::abs(plot.m_psym) == steps; }

// Values that a logarithmic axis can't show lie at its lower end where lines lead straight along it, as those of error
// bars that reach down to 0 do. So do empty bins of steps.
void place_low_ends(const c_plot_data& plot, const s_points& data, int first) {
  const c_device& device = *plot.m_device;
  for (const c_device::e_axis axis : {c_device::AXIS_X, c_device::AXIS_Y}) {
    if (!device.m_scale[axis].m_log) continue;
    const bool is_x = axis == c_device::AXIS_X, are_bins = has_steps(plot) && !is_x;
    double *along = is_x ? data.x : data.y, *across = is_x ? data.y : data.x;
    const double lowest = device.lowest_value(axis);
    const auto leads_along = [&](int from, int to) {
      return from >= first && from < data.n && across[from] == across[to] && along[from] > 0;
    };
    for (int i = first; i < data.n; ++i) {
      if (!(along[i] <= 0)) continue;
      if (are_bins) along[i] = lowest;
      for (const int k : {i - 1, i + 1})
        if (!plot.m_psym && leads_along(k, i)) along[i] = std::min(lowest, along[k]);
    }
  }
}

// Curves lie at the data value 0 of the z axis, or with ZVALUE where the frame does.
void draw_curve(c_plot_data& plot) {
  const c_device& device = *plot.m_device;
  const s_points p = points_of(plot);
  place_low_ends(plot, p, 0);
  double level = 0;
  for (int i = 0; i < p.n; ++i) {
    level = 0;
    device.cvt_dat2nor(p.x[i], p.y[i], level);
  }
  if (plot.m_zvalue_set) level = plot.m_zvalue;
  c_steps steps(p, has_steps(plot));
  for (const s_points& all : {p, steps.corners()})
    for (int i = 0; i < all.n; ++i) {
      double z = level;
      device.cvt_nor2dev(all.x[i], all.y[i], z);
    }
  draw_points(plot, plot.window(), p, 0, steps.corners());
}

}  // namespace

void c_plot_data::plot() {
  if (!draw_frame()) return;
  use_data_pen();
  draw_curve(*this);
}

void c_plot_data::oplot() {
  use_matrix();
  load_axes();
  use_thin_pen();
  use_data_pen();
  draw_curve(*this);
}

void c_plot_data::plots() {
  use_matrix();
  load_axes();
  use_thin_pen();
  use_data_pen();
  const s_points p = points_of(*this);
  double* const z = m_z.elems<double>();
  if (m_coord == c_device::COORD_DATA) place_low_ends(*this, p, m_continue);
  for (int i = m_continue; i < p.n; ++i) {
    if (m_coord == c_device::COORD_DATA) m_device->cvt_dat2dev(p.x[i], p.y[i], z[i]);
    if (m_coord == c_device::COORD_NORMAL) m_device->cvt_page2dev(p.x[i], p.y[i], z[i], m_t3d && m_device->m_in_view);
  }
  if (m_continue) p.x[0] = m_last[0], p.y[0] = m_last[1];
  m_last[0] = p.x[p.n - 1];
  m_last[1] = p.y[p.n - 1];
  c_steps steps(p, has_steps(*this));
  draw_points(*this, {}, p, m_continue, steps.corners());
}

}  // namespace tq
