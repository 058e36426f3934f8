// Polygons, texts and images of the plot engine: POLYFILL, XYOUTS and TV.
#include "graphics/tq_plot.h"

namespace tq {

// Corners that a logarithmic axis can't show lie at its lower end: without them, areas would have another shape.
static void place_low_corners(const c_device& device, c_device::e_axis axis, int n, double* values) {
  if (!device.m_scale[axis].m_log) return;
  const double lowest = device.lowest_value(axis);
  for (int i = 0; i < n; ++i)
    if (values[i] <= 0) values[i] = lowest;
}

void c_plot_data::polyfill() {
  use_matrix();
  load_axes();
  use_thin_pen();
  use_data_pen();
  m_device->set_color(m_color, m_color);
  double *x = m_x.elems<double>(), *y = m_y.elems<double>(), *z = m_z.elems<double>();
  const int n = m_x.nelem();
  if (m_coord == c_device::COORD_DATA) {
    place_low_corners(*m_device, c_device::AXIS_X, n, x);
    place_low_corners(*m_device, c_device::AXIS_Y, n, y);
  }
  for (int i = 0; i < n; ++i) {
    if (m_coord == c_device::COORD_DATA) m_device->cvt_dat2dev(x[i], y[i], z[i]);
    if (m_coord == c_device::COORD_NORMAL) m_device->cvt_page2dev(x[i], y[i], z[i], m_t3d && m_device->m_in_view);
  }
  m_device->polyfill_dev(n, x, y);
}

// Normal coordinates are those of the whole surface, whatever the last plot's place on it.
void c_plot_data::xyouts() {
  use_matrix();
  load_axes();
  use_thin_pen();
  use_data_pen();
  double x = m_pos[0], y = m_pos[1], z = 0;
  c_device::e_coord coord = m_coord;
  if (m_coord == c_device::COORD_DATA) {
    m_device->cvt_dat2nor(x, y, z);
    coord = c_device::COORD_NORMAL;
  } else if (m_coord == c_device::COORD_NORMAL) {
    coord = c_device::COORD_NORMAL_FLAT;
  }
  double height = 1 / 80., part = 1;
  const double legible = m_device->m_legible / m_device->m_y_size;
  if (coord == c_device::COORD_NORMAL && m_device->m_region_set) {
    // It shrinks with its plot's part of the surface, as long as one can read it.
    part = std::abs(m_device->m_region.up.size);
    height = std::max(height, std::min(height, legible) / part);
  }
  // In a small window, only who asks for smaller letters gets those that one can't read.
  height = std::max(m_charsize * height, std::min(m_charsize, 1.) * (legible / part));
  const int left = 1, centre = 2, right = 3;
  const int alignment = m_alignment > 0.666 ? right : m_alignment > 0.333 ? centre : left;
  m_width = m_device->draw_string(coord, c_device::PLANE_XY, m_text, x, y, z, 0, height, alignment, m_orientation);
  if (coord == c_device::COORD_NORMAL && m_device->m_region_set) m_width *= std::abs(m_device->m_region.across.size);
}

void c_plot_data::tv() {
  use_matrix();
  m_device->m_color = m_color;
  m_device->set_color(m_color, -1);
  m_device->put_image(m_image);
}

}  // namespace tq
