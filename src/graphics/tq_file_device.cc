// The text, page and settings of devices that write files, and the drawings that PostScript and PDF have in common.
#include "graphics/tq_file_device.h"

#include <charconv>
#include <cmath>

#include "machine/tq_machine.h"
#include "session/tq_session.h"

namespace tq {

namespace {

constexpr double largest_size = 10000;
constexpr s_rgb white{255, 255, 255};

}  // namespace

c_file_device::c_file_device(const char* name, int units_per_inch, unsigned line_width)
    : c_device(name, file), m_units_per_inch(units_per_inch), m_line_width(line_width) {
  m_filename = "tq." + lower(m_name);
}

// ---- pages ----

c_file_device::s_page c_file_device::next() const {
  s_page p = m_next;
  if (m_is_metric)
    for (double* value : {&p.size[0], &p.size[1], &p.offset[0], &p.offset[1]}) *value /= 2.54;
  return p;
}

c_file_device::s_page c_file_device::page() const { return m_unit.is_open() && !is_outdated() ? m_page : next(); }

void c_file_device::measure(const s_page& p) {
  set_size(std::max(whole(p.size[0] * m_units_per_inch), 1), std::max(whole(p.size[1] * m_units_per_inch), 1));
}

// Only what is drawn opens the file: ERASE alone leaves the last one of that name as it is.
void c_file_device::open_file() {
  if (!m_kept.empty() && m_filename == m_kept)
    throw c_error(err_device_operation,
                  m_kept + " is complete, name another file, or replace it after DEVICE, /CLOSE_FILE");
  const s_page first = next();
  m_unit.open(m_filename, c_file_unit::file_write);
  m_unit.width = m_line_width;
  m_file = m_filename;
  m_has_warned[0] = m_has_warned[1] = false;
  m_page = first;
}

void c_file_device::init() {
  if (is_outdated()) measure(m_page);
  m_drawing_start = m_unit.is_open() ? position() : 0;
}

// !D tells the size that DEVICE has given, also while the last page is drawn on.
void c_file_device::fini() {
  if (is_outdated()) measure(next());
  if (m_is_blank || position() == m_drawing_start) return;
  // The same name before each page is usual. After an error it may be a program's second run, which means a new file.
  const bool is_other = m_filename != m_file;
  if (m_is_named && !m_has_warned[is_other] && (is_other || (m_drawing_start && c_session::ms_has_failed))) {
    m_has_warned[is_other] = true;
    g_session->machine->warning(m_file + " is open and takes the drawing, " +
                                (is_other ? m_filename + " follows" : "it begins anew") +
                                " after DEVICE, /CLOSE_FILE");
  }
  m_is_named = false;
}

void c_file_device::start_page() {
  if (!m_unit.is_open()) open_file();
  if (m_is_metric && m_page == next()) m_keeps_size = m_keeps_offset = true;
  m_is_blank = m_is_resized = false;
  ++m_page_count;
  begin_page();
  paint_page(m_paper);
}

void c_file_device::next_page() {
  if (holds_one_plot(m_page))
    throw c_error(err_device_operation,
                  "the file holds one plot, DEVICE, /CLOSE_FILE ends it and FILENAME names the next one");
  end_page();
  m_page = page();
  m_is_blank = true;
  m_paper = white;
  measure(m_page);
}

void c_file_device::paint_page(s_rgb paper) {
  if (std::min({paper.red, paper.green, paper.blue}) < 255) paint_box(paper, 0, 0, m_x_size, m_y_size);
}

void c_file_device::close() {
  if (!m_unit.is_open()) return;
  try {
    if (m_is_blank) start_page();
    end_page();
    end_file();
  } catch (const c_error&) {  // the disk is full; the next file is to have a chance
    forget_file();
    m_unit.reset();
    throw;
  }
  forget_file();
  m_unit.close();
}

void c_file_device::forget_file() {
  m_is_blank = true;
  m_paper = white;
  m_page_count = 0;
}

// ---- settings ----

// A file that is open keeps its page.
void c_file_device::set_defaults(int char_width, int char_height) {
  m_next = s_page();
  m_is_metric = m_keeps_size = m_keeps_offset = false;
  s_defaults d;
  d.char_width = char_width;
  d.char_height = char_height;
  d.units_per_cm = m_units_per_inch / 2.54;
  d.flags = 575;
  d.background = 0xffffff;
  d.color = 0;
  c_device::set_defaults(d);
  measure(page());
}

// A name and a page that are both given before the next drawing are for a new file.
void c_file_device::begin_settings(bool names_file, bool gives_size) {
  m_gives_size = gives_size;
  if (!names_file) return;
  m_is_named = true;
  m_kept.clear();
  if (m_is_resized) close();
}

// What is drawn stays: the next page is another one. Where none can follow, the file ends.
void c_file_device::resize() {
  const bool is_last = m_page_count && (holds_one_plot(m_page) || holds_one_plot(m_next));
  if (is_last || m_is_named) close();
  if (is_last && !m_is_named) m_kept = m_file;
  m_is_resized = true;
  if (m_is_blank) m_page = next();
  measure(page());
}

void c_file_device::encapsulate(bool is_encapsulated) {
  m_next.is_encapsulated = is_encapsulated;
  resize();
}

// The stored numbers are in the new unit from now on. Those in centimetres that a page was begun with stay as long as
// they are, and so does the other side of a size that the call changes.
void c_file_device::declare_unit(bool is_metric) {
  if (is_metric == m_is_metric) return;
  m_is_metric = is_metric;
  const double unit = is_metric ? 1 / 2.54 : 2.54;  // the new one, in old ones
  for (const int side : {0, 1}) {
    if (m_keeps_size || m_gives_size) m_next.size[side] /= unit;
    if (m_keeps_offset) m_next.offset[side] /= unit;
  }
}

void c_file_device::param(e_key key, c_data* value) {
  const bool is_set = c_data::key_set(value);
  const auto number = [value] {
    double v;
    c_data::cvt(value->type, int(value->kind), value->data(), c_data::DOUBLE, 0, &v);
    return v;
  };
  const auto set_size = [&](int side) {
    const double v = number();
    const bool is_good = v > 0 && v < largest_size;
    m_next.size[side] = is_good ? v : s_page().size[side];
    m_keeps_size = false;
    resize();
    if (!is_good) throw c_error(err_range);
  };
  const auto set_offset = [&](int side) {
    const double v = number();
    if (!(std::abs(v) < largest_size)) throw c_error(err_range);
    m_next.offset[side] = v;
    m_keeps_offset = false;
    m_next.is_placed[side] = true;
    resize();
  };
  switch (key) {
    case device_key::centimeters: declare_unit(is_set); break;
    case device_key::close_file:
      close();
      m_paper = white;
      m_kept.clear();
      break;
    case device_key::decomposed: m_decomposed = is_set; break;
    case device_key::inches: declare_unit(!is_set); break;
    case device_key::landscape: m_page.is_landscape = m_next.is_landscape = is_set; break;
    case device_key::portrait: m_page.is_landscape = m_next.is_landscape = !is_set; break;
    case device_key::xoffset: set_offset(0); break;
    case device_key::yoffset: set_offset(1); break;
    case device_key::xsize: set_size(0); break;
    case device_key::ysize: set_size(1); break;
    default: c_device::param(key, value);
  }
  measure(page());
}

std::string c_file_device::text(double number) {
  char buffer[32];
  return {buffer, std::to_chars(buffer, buffer + sizeof buffer, number, std::chars_format::general, 6).ptr};
}

std::string c_file_device::help_page(const s_page& p, const std::string& mode) const {
  const auto both = [](const char* title, const double* v) {
    const auto pair = [&](double scale) { return "(" + text(scale * v[0]) + "," + text(scale * v[1]) + ") "; };
    return title + pair(2.54) + "cm,  " + pair(1) + "in\n";
  };
  return "Current graphics device: " + m_name + "\nFilename: " + (m_filename.empty() ? "<none>" : m_filename) +
         "\nMode: " + (p.is_landscape ? "Landscape" : "Portrait") + mode + "\n" + both("Margins (X,Y): ", p.offset) +
         both("Size (X,Y): ", p.size) + "# bits per image pixel: 24\n";
}

// ---- erasing ----

// Paper is white. Programs that are made for the screen erase with colour 0, and mean no black page.
void c_file_device::erase(int color, e_erase mode) {
  const s_rgb c = !color || color == 0xffffff ? white : rgb(color);
  if (mode == ERASE_ALL) {
    if (!m_is_blank) next_page();
    m_paper = c;
    return;
  }
  if (!m_region_set) return;
  const auto edge = [](double v) { return v > reach.x0 ? int(std::min(v, reach.x1)) : int(reach.x0); };
  const auto& [across, up] = m_region;
  const int x0 = edge(m_x_size * across.start), x1 = edge(m_x_size * across.end());
  const int y0 = edge(m_y_size * up.start), y1 = edge(m_y_size * up.end());
  paint_box(c, x0, y0, x1 - x0 + 1, y1 - y0 + 1);
}

void c_page_device::paint_box(s_rgb color, int x, int y, int width, int height) {
  put_color(color, m_words.fill_color);
  put(x, " ", y, " ", width, " ", height, m_words.box);
}

// ---- paths ----

void c_page_device::path_begins() {
  if (m_paths == 0) put(m_words.path);
  m_last_x = m_last_y = -1;
}

void c_page_device::path_ends() {
  if (m_paths > 0) return;
  if (m_lines || *m_words.path) put(m_words.stroke);  // in PDF an empty path is none
  m_lines = 0;
}

void c_page_device::interrupt_path() {
  if (!m_lines) return;
  put(m_words.stroke, m_words.path);
  m_lines = 0;
  m_last_x = m_last_y = -1;
}

// Viewers that smooth edges need four times as long for a path of twice the length: solid ones end now and then. The
// next begins with the last line again, so that thick curves have no seam, which takes a line that has a direction.
void c_page_device::split_path(bool goes_on) {
  constexpr int most_lines = 500;
  const bool has_direction = m_before_x != m_last_x || m_before_y != m_last_y;
  if (m_lines < most_lines || m_line_style || (goes_on && !has_direction)) return;
  put(m_words.stroke, m_words.path);
  if (goes_on) put(m_before_x, " ", m_before_y, m_words.move, m_last_x, " ", m_last_y, m_words.line);
  m_lines = goes_on;
}

void c_page_device::line_dev(double x0, double y0, double x1, double y1) {
  if (!clip_line(reach, x0, y0, x1, y1)) return;
  const int from_x = int(x0), from_y = int(y0);
  const bool goes_on = m_paths > 1 && from_x == m_last_x && from_y == m_last_y;
  split_path(goes_on);
  if (!goes_on) {
    if (m_paths == 0) put(m_words.lone_path);
    put(from_x, " ", from_y, m_words.move);
  }
  m_before_x = from_x, m_before_y = from_y;
  m_last_x = int(x1), m_last_y = int(y1);
  if (!goes_on) m_first_x = from_x, m_first_y = from_y;
  if (from_x == m_first_x && from_y == m_first_y) m_second_x = m_last_x, m_second_y = m_last_y;
  put(m_last_x, " ", m_last_y, m_paths ? m_words.line : m_words.lone_line);
  if (m_paths) ++m_lines;
  // Where a thick curve closes, its first line comes again, or its first corner would lack a piece.
  if (goes_on && m_last_x == m_first_x && m_last_y == m_first_y && m_line_thick > 1 && !m_line_style) {
    put(m_second_x, " ", m_second_y, m_words.line);
    m_last_x = m_last_y = -1;
  }
}

void c_page_device::put_polygon(int n, const double* x, const double* y, const char* last_line, const char* end) {
  const std::vector<s_point> corners = clip_polygon(reach, n, x, y);
  if (corners.empty()) return;
  put(m_words.path);
  for (const s_point& p : corners)
    put(int(p.x), " ", int(p.y), &p == &corners[0] ? m_words.move : &p == &corners.back() ? last_line : m_words.line);
  put(end);
}

void c_page_device::fill_dev(const double* x, const double* y) { put_polygon(4, x, y, m_words.last_corner, ""); }

void c_page_device::polyfill_dev(int n, const double* x, const double* y) {
  put_polygon(n, x, y, m_words.line, m_words.fill);
}

// ---- colours and styles ----

void c_page_device::put_color(s_rgb c, const char* end) {
  interrupt_path();
  put(c.red / 255., " ", c.green / 255., " ", c.blue / 255., end);
}

void c_page_device::set_line_style(int style) {
  static const char* const dashes[] = {
    "", "75 75", "250 150", "250 150 50 150", "250 150 50 150 50 150 50 150", "500 200"};
  static_assert(std::size(dashes) == n_line_styles);
  m_line_style = style;
  if (style < 0 || style >= n_line_styles) return;
  interrupt_path();
  put(std::string(" [") + dashes[style] + "] 0 " + m_words.dash);
}

void c_page_device::set_line_thick(double thick) {
  m_line_thick = thick;
  const int width = thick < 1e6 ? int(thick * 25) : 25;
  interrupt_path();
  put(width ? width : 25, m_words.width);
}

// ---- images ----

void c_page_device::put_image(const s_image& image) {
  if (image.channel) throw c_error(err_channel);
  if (is_outdated()) next_page();  // many figures begin with an image and go on with PLOT, /NOERASE
  const s_visible v = calc_pos(image);
  if (v.sw < 1 || v.sh < 1) return;
  if (v.sw > INT32_MAX / 3) throw c_error(err_too_many_elements);
  const auto edge = [](int64_t pixel, int size, int n) { return int(pixel * size / n); };
  const int left = edge(v.sx, image.xsize, image.nx), right = edge(v.sx + v.sw, image.xsize, image.nx);
  const int bottom = edge(v.sy, image.ysize, image.ny), top = edge(v.sy + v.sh, image.ysize, image.ny);
  const bool is_grey = m_decomposed && !image.true_color;
  begin_image({image.x + left, image.y + bottom, right - left, top - bottom, v.sw, v.sh, is_grey});
  std::vector<uint8_t> row(3 * size_t(v.sw));
  for (int i = 0; i < v.sh; ++i) {
    const int from_bottom = m_words.top_first ? v.sy + v.sh - 1 - i : v.sy + i;
    const int k = image.order ? image.ny - 1 - from_bottom : from_bottom;
    if (is_grey) {
      put_row(image.pixels + int64_t(k) * image.nx + v.sx, v.sw);
    } else {
      image_row(image, k, v.sx, v.sw, row.data());
      put_row(row.data(), 3 * v.sw);
    }
  }
  end_image();
}

void c_page_device::put_row(const uint8_t* bytes, int n) {
  static const char digits[] = "0123456789abcdef";
  std::string text;
  for (int at = 0; at < n; at += hex_bytes) {
    text.clear();
    for (int i = at; i < std::min(n, at + hex_bytes); ++i) {
      text += digits[bytes[i] >> 4];
      text += digits[bytes[i] & 15];
    }
    m_unit.write_nl(text);
  }
}

}  // namespace tq
