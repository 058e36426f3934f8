// The frame of a plot: its place on the page, its scalings, axes and titles.
#include <algorithm>
#include <cmath>

#include "graphics/tq_graphics.h"
#include "graphics/tq_plot.h"
#include "session/tq_session.h"

namespace tq {

double margin_character(const c_device& device, c_device::e_axis axis) {
  const bool is_x = axis == c_device::AXIS_X;
  return device.m_margin_part * *sysvar<int32_t>("D", is_x ? "X_CH_SIZE" : "Y_CH_SIZE") /
         (is_x ? device.m_x_size : device.m_y_size);
}

// The characters that margins are counted in, and the margins, all as parts of the surface.
struct s_margins {
  double char_width, char_height;
  double left, bottom, right, top;

  explicit s_margins(const c_plot_data& plot)
      : char_width(margin_character(*plot.m_device, c_device::AXIS_X)),
        char_height(margin_character(*plot.m_device, c_device::AXIS_Y)),
        left(char_width * plot.m_xmargin[0]),
        bottom(char_height * plot.m_ymargin[0]),
        right(char_width * plot.m_xmargin[1]),
        top(char_height * plot.m_ymargin[1]) {}

  // With the letters of the axes, up to half of the place. Axes that are seen from the side make room for themselves.
  void grow(const c_plot_data& plot) {
    if (plot.m_t.is_turned()) return;
    const auto scale = [&](c_device::e_axis axis, double& before, double& behind) {
      if (!plot.m_margins_grow[axis]) return;
      const double letters = plot.m_axis[axis == c_device::AXIS_X ? 1 : 0].m_charsize;
      const double factor = std::max(std::min(letters, 0.5 / (before + behind)), 1.);
      before *= factor;
      behind *= factor;
    };
    scale(c_device::AXIS_X, left, right);
    scale(c_device::AXIS_Y, bottom, top);
  }
};

static void take_place(const c_plot_data& plot, const s_margins& m) {
  c_device& device = *plot.m_device;
  const c_device::e_coord coord = plot.m_coord == c_device::COORD_DATA ? c_device::COORD_NORMAL : plot.m_coord;
  if (plot.m_position_given) {
    // The margins lie outside of the position.
    const double* p = plot.m_position;
    const double x = (p[2] - p[0]) / (1 - m.left - m.right), y = (p[3] - p[1]) / (1 - m.bottom - m.top);
    const double region[] = {p[0] - m.left * x, p[1] - m.bottom * y, p[2] + m.right * x, p[3] + m.top * y};
    device.set_region(coord, region);
  } else if (plot.m_region_given) {
    device.set_region(coord, plot.m_region);
  } else {
    device.set_multi(plot.m_multi);
    std::copy_n(plot.m_multi, 5, c_device::ms_last_multi);
  }
}

// Along one side of a plot: margins and texts shrink with its part of the surface, but texts only down to `least`,
// where one can just read them, and margins down to `room` of that, which is enough for them. Then the plot itself
// gives way with up to half of its place, or the texts lie around its position. Returns how much larger the texts are
// than they would be in the plot's normal coordinates.
static double keep_legible(s_page_part& part, double before, double behind, double least, double room,
                           bool is_position) {
  const double margins = before + behind;
  if (is_position || !(part.size > 0 && margins > 0 && margins < 1)) return std::max(1., least / std::abs(part.size));
  least = std::min(least, 0.5 * part.size / margins / room);
  if (const double kept = least * room; kept > part.size) {
    const double rest = (part.size - kept * margins) / (1 - margins);
    part.start += (kept - rest) * before;
    part.size = rest;
  }
  return std::max(1., least / part.size);
}

static void place_texts(c_device& device, const s_margins& m, bool is_position) {
  // Texts grow with the surface, margins don't. These are the sizes up to which they go together.
  const double across = std::min(1., 102 * m.char_width), up = std::min(1., 60 * m.char_height);
  s_region whole;
  auto& [across_part, up_part] = device.m_region_set ? device.m_region : whole;
  // How much larger than theirs the smallest letters are that one can read, by width and height of the surface. Pixels
  // spoil small ones: on a screen they are as large as in a single plot of the usual size. Beside a position they would
  // reach into the next plot.
  const double least = device.m_legible * (device.m_kind == c_device::file || is_position ? 1 : 1.27);
  const double least_width = least / (0.01255 * across * device.m_x_size);
  const double least_height = least / (0.015 * up * device.m_y_size);
  const double x_room = std::min(1., common_character[0] / m.char_width);
  const double y_room = std::min(1., common_character[1] / m.char_height);
  const double x = keep_legible(across_part, m.left, m.right, least_width, x_room, is_position);
  const double y = keep_legible(up_part, m.bottom, m.top, least_height, y_room, is_position);
  const double more_x = std::max(0., x * x_room - 1), more_y = std::max(0., y * y_room - 1);  // margins than there are
  device.m_texts = {across * x, up * y, -m.left * more_x, -m.bottom * more_y, 1 + m.right * more_x, 1 + m.top * more_y};
}

// Larger letters take wider margins. A plot that stands at its position has them outside, as far as the surface goes,
// and so it has marks that point outwards, and long names of the y axis, in letters up to the usual size: another plot
// may stand there.
static void make_room_for_letters(const c_plot_data& plot, s_margins& m) {
  const s_margins usual = m;
  m.grow(plot);
  if (!plot.m_position_given || plot.m_t.is_turned()) return;
  const auto& [across, up] = plot.m_device->m_region;
  const auto move_out = [](double& edge, double distance, const s_page_part& part) {
    if (part.size > 0) edge = std::min(edge, std::max(edge - distance, -part.start / part.size));
  };
  auto& texts = plot.m_device->m_texts;
  const c_plot_axis &x = plot.m_axis[c_device::AXIS_X], &y = plot.m_axis[c_device::AXIS_Y];
  const double gap = 0.02, title = y.m_title.empty() ? 0 : gap + y.title_reach();
  const double width = std::min(y.m_charsize, 1.) * 0.015 * y.label_width() / plot.m_device->normal_shape();
  const double names = c_plot_axis::outer_length(y.m_ticklen) + texts.y * (y.m_charsize * (gap + title) + width);
  move_out(texts.left, std::max(m.left - usual.left, names - (usual.left - texts.left)), across);
  const double marks = x.m_title.empty() ? 0 : c_plot_axis::outer_length(x.m_ticklen);  // else labels keep their size
  move_out(texts.bottom, std::max(m.bottom - usual.bottom, marks), up);
  if (!plot.m_title.empty() && up.size > 0)
    texts.top = std::max(texts.top, std::min(texts.top + m.top - usual.top, (1 - up.start) / up.size));
  m = usual;
}

// What the labels and the title of an axis take beside the window, in letters of size 1.
static double room_for_title(const c_plot_axis& axis) {
  const auto& texts = axis.m_device->m_texts;
  return axis.m_xyz == c_device::AXIS_X ? 0.061 : 0.07 * texts.x / texts.y + axis.title_reach();
}

// Beside a position near the edge of the surface there is less room: what stands beyond the edge would be cut off.
// Titles that would lose a third of their size give way, or nobody could read the labels beside them.
static void keep_texts_on_surface(c_plot_data& plot, const s_margins& m) {
  c_device& device = *plot.m_device;
  if (!device.m_region_set || !device.cuts_at_edge()) return;
  const auto limit = [&](double& end, double window, double edge, std::string* title, double least) {
    const double wanted = std::abs(window - end), part = (window - edge) / (window - end);
    if (!(part < 1)) return;
    end = edge;
    if (title && part < 0.7 && part * wanted < least && !plot.m_t.is_turned()) title->clear();
  };
  const auto& [across, up] = device.m_region;
  auto& texts = device.m_texts;
  const auto least = [&](const c_plot_axis& axis, double wanted) {  // behind marks that point outwards
    return c_plot_axis::outer_length(axis.m_ticklen) + 0.7 * wanted * texts.y;
  };
  c_plot_axis &x = plot.m_axis[c_device::AXIS_X], &y = plot.m_axis[c_device::AXIS_Y];
  if (across.size > 0) {
    limit(texts.left, m.left, -across.start / across.size, &y.m_title, least(y, y.m_charsize * room_for_title(y)));
    limit(texts.right, 1 - m.right, (1 - across.start) / across.size, nullptr, 0);
  }
  if (up.size > 0) {
    limit(texts.bottom, m.bottom, -up.start / up.size, &x.m_title, least(x, x.m_charsize * room_for_title(x)));
    limit(texts.top, 1 - m.top, (1 - up.start) / up.size, &plot.m_title, least(x, 0.04 * plot.m_charsize));
  }
}

// With a title, an axis has texts as large as wanted only as far as its margin has room for them. Seen from the side,
// axes stand apart from the margins, and their texts make room for themselves.
static void fit_texts(c_plot_data& plot, const s_margins& m) {
  const c_device& device = *plot.m_device;
  const double room[] = {0.98 * (m.bottom - device.m_texts.bottom), 0.98 * (m.left - device.m_texts.left)};
  for (c_plot_axis& axis : plot.m_axis) axis.m_charsize *= device.m_texts.y;
  for (int i = 0; i < 2; ++i) {
    c_plot_axis& axis = plot.m_axis[i];
    if (axis.m_title.empty() || plot.m_t.is_turned()) continue;
    const double most = (room[i] - c_plot_axis::outer_length(axis.m_ticklen)) / room_for_title(axis);
    const double least = 0.5 * std::min(axis.m_charsize, device.m_texts.y);  // half of the usual letters
    axis.m_charsize = std::clamp(most, least, axis.m_charsize);
    axis.place_title(room[i]);
  }
}

// The main title grows with CHARSIZE as far as its margin has room. Above a view it lies beside the margins.
static double title_height(const c_plot_data& plot) {
  const c_device& device = *plot.m_device;
  const double marks = c_plot_axis::outer_length(plot.m_axis[c_device::AXIS_X].m_ticklen);
  const double room = device.m_texts.top - marks - device.m_window[c_device::AXIS_Y][1];
  const double usual = 0.025 * device.m_texts.y, least = 0.7 * usual;
  if (plot.m_t.is_turned()) return plot.m_charsize * std::clamp(0.64 * room, least, usual);
  const double wanted = plot.m_charsize * usual;
  return std::clamp(0.64 * room, std::min(least, wanted), wanted);
}

void c_plot_data::begin_frame() {
  m_device->m_color = m_color;
  const bool is_paper = m_device->m_kind == c_device::file && !m_background;  // which stays white, see its erase()
  m_device->m_background = is_paper ? 0xffffff : m_background;
  if (m_erase) m_device->erase(m_background, c_device::ERASE_ALL);  // may be refused: then the last plot stays in force
  if (m_erase) m_view = {};
  s_margins m(*this);
  take_place(*this, m);
  use_matrix();
  m_device->m_has_view = m_device->m_in_view = !m_t.is_identity();
  m_device->m_is_put_back = false;
  if (m_erase_region) m_device->erase(m_background, c_device::ERASE_REGION);
  use_thin_pen();
  place_texts(*m_device, m, m_position_given);
  make_room_for_letters(*this, m);
  keep_texts_on_surface(*this, m);
  fit_texts(*this, m);

  const double ends[][2] = {{m.left, 1 - m.right}, {m.bottom, 1 - m.top}, {0, 1}};
  for (const c_device::e_axis axis : {c_device::AXIS_X, c_device::AXIS_Y, c_device::AXIS_Z}) {
    const c_plot_axis& a = m_axis[axis];
    m_device->set_axis(axis, a.m_log, a.m_min, a.m_max, ends[axis][0], ends[axis][1]);
    std::copy_n(ends[axis], 2, m_device->m_window[axis]);
    const int wanted = g_session->graphics->axis_type(axis);
    save_axis(axis);
    g_session->graphics->keep_type(axis, wanted);
    a.save_range(true);
  }
  m_title_height = title_height(*this);
}

void c_plot_data::draw_axis(c_device::e_axis axis) {
  c_plot_axis& a = m_axis[axis];
  if (a.m_style & c_plot_axis::hidden) return;
  const bool is_z = axis == c_device::AXIS_Z;
  const c_plot_axis& first = m_axis[axis == c_device::AXIS_X ? 1 : 0];  // the first of the two other axes
  const c_plot_axis& second = m_axis[is_z ? 1 : 2];
  const double ends[] = {first.m_min, first.m_max}, zn = is_z ? -1 : m_zvalue;
  const double beside = a.m_is_high[1] ? second.m_max : second.m_min;
  const double back = m_axis[0].m_is_high[0] ? m_axis[1].m_min : m_axis[1].m_max;  // of the wall behind a surface
  a.m_mark_len = a.mark_inwards();
  a.m_label_size = 0.015 * a.m_charsize;
  if (a.m_ticklen == 1) a.grid(ends[0], ends[1], is_z ? back : beside, zn);
  const double labels = a.draw(ends[a.m_is_high[0]], beside, zn);
  if (axis == c_device::AXIS_X) {  // whose first label may reach below those of the y axis
    c_plot_axis& y = m_axis[c_device::AXIS_Y];
    y.m_mark_len = y.mark_inwards();
    if (labels < m_device->m_window[axis][0] - y.label_gap())
      y.m_lowest = m_device->m_window[c_device::AXIS_Y][0] - a.label_gap() + 0.5 * a.m_label_size;
  }
  if (!a.has_opposite()) return;
  a.m_mark_len = -a.mark_inwards();
  a.m_label_size = 0;
  a.draw(ends[!a.m_is_high[0]], beside, zn);
}

// Other plots may stand above and below a position: there the title of a y axis is not longer than its plot.
double c_plot_data::longest_title(c_device::e_axis axis) const {
  const auto& [low, high] = m_device->m_window[axis];
  return axis == c_device::AXIS_Y && m_position_given ? high - low : INFINITY;
}

void c_plot_data::draw_title(c_device::e_axis axis) {
  const c_plot_axis& a = m_axis[axis];
  if (a.m_title.empty()) return;
  const int across = axis == c_device::AXIS_X ? 1 : 0;
  double edge = m_axis[across].m_min;  // of the window, along which the labels stand
  m_device->m_scale[across].cvt_dat2nor(edge);
  // Long ones shrink: up to the edges, and to the title of the plot.
  const auto& texts = m_device->m_texts;
  const double height = 0.02 * a.m_charsize, middle = axis == c_device::AXIS_X ? 0.53 : 0.52;
  const double before = middle - (axis == c_device::AXIS_X ? texts.left : texts.bottom);
  const double behind = (axis == c_device::AXIS_X ? texts.right : outer_end(c_device::AXIS_X)) - middle;
  const double width = std::min({a.m_charsize, 1.96 * std::min(before, behind), longest_title(axis)});
  if (axis == c_device::AXIS_X)
    m_device->draw_string(c_device::COORD_NORMAL, c_device::PLANE_XY, a.m_title, middle, edge - a.m_title_distance,
                          m_zvalue, width, height, 8, 0);
  else
    m_device->draw_string(c_device::COORD_NORMAL, c_device::PLANE_XY, a.m_title, edge - a.m_title_distance, middle,
                          m_zvalue, width, height, 2, 90);
}

void c_plot_data::draw_title() {
  if (m_title.empty()) return;
  const auto& texts = m_device->m_texts;
  const double height = m_title_height = title_height(*this);  // a view has made room
  m_device->m_t3d = 0;
  // Where accents on capitals would be cut off, the letters become smaller, on the same line, until all fit but for the
  // pen, or are as high with the accents as others are without.
  const s_page_part up = m_device->m_region_set ? m_device->m_region.up : s_page_part();
  const double line = texts.top - 1.1 * height, tall = 1 + c_device::text_rise(m_title);
  double letters = height;
  if (up.size > 0 && m_device->cuts_at_edge())
    letters = std::clamp(0.98 * ((1 - up.start) / up.size - line) / tall, height / tall, height);
  m_device->draw_string(c_device::COORD_NORMAL, c_device::PLANE_XY, m_title, 0.5, line + letters / 2, m_zvalue,
                        1.96 * std::min(0.5 - texts.left, texts.right - 0.5), letters, 5, 0);
  use_matrix();
}

bool c_plot_data::draw_frame() {
  begin_frame();
  if (m_t.is_turned()) {
    draw_axes_beside(2);
  } else {
    draw_axis(c_device::AXIS_X);
    draw_axis(c_device::AXIS_Y);
    draw_title(c_device::AXIS_X);
    draw_title(c_device::AXIS_Y);
  }
  draw_title();
  return !m_nodata;
}

}  // namespace tq
