// The device Z: draws into an image in memory, which TVRD reads back. Lines are solid and one pixel wide.
#include <algorithm>
#include <cmath>
#include "graphics/tq_clip.h"
#include "graphics/tq_device.h"
#include "graphics/tq_polygon.h"
#include "machine/tq_builtin.h"

namespace tq {

namespace {

// The way of a line across the pixels, with one step for each along its longer side. Across it a step goes to the
// nearest pixel, and from half-way to the one behind. Any part of a long line can be had without walking to it.
struct s_way {
  int64_t length, rise;  // along the longer side and across it, 0 to 2^30

  int64_t across(int64_t step) const { return length ? (2 * step * rise + length - 1) / (2 * length) : 0; }
  // The first and the last step whose pixel lies at least, or at most, so far across.
  int64_t first(int64_t distance) const {
    if (distance <= 0) return 0;
    return rise ? (2 * distance - 1) * length / (2 * rise) + 1 : length + 1;
  }
  int64_t last(int64_t distance) const {
    if (distance < 0) return -1;
    return rise ? std::min(length, (2 * distance + 1) * length / (2 * rise)) : length;
  }
};

struct s_pixel { int32_t x, y; };

// A line between two pixels that may lie far outside of the image.
struct s_pixel_line {
  s_pixel from;
  int32_t x_step, y_step;  // 1 or -1
  bool is_flat;            // the longer side is that of x
  s_way way;

  s_pixel_line(s_pixel a, s_pixel b) : from(a), x_step(b.x > a.x ? 1 : -1), y_step(b.y > a.y ? 1 : -1) {
    const int64_t dx = std::abs(b.x - a.x), dy = std::abs(b.y - a.y);
    is_flat = dy <= dx;
    way = is_flat ? s_way{dx, dy} : s_way{dy, dx};
  }

  // Widens the range of columns by those of the line on a row.
  void add_columns(int32_t row, int64_t& first, int64_t& last) const {
    const int64_t up = int64_t(row - from.y) * y_step;
    if (up < 0 || up > (is_flat ? way.rise : way.length)) return;
    const int64_t a = from.x + x_step * (is_flat ? way.first(up) : way.across(up));
    const int64_t b = is_flat ? from.x + x_step * way.last(up) : a;
    first = std::min({first, a, b});
    last = std::max({last, a, b});
  }
};

// How far from `start`, in the direction of `step`, the places 0 to size - 1 begin and end.
struct s_reach {
  int64_t first, last;
  s_reach(int32_t start, int32_t step, int32_t size)
      : first(step > 0 ? -int64_t(start) : start - int64_t(size) + 1),
        last(step > 0 ? size - 1 - int64_t(start) : start) {}
};

// Far beyond any image, but so near that products of two distances are numbers.
constexpr s_box reach = {-(1 << 29), -(1 << 29), 1 << 29, 1 << 29};

}  // namespace

class c_device_z final : public c_device {
public:
  c_device_z() : c_device("Z", memory) {}

  void init() override;
  std::string help() override;
  void set_defaults() override;
  void param(e_key key, c_data* value) override;
  void erase(int color, e_erase mode) override;
  void line_dev(double x0, double y0, double x1, double y1) override;
  void fill_dev(const double* x, const double* y) override;
  void polyfill_dev(int n, const double* x, const double* y) override;
  void put_image(const s_image& image) override;
  void get_image(int x, int y, int nx, int ny, int true_color, int channel, uint8_t* out) override;
  void set_color(int line_color, int fill_color) override;
  void set_line_style(int style) override;
  void set_line_thick(double thick) override;

private:
  s_rgb* row(int y) { return m_raster.data() + int64_t(y) * m_x_size; }
  void set_resolution(c_data* value);
  void draw_line(s_pixel a, s_pixel b);
  void fill_row(int y, int64_t first, int64_t last);

