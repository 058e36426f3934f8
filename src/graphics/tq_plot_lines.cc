// Lines, steps and symbols through points: PLOT, OPLOT and PLOTS.
#include <cmath>

#include "graphics/tq_plot.h"

namespace tq {

namespace {

// The points in device units, which have taken the place of the data. Those that aren't finite are left out, and lines
// break there.
struct s_points {
  const double *x, *y;
  int n;
  bool is_valid(int i) const { return std::isfinite(x[i]) && std::isfinite(y[i]); }
};

// Draws from each point to the next; each run of valid points is one path. Within two paths the devices join what is
// connected, so that dashes go on from point to point.
template <class F>
void draw_runs(c_device& device, const s_points& points, F&& draw) {
  int i = 0;
  while (i < points.n) {
    const int first = i;
    while (i < points.n && points.is_valid(i)) ++i;
    if (i - first > 1) {
      device.begin_path();
      device.begin_path();
      for (int k = first + 1; k < i; ++k) draw(k);
      device.end_path();
      device.end_path();
    }
    ++i;
  }
}

// Symbols are drawn from point `first` on.
void draw_points(const c_plot_data& plot, int first) {
  c_device& device = *plot.m_device;
  const s_points p{plot.m_x.elems<double>(), plot.m_y.elems<double>(), plot.m_x.nelem()};
  if (plot.m_psym <= 0) draw_runs(device, p, [&](int i) { device.line_dev(p.x[i - 1], p.y[i - 1], p.x[i], p.y[i]); });
  const int symbol = std::abs(plot.m_psym);
  if (symbol == 10) {
    draw_runs(device, p, [&](int i) {
      device.line_dev(p.x[i - 1], p.y[i - 1], p.x[i - 1], p.y[i]);
      device.line_dev(p.x[i - 1], p.y[i], p.x[i], p.y[i]);
    });
    return;
  }
  const char character = " +*.#vox  "[symbol];
  for (int i = first; i < p.n && character != ' '; ++i)
    if (p.is_valid(i))
      device.draw_string(c_device::COORD_DEVICE, c_device::PLANE_XY, std::string(1, character), p.x[i], p.y[i], 0, 0,
                         0.015 * plot.m_symsize, -5, 0);
}

// Curves lie at the data value 0 of the z axis, or with ZVALUE where the frame does.
void convert_data(c_plot_data& plot) {
  const c_device& device = *plot.m_device;
  double *x = plot.m_x.elems<double>(), *y = plot.m_y.elems<double>();
  for (int i = 0; i < plot.m_x.nelem(); ++i) {
    double z = 0;
    device.cvt_dat2nor(x[i], y[i], z);
    if (plot.m_zvalue_set) z = plot.m_zvalue;
    device.cvt_nor2dev(x[i], y[i], z);
  }
}

}  // namespace

void c_plot_data::plot() {
  if (!draw_frame()) return;
  use_data_pen();
  convert_data(*this);
  draw_points(*this, 0);
}

void c_plot_data::oplot() {
  use_matrix();
  use_thin_pen();
  use_data_pen();
  convert_data(*this);
  draw_points(*this, 0);
}

void c_plot_data::plots() {
  use_matrix();
  for (const c_device::e_axis axis : {c_device::AXIS_X, c_device::AXIS_Y, c_device::AXIS_Z}) load_axis(axis);
  use_thin_pen();
  use_data_pen();
  double *x = m_x.elems<double>(), *y = m_y.elems<double>(), *z = m_z.elems<double>();
  const int n = m_x.nelem();
  for (int i = m_continue; i < n; ++i) {
    if (m_coord == c_device::COORD_DATA) m_device->cvt_dat2dev(x[i], y[i], z[i]);
    if (m_coord == c_device::COORD_NORMAL) m_device->cvt_page2dev(x[i], y[i], z[i], m_t3d && m_device->m_in_view);
  }
  if (m_continue) x[0] = m_last[0], y[0] = m_last[1];
  m_last[0] = x[n - 1];
  m_last[1] = y[n - 1];
  draw_points(*this, m_continue);
}

}  // namespace tq
