// What the drawings of the plot engine share: pen, matrix and arrays.
#include "graphics/tq_plot.h"

#include <algorithm>

namespace tq {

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

void c_plot_data::use_data_pen() {
  m_device->set_line_style(m_linestyle);
  m_device->set_line_thick(m_thick);
}

void c_plot_data::release_data() {
  for (c_data* v : {&m_pixels, &m_x, &m_y, &m_z, &m_levels, &m_c_colors}) v->reset();
}

}  // namespace tq