  std::vector<s_rgb> m_raster;  // row by row from the bottom; empty until something is drawn
  s_rgb m_line_rgb{255, 255, 255}, m_fill_rgb{};
};
static const c_device_of<c_device_z> known("Z");

void c_device_z::init() {
  if (m_raster.empty()) m_raster.assign(int64_t(m_x_size) * m_y_size, s_rgb{});
}

std::string c_device_z::help() {
  return "Current graphics device: Z\nResolution (X,Y): " + std::to_string(m_x_size) + "x" + std::to_string(m_y_size) +
         " pixels\nZ buffering: off (not implemented yet)\n";
}

void c_device_z::set_defaults() {
  m_raster = {};
  c_device::set_defaults({});
}

void c_device_z::param(e_key key, c_data* value) {
  if (key == device_key::decomposed) m_decomposed = value->key_set();
  else if (key == device_key::set_resolution) set_resolution(value);
  else if (key == device_key::z_buffering) {
    value->check_scalar(s_arg::key_pos(key));
    value->check_num(s_arg::key_pos(key));
    if (!value->is_zero()) throw c_error(err_not_implemented, "z-buffering");
    m_raster = {};
  } else c_device::param(key, value);
}

void c_device_z::set_resolution(c_data* value) {
  value->check_size(2, s_arg::key_pos(device_key::set_resolution));
  int32_t size[2];
  c_data::cvt(2, value->type, 0, value->data(), c_data::LONG, 0, size);
  if (size[0] < 1 || size[1] < 1) throw c_error(err_range, s_arg::key_pos(device_key::set_resolution));
  if (3 * int64_t(size[0]) * size[1] > INT32_MAX) throw c_error(err_too_many_elements);  // for the array of TVRD
  set_size(size[0], size[1]);
  m_raster = {};
}

void c_device_z::set_color(int line_color, int fill_color) {
  if (line_color >= 0) m_line_rgb = rgb(line_color);
  if (fill_color >= 0) m_fill_rgb = rgb(fill_color);
}

void c_device_z::set_line_style(int style) {
  if (style != 0) throw c_error(err_not_implemented, "Z device line style");
  m_line_style = style;
}

void c_device_z::set_line_thick(double thick) {
  if (!(thick > -1.001 && thick < 1.999)) throw c_error(err_not_implemented, "Z device line thickness");
  m_line_thick = thick;
}

// ---- lines ----

void c_device_z::draw_line(s_pixel a, s_pixel b) {
  const s_pixel_line line(a, b);
  const s_way& way = line.way;
  const s_reach x(a.x, line.x_step, m_x_size), y(a.y, line.y_step, m_y_size);
  const s_reach &along = line.is_flat ? x : y, &across = line.is_flat ? y : x;
  int64_t step = 0, last = way.length;
  if (along.first > 0 || along.last < last || across.first > 0 || across.last < way.rise) {
    step = std::max(along.first, way.first(across.first));
    last = std::min(along.last, way.last(across.last));
    if (step < 0) step = 0;
    if (step > last) return;
  }
  const int64_t done = way.across(step);
  int64_t error = step * way.rise - done * way.length;
  const int64_t x_move = line.x_step, y_move = int64_t(line.y_step) * m_x_size;
  const int64_t move = line.is_flat ? x_move : y_move, move_across = line.is_flat ? y_move : x_move;
  s_rgb* pixel = m_raster.data() + a.x + int64_t(a.y) * m_x_size + step * move + done * move_across;
  for (*pixel = m_line_rgb; step < last; ++step, *pixel = m_line_rgb) {
    pixel += move;
    error += way.rise;
    if (2 * error > way.length) {
      pixel += move_across;
      error -= way.length;
    }
  }
}

void c_device_z::line_dev(double x0, double y0, double x1, double y1) {
  if (!clip_line(reach, x0, y0, x1, y1)) return;
  draw_line({int32_t(x0), int32_t(y0)}, {int32_t(x1), int32_t(y1)});
}

// ---- areas ----

void c_device_z::fill_row(int y, int64_t first, int64_t last) {
  first = std::max<int64_t>(first, 0);
  last = std::min<int64_t>(last, m_x_size - 1);
  if (first <= last) std::fill_n(row(y) + first, last - first + 1, m_fill_rgb);
}

// On each row from the leftmost to the rightmost pixel of the sides, without these.
void c_device_z::fill_dev(const double* x, const double* y) {
  const std::vector<s_point> corners = clip_polygon(reach, 4, x, y);
  if (corners.empty()) return;
  std::vector<s_pixel_line> sides;
  int32_t bottom = m_y_size, top = -1;
  s_pixel last{int32_t(corners.back().x), int32_t(corners.back().y)};
  for (const s_point& p : corners) {
    const s_pixel next{int32_t(p.x), int32_t(p.y)};
    sides.emplace_back(last, next);
    last = next;
    bottom = std::min(bottom, next.y);
    top = std::max(top, next.y);
  }
  for (int32_t row = std::max(bottom, 0); row <= std::min(top, m_y_size - 1); ++row) {
    int64_t left = INT32_MAX, right = INT32_MIN;
    for (const s_pixel_line& side : sides) side.add_columns(row, left, right);
    fill_row(row, left + 1, right - 1);
  }
}

void c_device_z::polyfill_dev(int n, const double* x, const double* y) {
  std::vector<int32_t> columns(n), rows(n);
  for (int i = 0; i < n; ++i) {
    if (!(x[i] > -1 && x[i] < m_x_size && y[i] > -1 && y[i] < m_y_size))
      throw c_error(err_range, "polygon beyond the surface");
    columns[i] = int32_t(x[i]);
    rows[i] = int32_t(y[i]);
  }
  fill_polygon(n, columns.data(), rows.data(), [&](int32_t row, int32_t first, int32_t last) {
    fill_row(row, first, last);
  });
  for (int i = 0, last = n - 1; i < n; last = i++) draw_line({columns[last], rows[last]}, {columns[i], rows[i]});
}

void c_device_z::erase(int color, e_erase mode) {
  // The place of a border among so many pixels; beyond them -1 or their number.
  const auto place = [](double share, int size) {
    const double v = share * size;
    return v > -1 ? int32_t(std::min(v, double(size))) : -1;
  };
  set_color(-1, color);
  if (mode == ERASE_ALL) {
    std::fill(m_raster.begin(), m_raster.end(), m_fill_rgb);
  } else if (m_region_set) {
    const auto& [across, up] = m_region;
    const int32_t top = std::min(place(up.end(), m_y_size), m_y_size - 1);
    for (int32_t y = std::max(place(up.start, m_y_size), 0); y <= top; ++y)
      fill_row(y, place(across.start, m_x_size), place(across.end(), m_x_size));
  }
  set_color(-1, m_color);
}

// ---- images ----

void c_device_z::put_image(const s_image& image) {
  s_image shown = image;  // pixel by pixel, whatever the size that was asked for
  shown.xsize = image.nx;
  shown.ysize = image.ny;
  const s_visible v = calc_pos(shown);
  if (v.sw < 1) return;
  std::vector<s_rgb> pixels(v.sw);
  for (int i = 0; i < v.sh; ++i) {
    const int from = v.sy + i;
    image_row(shown, image.order ? image.ny - 1 - from : from, v.sx, v.sw, &pixels[0].red);
    s_rgb* to = row(v.y + i) + v.x;
    for (const s_rgb& p : pixels) {
      if (image.channel == 0 || image.channel == 1) to->red = p.red;
      if (image.channel == 0 || image.channel == 2) to->green = p.green;
      if (image.channel == 0 || image.channel == 3) to->blue = p.blue;
      ++to;
    }
  }
}

void c_device_z::get_image(int x, int y, int nx, int ny, int true_color, int channel, uint8_t* out) {
  for (int i = 0; i < ny; ++i) {
    const s_rgb* from = row(y + i) + x;
    if (true_color) {
      std::memcpy(out, from, 3 * size_t(nx));
      out += 3 * size_t(nx);
    } else {
      for (const s_rgb* end = from + nx; from != end; ++from)
        *out++ = channel == 1 ? from->red : channel == 2 ? from->green : channel == 3 ? from->blue
                 : (3 * from->red + 6 * from->green + from->blue) / 10;
    }
  }
}

}  // namespace tq
