// Axes that are seen from the side. In the plane of the plot their texts would be too slanted to be read, so they face
// the reader, outside of what the axes enclose.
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
  s_vector normal;  // away from the axis at a right angle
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
    normal = s_vector{-side * on.y, side * on.x};
    const double back = 0.5 * ((low + high) - 2 * point[axis.m_xyz]) / (high - low);
    way = s_vector{back * on.x - side * on.y, back * on.y + side * on.x}.unit();
    if (!way.x && !way.y) way.y = -1;  // the axis points at the reader
  }
  double extent(double width, double height) const { return std::abs(way.x) * width + std::abs(way.y) * height; }
};

double part_of_surface(const c_device& device) { return device.m_region_set ? std::abs(device.m_region.up.size) : 1; }

}  // namespace

c_plot_axis::s_text_beside c_plot_axis::text_beside(const std::string& text, const double* point, double height,
                                                    double gap, double angle) const {
  const double part = part_of_surface(*m_device);
  const s_way_off off(*this, point);
  s_text_beside t{text,          angle,    part * height, 0, 0, part * height * c_device::text_width(text),
                  part * height, off.at.x, off.at.y};
  if (angle) std::swap(t.width, t.tall);
  const double way = part * gap + off.extent(t.width, t.tall) / 2;
  t.x = off.at.x + way * off.way.x;
  t.y = off.at.y + way * off.way.y;
  // Back to the middle, the corner of a wide text can come upon the axis.
  const s_vector n = off.normal, from = s_vector{t.x, t.y} - off.at;
  const double clear = n.x * from.x + n.y * from.y - (std::abs(n.x) * t.width + std::abs(n.y) * t.tall) / 2;
  if (clear < 0 && std::abs(n.x) > 0.2) t.x += (0.3 * t.height - clear) / n.x;
  return t;
}

// On the surface, and on a page in the plot's own place, if the axis doesn't leave it: the next plot erases what lies
// beside it.
void c_plot_axis::keep_on_page(s_text_beside& t) const {
  const double shape = double(m_device->m_x_size) / m_device->m_y_size;
  const auto& texts = m_device->m_texts;
  const auto& [across, up] = m_device->m_region;
  const auto edge = [](const s_page_part& p, double end) { return std::clamp(p.start + p.size * end, 0., 1.); };
  s_box place{0, 0, shape, 1};
  if (m_is_on_page && m_device->m_region_set) {
    const s_box own{shape * edge(across, texts.left), edge(up, texts.bottom), shape * edge(across, texts.right),
                    edge(up, texts.top)};
    if (own.holds(t.axis_x, t.axis_y)) place = own;
  }
  const auto keep_inside = [](double middle, double half, double first, double last) {
    return std::max(std::min(middle, last - half), first + half);
  };
  t.x = keep_inside(t.x, t.half_width(), place.x0, place.x1);
  t.y = keep_inside(t.y, t.half_tall(), place.y0, place.y1);
}

