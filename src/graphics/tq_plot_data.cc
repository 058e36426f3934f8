// What the drawings of the plot engine share: pen, matrix and arrays.
#include "graphics/tq_plot.h"

#include <algorithm>

namespace tq {

// Switches the device to this plot's own matrix. The main title is drawn with m_t3d at 0, so
// draw_title() calls this again afterwards.
void c_plot_data::use_matrix() {
  m_device->m_t3d = 1;
  std::copy_n(m_t.m_matrix, 16, m_device->m_t);
}

void c_plot_data::use_thin_pen() {
  m_device->m_color = m_color;
  m_device->set_color(m_color, -1);
  m_device->set_line_style(0);
  m_device->set_line_thick(0);
}

// Leaves the colour alone: use_thin_pen() comes first and sets it, and frames are drawn between
// the two.
void c_plot_data::use_data_pen() {
  m_device->set_line_style(m_linestyle);
  m_device->set_line_thick(m_thick);
}

c_plot_window::c_plot_window(double x0, double y0, double x1, double y1) {
  const auto [left, right] = std::minmax(x0, x1);
  const auto [bottom, top] = std::minmax(y0, y1);
  // The largest number below the next whole one, so that the last pixel counts in full: 7.3 gives
  // just under 8.
  const auto end_of = [](double v) { return std::nextafter(std::floor(v) + 1, v); };
  m_pixels = {std::floor(left), std::floor(bottom), end_of(right), end_of(top)};
  m_reach = {left - 0.5, bottom - 0.5, right + 0.5, top + 0.5};
}

void c_plot_window::line(c_device& device, double x0, double y0, double x1, double y1) const {
  if (!clip_line(m_reach, x0, y0, x1, y1)) return;
  // What lies up to half a unit outside moves onto the edge pixel: with left at 2.2, 1.8 becomes
  // 2.
  for (double* x : {&x0, &x1}) *x = std::max(m_pixels.x0, std::min(m_pixels.x1, *x));
  for (double* y : {&y0, &y1}) *y = std::max(m_pixels.y0, std::min(m_pixels.y1, *y));
  device.line_dev(x0, y0, x1, y1);
}

c_plot_window c_plot_data::window() const {
  if (m_noclip || m_t.is_turned()) return {};
  const auto& [x, y, z] = m_device->m_window;
  // Two opposite corners, in either order, as the constructor sorts them.
  double x0 = x[0], y0 = y[0], z0 = m_zvalue, x1 = x[1], y1 = y[1], z1 = m_zvalue;
  m_device->cvt_nor2dev(x0, y0, z0);
  m_device->cvt_nor2dev(x1, y1, z1);
  return {x0, y0, x1, y1};
}

void c_plot_data::release_data() {
  for (c_data* v : {&m_pixels, &m_x, &m_y, &m_z, &m_levels, &m_c_colors}) v->reset();
}

}  // namespace tq
