// The frame of a plot: its place on the page, its scalings, axes and titles.
#include <algorithm>
#include <cmath>

#include "graphics/tq_graphics.h"
#include "graphics/tq_plot.h"
#include "session/tq_system.h"

namespace tq {

// Finds the place in normal coordinates and returns the window within it: left, right, bottom and top.
static void place(const c_plot_data& plot, double (&window)[4]) {
  c_device& device = *plot.m_device;
  const double width = device.m_x_size, height = device.m_y_size;
  const double char_width = device.m_margin_part * *sysvar<int32_t>("D", "X_CH_SIZE");
  const double char_height = device.m_margin_part * *sysvar<int32_t>("D", "Y_CH_SIZE");
  // Texts grow with the surface, margins don't. These are the sizes up to which they go together.
  device.m_fit_x = std::min(1., 102 * char_width / width);
  device.m_fit_y = std::min(1., 60 * char_height / height);
  const double left = char_width * plot.m_xmargin[0], right = char_width * plot.m_xmargin[1];
  const double bottom = char_height * plot.m_ymargin[0], top = char_height * plot.m_ymargin[1];
  const c_device::e_coord coord = plot.m_coord == c_device::COORD_DATA ? c_device::COORD_NORMAL : plot.m_coord;
  if (plot.m_position_given) {
    // The margins lie outside of the position.
    const double* p = plot.m_position;
    const double x = (p[2] - p[0]) / (width - left - right), y = (p[3] - p[1]) / (height - bottom - top);
    const double region[] = {p[0] - left * x, p[1] - bottom * y, p[2] + right * x, p[3] + top * y};
    device.set_region(coord, region);
  } else if (plot.m_region_given) {
    device.set_region(coord, plot.m_region);
  } else {
    device.set_multi(plot.m_multi);
    std::copy_n(plot.m_multi, 5, c_device::ms_last_multi);
  }
  window[0] = left / width;
  window[1] = 1 - right / width;
  window[2] = bottom / height;
  window[3] = 1 - top / height;
}

void c_plot_data::begin_frame() {
  m_device->m_color = m_color;
  m_device->m_background = m_background;
  double window[4];
  place(*this, window);
  for (c_plot_axis& axis : m_axis) axis.m_charsize *= m_device->m_fit_y;
  use_matrix();
  if (m_erase) m_device->erase(m_background, c_device::ERASE_ALL);
  if (m_erase_region) m_device->erase(m_background, c_device::ERASE_REGION);
  use_thin_pen();

  const double ends[][2] = {{window[0], window[1]}, {window[2], window[3]}, {0, 1}};
  for (const c_device::e_axis axis : {c_device::AXIS_X, c_device::AXIS_Y, c_device::AXIS_Z}) {
    const c_plot_axis& a = m_axis[axis];
    m_device->set_axis(axis, a.m_log, a.m_min, a.m_max, ends[axis][0], ends[axis][1]);
    g_session->graphics->keep_type(axis, a.m_log);
    save_axis(axis, ends[axis][0], ends[axis][1]);
  }
}

double c_plot_data::text_height(double share, double room) const {
  const double part = m_device->m_region_set ? std::abs(m_device->m_region[2]) : 1;  // of the surface's height
  const double on_page = share / part, legible = m_device->m_legible / (m_device->m_y_size * part);
  return std::max(share, std::min({on_page, legible, room}));
}

// Titles and labels share the margin.
double c_plot_data::label_height(const c_plot_axis& a) const {
  return text_height(0.015 * a.m_charsize, 0.024 * a.m_charsize);
}

void c_plot_data::draw_axis(c_device::e_axis axis) {
  c_plot_axis& a = m_axis[axis];
  if (a.m_style & c_plot_axis::hidden) return;
  const bool is_z = axis == c_device::AXIS_Z;
  const c_plot_axis& first = m_axis[axis == c_device::AXIS_X ? 1 : 0];  // the first of the two other axes
  const double second = is_z ? m_axis[1].m_max : m_axis[2].m_min, zn = is_z ? -1 : m_zvalue;
  a.m_mark_len = a.m_ticklen;
  a.m_label_size = label_height(a);
  if (a.m_ticklen == 1) a.grid(first.m_min, first.m_max, second, zn);
  a.draw(first.m_min, second, zn);
  if (is_z || a.m_style & c_plot_axis::no_box) return;
  a.m_mark_len = -a.m_ticklen;
  a.m_label_size = 0;
  a.draw(first.m_max, second, zn);
}

void c_plot_data::draw_title(c_device::e_axis axis) {
  const c_plot_axis& a = m_axis[axis];
  if (a.m_title.empty()) return;
  const int across = axis == c_device::AXIS_X ? 1 : 0;
  double edge = m_axis[across].m_min;  // of the window, along which the labels stand
  m_device->m_scale[across].cvt_dat2nor(edge);
  const double height = text_height(0.02 * a.m_charsize, 0.026 * a.m_charsize);
  if (axis == c_device::AXIS_X) {
    const double below = std::max(0.035 * a.m_charsize, 0.016 * a.m_charsize + label_height(a));
    m_device->draw_string(c_device::COORD_NORMAL, c_device::PLANE_XY, a.m_title, 0.53, edge - below, m_zvalue,
                          a.m_charsize, height, 8, 0);
  } else {
    m_device->draw_string(c_device::COORD_NORMAL, c_device::PLANE_XY, a.m_title, edge - a.title_distance(), 0.52,
                          m_zvalue, a.m_charsize, height, 2, 90);
  }
}

void c_plot_data::draw_title() {
  if (m_title.empty()) return;
  const double fit = m_device->m_fit_y;
  m_device->m_t3d = 0;
  m_device->draw_string(c_device::COORD_NORMAL, c_device::PLANE_XY, m_title, 0.5, 1 - 0.015 * fit, m_zvalue, 1,
                        text_height(0.025 * fit, 0.03 * fit), 5, 0);
  use_matrix();
}

bool c_plot_data::draw_frame() {
  begin_frame();
  draw_axis(c_device::AXIS_X);
  draw_axis(c_device::AXIS_Y);
  draw_title(c_device::AXIS_X);
  draw_title(c_device::AXIS_Y);
  draw_title();
  return !m_nodata;
}

}  // namespace tq
