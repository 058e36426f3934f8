// The device X: windows and pixmaps. Everything is drawn into the image of the current one, which the window then shows.
#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "core/tq_signal.h"
#include "graphics/tq_canvas.h"
#include "graphics/tq_clip.h"
#include "graphics/tq_graphics.h"
#include "graphics/tq_window_system.h"
#include "io/tq_io.h"
#include "session/tq_session.h"

namespace tq {

static const std::string dashes[] = {
    "", "\2\4", "\7\7", "\7\3\1\3", "\7\3\1\3\1\3\1\3", "\17\5"};  // lengths of marks and gaps for each line style
static_assert(std::size(dashes) == n_line_styles);

enum { x_copy = 3 };  // the graphics function that replaces what is there

// Coordinates of the X server have 16 bits. What lies far outside is cut off before.
static const s_box reach = {-16000, -16000, 16000, 16000};

// Connected lines in pixels. Of points within one column only the first, the outer ones and the last are kept: that
// gives the same picture, and long series are drawn fast.
class c_stroke {
public:
  std::vector<s_pixel> points;
  bool is_exact = false;  // every point counts: where lines are dashed, or combined with what is there

  void add(s_pixel p) {
    if (!points.empty() && !is_exact && p.x == points.back().x) {
      m_low = std::min(m_low, p.y);
      m_high = std::max(m_high, p.y);
    } else {
      end_column();
      push(p);
      m_low = m_high = p.y;
    }
    m_last = p;
  }
  bool ends_at(s_pixel p) const { return !points.empty() && p.x == m_last.x && p.y == m_last.y; }
  void end_column() {
    if (points.empty() || is_exact) return;
    push({m_last.x, m_low});
    push({m_last.x, m_high});
    push(m_last);
  }
  // Nothing follows the last column: its outer points are enough.
  void end() {
    if (points.empty() || is_exact) return;
    if (points.size() == 1) points.clear();
    push({m_last.x, m_low});
    push({m_last.x, m_high});
  }

private:
  void push(s_pixel p) {
    if (points.empty() || p.x != points.back().x || p.y != points.back().y) points.push_back(p);
  }
  s_pixel m_last;
  short m_low, m_high;
};

class c_device_xwin : public c_device {
public:
  c_device_xwin() : c_device("X", screen) {}
  void set_defaults() override;
  std::string help() override;
  void param(e_key key, c_data* value) override;

  void prepare() override;
  void init() override;
  void fini() override;
  c_plot_data& plot() override { return drawables().get()->plot; }

  void erase(int color, e_erase mode) override;
  void line_dev(double x0, double y0, double x1, double y1) override;
  void fill_dev(const double* x, const double* y) override { polyfill_dev(4, x, y); }
  void polyfill_dev(int n, const double* x, const double* y) override;
  void put_image(const s_image& image) override;
  void set_color(int line_color, int fill_color) override;
  void set_line_style(int style) override;
  void set_line_thick(double thick) override;

  void get_image(int x, int y, int nx, int ny, int true_color, int channel, uint8_t* out) override;
  void cursor(int& x, int& y, int mode) override;
  void show_cursor(int on, int x, int y) override;

protected:
  void path_ends() override { if (!m_paths) stroke(); }

private:
  static c_drawables& drawables() { return g_session->graphics->drawables; }
  s_pixel pixel(double x, double y) const { return {short(x), short(m_y_size - 1 - int(y))}; }
  void take_drawable();
  int line_width() const { return m_line_thick > 0 ? int(std::min(m_line_thick, 1000.)) : 0; }
  void stroke();
  void set_line();
  void use_color(int color);
  void copy(c_data* value);
  void set_function(c_data* value);

