// Texts of axes that are seen from the side. In the plane of the plot they would be too slanted to be read, so they
// face the reader, outside of what the axes enclose.
#include <algorithm>
#include <cmath>

#include "graphics/tq_plot.h"

namespace tq {

namespace {

struct s_vector {
  double x, y;
  s_vector operator-(s_vector b) const { return {x - b.x, y - b.y}; }
  // Of length 1, where it has any.
  s_vector unit() const {
    const double length = std::hypot(x, y);
    return length > 0 ? s_vector{x / length, y / length} : s_vector{0, 0};
  }
};

// The way off an axis: at a right angle to it, away from what the axes enclose, and a little back to the middle of the
// axis at its ends, where the labels of another one begin. All in heights of the surface.
struct s_way_off {
  s_vector at;   // the point of the axis, given in normal coordinates
  s_vector way;  // from it, of length 1
  bool is_steep;  // the axis goes up rather than across

  s_way_off(const c_plot_axis& axis, const double* point) {
    const c_device& device = *axis.m_device;
    const auto project = [&device](double x, double y, double z) {
      device.cvt_nor2rot(x, y, z);
      return s_vector{x * device.m_x_size / device.m_y_size, y};
    };
    double next[] = {point[0], point[1], point[2]};
    next[axis.m_xyz] += 0.01;
    at = project(point[0], point[1], point[2]);
    const s_vector on = (project(next[0], next[1], next[2]) - at).unit(), out = at - project(0.5, 0.5, 0.5);
    is_steep = std::abs(on.y) > 2 * std::abs(on.x);
    const double side = on.x * out.y - on.y * out.x < 0 ? -1 : 1;
    double low = axis.m_min, high = axis.m_max;
    device.m_scale[axis.m_xyz].cvt_dat2nor(low);
    device.m_scale[axis.m_xyz].cvt_dat2nor(high);
    const double back = 0.5 * ((low + high) - 2 * point[axis.m_xyz]) / (high - low);
    way = s_vector{back * on.x - side * on.y, back * on.y + side * on.x}.unit();
    if (!way.x && !way.y) way.y = -1;  // the axis points at the reader
  }
  double extent(double width, double height) const { return std::abs(way.x) * width + std::abs(way.y) * height; }
};

double part_of_surface(const c_device& device) { return device.m_region_set ? std::abs(device.m_region[2]) : 1; }

}  // namespace

c_plot_axis::s_text_beside c_plot_axis::text_beside(const std::string& text, const double* point, double height,
                                                    double gap, double angle) const {
  const double part = part_of_surface(*m_device);
  const s_way_off off(*this, point);
  s_text_beside t{text, angle, part * height, 0, 0, part * height * c_device::text_width(text), part * height};
  if (angle) std::swap(t.width, t.tall);
  const double way = part * gap + off.extent(t.width, t.tall) / 2;
  t.x = off.at.x + way * off.way.x;
  t.y = off.at.y + way * off.way.y;
  return t;
}

void c_plot_axis::draw_beside(const s_text_beside& t) const {
  const double shape = double(m_device->m_x_size) / m_device->m_y_size;
  const auto keep_inside = [](double middle, double size, double end) {
    return std::max(std::min(middle, end - size / 2), size / 2);
  };
  const double x = keep_inside(t.x, t.width, shape), y = keep_inside(t.y, t.tall, 1);
  m_device->draw_string(c_device::COORD_NORMAL_FLAT, c_device::PLANE_XY, t.text, x / shape, y, 0, 0, t.height, 5,
                        t.angle);
}

c_plot_axis::s_text_beside c_plot_axis::title_beside(const double* point) const {
  const s_way_off off(*this, point);
  const double height = 0.02 * m_charsize, label_height = 0.015 * m_charsize;
  double room = 0;  // that the labels take
  if (!(m_style & hidden))
    for (const std::string& text : labels())
      room = std::max(room, off.extent(c_device::text_width(text) * label_height, label_height));
  const double gap = (m_title.empty() ? 1 : 3) * label_gap();
  return text_beside(m_title, point, height, gap + room, off.is_steep ? 90 : 0);
}

}  // namespace tq