void c_plot_axis::draw_beside(s_text_beside t) const {
  keep_on_page(t);
  const double shape = double(m_device->m_x_size) / m_device->m_y_size;
  m_device->draw_string(c_device::COORD_NORMAL_FLAT, c_device::PLANE_XY, t.text, t.x / shape, t.y, 0, 0, t.height, 5,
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

namespace {

// The axes x and y go along the two lower edges of the ground, as it is seen, and z stands at their left end: so no
// text lies on the surface. Where there is a choice, the nearer edge is taken, and then the low ends of the other axes.
void place_axes(c_plot_data& p) {
  struct s_corner {
    double x, height;  // as it is seen
  };
  const auto corner = [&](bool x_is_high, bool y_is_high) {
    const c_plot_axis &ax = p.m_axis[0], &ay = p.m_axis[1];
    double x = x_is_high ? ax.m_max : ax.m_min, y = y_is_high ? ay.m_max : ay.m_min, z = p.m_axis[2].m_min;
    p.m_device->cvt_dat2rot(x, y, z);
    return s_corner{x, y - 1e-6 * z};
  };
  constexpr double slack = 1e-9;
  bool x_is_high = false, y_is_high = false;
  for (const auto& [x, y] : {std::pair(true, false), {false, true}, {true, true}})
    if (corner(x, y).height < corner(x_is_high, y_is_high).height - slack) x_is_high = x, y_is_high = y;
  p.m_axis[c_device::AXIS_X].m_is_high[0] = y_is_high;
  p.m_axis[c_device::AXIS_Y].m_is_high[0] = x_is_high;
  const bool is_across = corner(!x_is_high, y_is_high).x < corner(x_is_high, !y_is_high).x - slack;
  bool* const z_is_high = p.m_axis[c_device::AXIS_Z].m_is_high;
  z_is_high[0] = is_across != x_is_high;
  z_is_high[1] = is_across == y_is_high;
}

// The titles of the axes stand at their middles.
template <class F>
void for_titles(c_plot_data& p, int n_axes, F&& use) {
  double low[3], high[3];
  for (int i = 0; i < 3; ++i) low[i] = p.m_axis[i].m_min, high[i] = p.m_axis[i].m_max;
  p.m_device->cvt_dat2nor(low[0], low[1], low[2]);
  p.m_device->cvt_dat2nor(high[0], high[1], high[2]);
  low[2] = p.m_zvalue;
  for (int i = 0; i < n_axes; ++i) {
    const bool* is_high = p.m_axis[i].m_is_high;
    double from[3], to[3], point[3];
    for (int k = 0; k < 3; ++k) {
      const bool stands_high = k != i && is_high[k - (k > i)];
      from[k] = stands_high ? high[k] : low[k];
      to[k] = k == i ? high[k] : from[k];
      point[k] = (from[k] + to[k]) / 2;
    }
    if (p.m_axis[i].points_at_reader(from, to)) continue;
    use(p.m_axis[i], p.m_axis[i].title_beside(point));
  }
}

// The plot takes another place on the surface, its texts stay within theirs.
void move_to(c_plot_data& p, const s_region& place) {
  c_device& device = *p.m_device;
  auto& texts = device.m_texts;
  if (place == device.m_region) return;
  const auto keep = [](const s_page_part& from, const s_page_part& to, double& low_end, double& high_end) {
    for (double* end : {&low_end, &high_end}) *end = (from.start + from.size * *end - to.start) / to.size;
  };
  keep(device.m_region.across, place.across, texts.left, texts.right);
  keep(device.m_region.up, place.up, texts.bottom, texts.top);
  device.m_region = place;
  device.m_region_set = 1;
  for (const c_device::e_axis axis : {c_device::AXIS_X, c_device::AXIS_Y}) p.save_axis(axis);
}

// Where titles would leave the plot's place on the surface, the whole plot shrinks.
void make_room(c_plot_data& p) {
  const c_device& device = *p.m_device;
  const auto& texts = device.m_texts;
  s_region place = device.m_region;
  const double shape = double(device.m_x_size) / device.m_y_size;
  const auto fit = [](s_page_part& part, double low_end, double high_end, double low, double high) {
    auto& [size, start] = part;
    const double first = start + size * low_end, last = start + size * high_end, most = 0.2 * (last - first);
    const double before = std::clamp(first - low, 0., most), behind = std::clamp(high - last, 0., most);
    const double scale = (last - first - before - behind) / (last - first);
    if (!(scale < 1)) return;
    start = first + before + (start - first) * scale;
    size *= scale;
  };
  double left = INFINITY, right = -INFINITY, bottom = INFINITY, top = -INFINITY;
  for_titles(p, 3, [&](const c_plot_axis&, const c_plot_axis::s_text_beside& t) {
    left = std::min(left, (t.x - t.half_width()) / shape), right = std::max(right, (t.x + t.half_width()) / shape);
    bottom = std::min(bottom, t.y - t.half_tall()), top = std::max(top, t.y + t.half_tall());
  });
  if (!p.m_title.empty() && p.m_charsize > 1)
    top = std::max(top, place.up.start + place.up.size * (texts.top + 1.2 * p.m_title_height * (1 - 1 / p.m_charsize)));
  fit(place.across, texts.left, texts.right, left, right);
  fit(place.up, texts.bottom, texts.top, bottom, top);
  move_to(p, place);
}

// What is drawn into a view lies where that does, whatever texts either of them has.
void find_place(c_plot_data& p) {
  c_device& device = *p.m_device;
  if (!device.m_region_set) device.m_region = {};
  c_plot_data::s_view view;
  std::copy_n(p.m_t.m_matrix, 16, view.matrix);
  view.place = device.m_region;
  const bool is_same = std::equal(view.matrix, view.matrix + 16, p.m_view.matrix) && view.place == p.m_view.place;
  if (is_same && !p.m_erase && !p.m_erase_region) return move_to(p, p.m_view.fitted);
  if (!p.m_t3d && !p.m_save) make_room(p);  // else other plots are to lie in the same place
  view.fitted = device.m_region;
  p.m_view = view;
}

}  // namespace

void c_plot_data::draw_axes_beside(int n_axes) {
  place_axes(*this);
  for (c_plot_axis& axis : m_axis) {
    axis.m_mark_len = axis.has_opposite() ? -axis.mark_inwards() : axis.mark_inwards();
    axis.m_is_on_page = !m_position_given && !m_region_given;
  }
  find_place(*this);
  m_labels.clear();
  for (int i = 0; i < n_axes; ++i) {
    m_axis[i].m_is_aslant = true;
    m_axis[i].m_labels = &m_labels;
    m_axis[i].m_n_others = m_labels.size();
    draw_axis(c_device::e_axis(i));
  }
  for_titles(*this, n_axes, [](const c_plot_axis& axis, const auto& title) { axis.draw_beside(title); });
}

}  // namespace tq