  c_canvas* m_canvas = nullptr;  // the image of the drawable that was taken last
  c_stroke m_stroke;
  int m_function = x_copy;
};

static const c_device_of<c_device_xwin> known("X");

void c_device_xwin::set_defaults() {
  s_defaults d;
  d.flags = 65980;
  d.window = drawables().current;
  c_device::set_defaults(d);
}

std::string c_device_xwin::help() {
  return "Current graphics device: X\n" + c_window_system::open().describe() +
         "Visual Class: TrueColor\nBits Per RGB: 8 (8/8/8)\nGraphics pixels: " +
         (m_decomposed ? "Decomposed" : "Combined") + "\nGraphics Function: " + std::to_string(m_function) + "\n";
}

// The window may have been closed or resized by now, but stays as it is from here to the end of the drawing.
void c_device_xwin::prepare() {
  c_drawables::refresh(0);
  take_drawable();
}

void c_device_xwin::take_drawable() {
  c_drawable& drawable = *drawables().get();
  m_canvas = drawable.image.get();
  set_size(m_canvas->width(), m_canvas->height());
  *sysvar<int32_t>("D", "WINDOW") = drawable.index;
}

void c_device_xwin::init() {
  take_drawable();
  m_stroke = {};
  m_line_style = 0;
  m_line_thick = 0;
  set_line();
  m_canvas->set_function(m_function);
}

void c_device_xwin::fini() {
  stroke();
  drawables().get()->show_changes();
}

void c_device_xwin::use_color(int color) {
  const s_rgb c = rgb(color);
  m_canvas->set_color(c.red, c.green, c.blue);
}

void c_device_xwin::set_color(int line_color, int fill_color) {
  stroke();
  if (line_color >= 0) m_line_color = line_color;
  if (fill_color >= 0) m_fill_color = fill_color;
}

void c_device_xwin::set_line() {
  stroke();
  m_canvas->set_line(line_width(), dashes[m_line_style]);
}

void c_device_xwin::set_line_style(int style) {
  m_line_style = style;
  set_line();
}

void c_device_xwin::set_line_thick(double thick) {
  m_line_thick = thick;
  set_line();
}

void c_device_xwin::line_dev(double x0, double y0, double x1, double y1) {
  if (!clip_line(reach, x0, y0, x1, y1)) return;
  const s_pixel from = pixel(x0, y0);
  if (!m_stroke.ends_at(from)) {
    stroke();
    m_stroke.is_exact = m_line_style || m_function != x_copy;
    m_stroke.add(from);
  }
  m_stroke.add(pixel(x1, y1));
  if (!m_paths) stroke();
}

// Draws the lines that have been collected. Of a line without length the server may draw nothing.
void c_device_xwin::stroke() {
  std::vector<s_pixel>& points = m_stroke.points;
  if (points.empty()) return;
  m_stroke.end();
  use_color(m_line_color);
  const int width = std::max(line_width(), 1);
  if (points.size() > 1) m_canvas->draw_lines(points.data(), int(points.size()));
  else m_canvas->fill_box(points[0].x - width / 2, points[0].y - width / 2, width, width);
  points.clear();
}

void c_device_xwin::polyfill_dev(int n, const double* x, const double* y) {
  stroke();
  std::vector<s_pixel> pixels;
  for (const s_point& p : clip_polygon(reach, n, x, y)) pixels.push_back(pixel(p.x, p.y));
  use_color(m_fill_color);
  m_canvas->fill_polygon(pixels.data(), int(pixels.size()));
}

void c_device_xwin::erase(int color, e_erase mode) {
  if (mode == ERASE_REGION && !m_region_set) return;
  stroke();
  use_color(color);
  int x0 = 0, x1 = m_x_size - 1, y0 = 0, y1 = m_y_size - 1;
  if (mode == ERASE_REGION) {
    const auto edge = [](int size, double at) { return at > 0 ? int(std::min(size * at, size - 1.)) : 0; };
    const auto& [across, up] = m_region;
    x0 = edge(m_x_size, across.start), x1 = edge(m_x_size, across.end());
    y0 = edge(m_y_size, up.start), y1 = edge(m_y_size, up.end());
  }
  m_canvas->fill_box(x0, m_y_size - 1 - y1, x1 - x0 + 1, y1 - y0 + 1);
}

// One pixel of the window for each of the image.
void c_device_xwin::put_image(const s_image& image) {
  stroke();
  const s_visible part = calc_pos(image);
  if (part.sw < 1 || part.sh < 1) return;
  std::vector<uint8_t> pixels(size_t(3) * part.sw * part.sh);
  for (int i = 0; i < part.sh; ++i) {
    const int row = part.sy + part.sh - 1 - i;  // from the top down
    image_row(image, image.order ? image.ny - 1 - row : row, part.sx, part.sw, &pixels[size_t(3) * part.sw * i]);
  }
  m_canvas->put_pixels(part.x, m_y_size - part.y - part.sh, part.sw, part.sh, pixels.data(), image.channel);
}

void c_device_xwin::get_image(int x, int y, int nx, int ny, int true_color, int channel, uint8_t* out) {
  if (x < 0 || y < 0 || nx < 1 || ny < 1 || x + nx > m_x_size || y + ny > m_y_size) throw c_error(err_range);
  std::vector<uint8_t> pixels(size_t(3) * nx * ny);
  m_canvas->get_pixels(x, m_y_size - y - ny, nx, ny, pixels.data());
  for (int row = ny - 1; row >= 0; --row) {
    const uint8_t* p = &pixels[size_t(3) * nx * row];
    if (true_color) {
      out = std::copy_n(p, 3 * nx, out);
      continue;
    }
    for (int i = 0; i < nx; ++i, p += 3) *out++ = channel ? p[channel - 1] : uint8_t((3 * p[0] + 6 * p[1] + p[2]) / 10);
  }
}

// The window may be closed meanwhile.
void c_device_xwin::cursor(int& x, int& y, int mode) {
  const int index = drawables().get()->index;
  drawables().get()->begin_wait(mode);
  c_drawable* window;
  while ((window = drawables().get(index)) && !window->pointer().is_done) {
    c_window_system::open().refresh(0.1);  // refused when the display was lost
    check_interrupt();
  }
  if (!window) throw c_error(err_no_window, 0, index);
  take_drawable();  // it may have another size now
  const c_drawable::s_pointer& pointer = window->pointer();
  x = pointer.x;
  y = pointer.y;
  const int buttons[] = {0, 1, 2, 4};
  *sysvar<int32_t>("MOUSE", "X") = x;
  *sysvar<int32_t>("MOUSE", "Y") = y;
  *sysvar<int32_t>("MOUSE", "BUTTON") = buttons[pointer.button & 3];
}

void c_device_xwin::show_cursor(int on, int x, int y) {
  drawables().get()->show_cursor(on, x, y);
  c_drawables::refresh(0);
}

// COPY: x, y, width and height, where to, and from which window when it isn't the current one.
void c_device_xwin::copy(c_data* value) {
  int v[7] = {};
  const int n = std::min(value->nelem(), 7);
  c_data::cvt(n, value->type, int(value->kind), value->data(), c_data::LONG, 0, v);
  const bool is_large = std::any_of(v, v + 6, [](int coordinate) { return std::abs(int64_t(coordinate)) > 32767; });
  if (v[2] < 1 || v[3] < 1 || is_large) throw c_error(err_range, s_arg::key_pos(device_key::copy));
  init();
  c_drawable* const source = n > 6 ? drawables().get(v[6]) : drawables().get();
  if (!source) throw c_error(err_range, s_arg::key_pos(device_key::copy));
  const auto [x, y, width, height, to_x, to_y] = std::tie(v[0], v[1], v[2], v[3], v[4], v[5]);
  m_canvas->copy(*source->image, x, source->ylen() - height - y, width, height, to_x, m_y_size - height - to_y);
  fini();
}

void c_device_xwin::set_function(c_data* value) {
  const int function = value->cvt_i4();
  if (function < 0 || function > 15) throw c_error(err_range, s_arg::key_pos(device_key::set_graphics_function));
  m_function = function;
}

static void put_pair(c_data* out, int first, int second) {
  c_data pair;
  pair.create_vector(c_data::INT, 2, c_data::no_zero);
  int16_t* const v = pair.elems<int16_t>();
  v[0] = int16_t(first);
  v[1] = int16_t(second);
  s_arg::put(out, std::move(pair));
}

void c_device_xwin::param(e_key key, c_data* value) {
  switch (key) {
    case device_key::copy: return copy(value);
    case device_key::decomposed: m_decomposed = c_data::key_set(value); return;
    case device_key::get_graphics_function: return value->set_i4(m_function);
    case device_key::set_graphics_function: return set_function(value);
    case device_key::get_screen_size: {
      const c_window_system& windows = c_window_system::open();
      return put_pair(value, windows.screen_width, windows.screen_height);
    }
    case device_key::get_window_position: {
      c_drawable& drawable = *drawables().get();
      if (drawable.kind != c_drawable::window) return put_pair(value, 0, 0);
      const s_pixel corner = drawable.position();
      return put_pair(value, corner.x, c_window_system::open().screen_height - corner.y - drawable.ylen());
    }
    default: c_device::param(key, value);
  }
}

}  // namespace tq
