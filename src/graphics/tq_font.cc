// Text in strokes: reads the font, and writes with it on any device that can draw lines.
#include <algorithm>
#include <cmath>
#include <complex>
#include <fstream>
#include <iterator>
#include <optional>
#include <unordered_map>
#include <vector>

#include "core/tq_util.h"
#include "graphics/tq_device.h"
#include "graphics/tq_plot.h"
#include "session/tq_session.h"

namespace tq {

namespace {

struct s_stroke_point {
  int8_t x, y;  // y up from the baseline
  int8_t pen;   // 0: only moves there
};

struct s_glyph {
  int advance, top, bottom;  // bottom: how deep below the baseline
  const s_stroke_point* points;
  int n_points;
};

// A file begins with the number of glyphs and with numbers that hold for all. Then each glyph has its character, width,
// top, bottom, number of points, and the points. Characters from 256 on follow in groups, which begin with what they
// have in common, the bits above the lower 8, and with their number.
class c_stroke_font {
public:
  explicit c_stroke_font(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) throw c_error(err_can_not_open, path);
    m_bytes.assign(std::istreambuf_iterator<char>(file), {});

    const uint8_t* at = take(20);
    const int n_glyphs = number(at + 4);
    least_top = at[8];
    spacing = at[9] / 5;
    ascent = at[12];
    descent = at[15];
    read_glyphs(0, n_glyphs);
    while (m_place < m_bytes.size()) {
      at = take(4);
      read_glyphs(number(at) << 8, number(at + 2));
    }
  }

  int least_top, spacing, ascent, descent;

  // The glyphs of a text; characters without one are passed over.
  std::vector<const s_glyph*> find(const std::string& text) const {
    std::vector<const s_glyph*> glyphs;
    for (size_t place = 0; place < text.size();)
      if (const auto found = m_glyphs.find(next_letter(text, place)); found != m_glyphs.end())
        glyphs.push_back(&found->second);
    return glyphs;
  }

  int width(const std::vector<const s_glyph*>& glyphs) const {
    int sum = spacing * (int(glyphs.size()) - 1);
    for (const s_glyph* g : glyphs) sum += g->advance;
    return std::max(sum, 0);
  }

private:
  static int number(const uint8_t* at) { return at[0] | at[1] << 8; }
  const uint8_t* take(size_t n) {
    if (m_place + n > m_bytes.size()) throw c_error(err_read_error, "font");
    m_place += n;
    return m_bytes.data() + m_place - n;
  }

  void read_glyphs(int first, int n_glyphs) {
    for (int i = 0; i < n_glyphs; ++i) {
      const uint8_t* at = take(6);
      const int n = number(at + 4);
      const auto* points = reinterpret_cast<const s_stroke_point*>(take(n * sizeof(s_stroke_point)));
      m_glyphs[first + at[0]] = {int8_t(at[1]), int8_t(at[2]), int8_t(at[3]), points, n};
    }
  }

  std::vector<uint8_t> m_bytes;
  size_t m_place = 0;
  std::unordered_map<int, s_glyph> m_glyphs;  // by their characters
};

const c_stroke_font& stroke_font() {
  static const c_stroke_font font(c_session::ms_tqdir + "/etc/font3.hf");
  return font;
}

using t_point = std::complex<double>;  // so that a product turns it

// A text for screens, whose letters keep to whole pixels: a digit looks the same everywhere, and there is a gap to the
// next. The pixels count from the left end of the baseline.
class c_pixel_text {
public:
  double width = 0, height;  // the height is that of capitals

  // Takes how many pixels a font unit has.
  c_pixel_text(const c_stroke_font& font, const std::vector<const s_glyph*>& glyphs, double size)
      : height(std::max(std::round(font.ascent * size), c_device::least_rows)),
        m_ascent(font.ascent),
        m_size(size) {
    const double gap = whole(font.spacing * size, 2);
    width = -gap;
    for (const s_glyph* g : glyphs) {
      // Else w becomes v, e becomes t, ² becomes ³, and a bracket a line.
      const bool is_raised_digit = g->advance == 30;
      const int least = g->advance > 75 ? 4 : g->advance > 45 || is_raised_digit ? 2 : g->advance > 8;
      const double letter = whole((g->advance + font.spacing) * size - gap, least);
      width += gap;
      add_letter(*g, letter);
      width += letter;
    }
  }

  // `right` leads from a pixel to the next one of the line.
  void draw(c_device& device, t_point start, t_point right) const {
    const t_point first(std::floor(start.real()), std::floor(start.imag()));
    const t_point step(std::round(right.real()), std::round(right.imag()));
    for (const auto& [from, to] : m_lines) {
      const t_point a = first + step * from, b = first + step * to;
      device.line_dev(a.real(), a.imag(), b.real(), b.imag());
    }
  }

private:
  // Mostly rounded down, or texts would become longer than their room.
  static double whole(double pixels, double least) { return std::max(std::floor(pixels + 0.15), least); }
  double row(int y) const { return std::floor(y * height / m_ascent + 0.499); }

  void add_letter(const s_glyph& g, double letter) {
    const s_stroke_point* const end = g.points + g.n_points;
    int top = g.n_points ? g.points->y : 0;  // of the letter without its accents
    for (const s_stroke_point *first = g.points, *next; first < end; first = next) {
      next = std::find_if(first + 1, end, [](const s_stroke_point& p) { return !p.pen; });
      const auto [low, high] = std::minmax_element(first, next, [](const auto& a, const auto& b) { return a.y < b.y; });
      // Between a small letter and its accent or dot, a row stays free. Above capitals there may be no room.
      const bool is_accent = low->y > top;
      const double lift = is_accent && top < m_ascent ? std::max(row(top) + 2 - row(low->y), 0.) : 0;
      if (!is_accent) top = std::max<int>(top, high->y);

      std::vector<t_point> stroke;
      for (const s_stroke_point* p = first; p < next; ++p) {
        const int within = std::clamp<int>(p->x, 0, g.advance);  // accents reach beyond narrow letters
        const double x = within * letter / g.advance + (p->x - within) * m_size;
        // Brackets end below the row that they reach only a part of: titles have no more room above.
        const double y = is_accent || p->y <= m_ascent ? row(p->y) + lift : std::floor(p->y * height / m_ascent);
        stroke.emplace_back(width + std::floor(x + 0.499), y);
      }
      add_stroke(stroke, high->y - low->y <= 8);
    }
  }

  // Round strokes go aslant from pixel to pixel: those in the corners would make them lumps.
  void add_stroke(const std::vector<t_point>& stroke, bool is_dot) {
    t_point from = stroke[0];
    for (size_t i = 1; i < stroke.size(); ++i) {
      const bool is_corner = !is_dot && i + 1 < stroke.size() && std::norm(stroke[i + 1] - from) == 2;
      if (is_corner) continue;
      m_lines.emplace_back(from, stroke[i]);
      from = stroke[i];
    }
  }

  const int m_ascent;
  const double m_size;
  std::vector<std::pair<t_point, t_point>> m_lines;
};

// How many pixels a unit covers on a line that runs along their rows or columns, with letters that neither lean nor are
// stretched; 0 on others.
double pixels_along(t_point right, t_point up) {
  const double length = std::abs(right), aside = std::min(std::abs(right.real()), std::abs(right.imag()));
  return aside < 1e-6 * length && std::abs(up - right * t_point(0, 1)) < 0.1 * length ? length : 0;
}

// Where the text lies along the baseline and above it, in parts of its width, and as a choice of heights.
enum e_level { baseline, at_bottom, at_middle, at_top };
struct s_alignment {
  double left;
  e_level level;
};

s_alignment alignment_of(int code) {
  constexpr e_level levels[] = {at_bottom, at_middle, at_top, baseline};
  if (code < 1 || code > 12) return {0, baseline};
  return {(code - 1) % 3 / 2., levels[(code - 1) / 3]};
}

}  // namespace

double c_device::text_width(const std::string& text) {
  const c_stroke_font& font = stroke_font();
  return double(font.width(font.find(text))) / (font.ascent + font.descent);
}

double c_device::text_rise(const std::string& text) {
  const c_stroke_font& font = stroke_font();
  int top = font.ascent;
  for (const s_glyph* g : font.find(text)) top = std::max(top, g->top);
  const double rise = double(top - font.ascent) / (font.ascent + font.descent);
  return rise > 0.15 ? rise : 0;  // brackets rise a little, too
}

// Letters keep their proportions on the surface, whatever the shape of the region that normal coordinates span: sizes
// are measured in heights of it.
double c_device::draw_string(e_coord coord, e_plane plane, const std::string& text, double x, double y, double z,
                             double box_width, double box_height, int alignment, double angle) {
  const c_stroke_font& font = stroke_font();
  const std::vector<const s_glyph*> glyphs = font.find(text);
  const int width = font.width(glyphs);
  if (!width || box_width < 0) return 0;  // a title whose middle lies beyond its room would be cut off
  int top = font.ascent, bottom = font.descent;
  if (alignment < 0) {
    top = font.least_top, bottom = -256;
    for (const s_glyph* g : glyphs) top = std::max(top, g->top), bottom = std::max(bottom, g->bottom);
  }

  const double c = std::cos(angle * M_PI / 180), s = std::sin(angle * M_PI / 180);
  double shape = 1;  // width of the coordinate system in its heights
  if (coord == COORD_DEVICE) {
    box_width *= m_y_size;
    box_height *= m_y_size;
  } else {
    shape = coord == COORD_NORMAL ? normal_shape() : double(m_x_size) / m_y_size;
    box_width *= std::hypot(c * shape, s);
  }
  const double by_width = box_width > 0 ? box_width / width : INFINITY;
  const double by_height = box_height > 0 ? box_height / std::max(top + bottom, 1) : INFINITY;
  const double size = std::min(by_width, by_height);  // of a font unit
  if (!std::isfinite(size)) return 0;

  // From the line of the text to the surface.
  const auto place = [&](double u, double v) {
    const double up = s * u + c * v;
    double px = x + (c * u - s * v) / shape, py = plane == PLANE_XY ? y + up : y, pz = plane == PLANE_XY ? z : z + up;
    if (coord == COORD_NORMAL) cvt_nor2rot(px, py, pz);
    if (coord != COORD_DEVICE) cvt_rot2dev(px, py);
    return t_point(px, py);
  };
  // On a screen, a text that runs along the pixels keeps to them, if one can read it. Small bold letters would fill up,
  // and the next panel would erase the end of a title that becomes too long. Beside a position nothing does.
  const t_point right = place(1, 0) - place(0, 0), up = place(0, 1) - place(0, 0);
  const double pixels = m_kind != file && alignment >= 0 ? pixels_along(right, up) : 0;  // in a unit
  std::optional<c_pixel_text> on_screen;
  if (font.ascent * size * pixels > (m_line_thick >= 2 ? 13 : 5)) on_screen.emplace(font, glyphs, size * pixels);
  const bool is_title_of_panel = box_width > 0 && !angle && !plot().m_position_given;
  if (on_screen && is_title_of_panel && on_screen->width > 1.01 * box_width * pixels) on_screen.reset();
  const double wide = on_screen ? on_screen->width / pixels : width * size;
  const double tall = on_screen ? on_screen->height / font.ascent / pixels : size;  // a font unit

  const s_alignment align = alignment_of(std::abs(alignment));
  const double heights[] = {0, bottom * tall, (bottom - top) * tall / 2, -top * tall};
  const double dy = heights[align.level];
  double dx = -align.left * wide;
  begin_group();
  begin_path();
  begin_path();  // strokes have their corners joined
  if (on_screen) {
    on_screen->draw(*this, place(dx, dy), right / pixels);
  } else {
    for (const s_glyph* g : glyphs) {
      t_point last;
      for (const s_stroke_point* p = g->points; p < g->points + g->n_points; ++p) {
        const t_point to = place(p->x * size + dx, p->y * size + dy);
        if (p->pen) line_dev(last.real(), last.imag(), to.real(), to.imag());
        last = to;
      }
      dx += (g->advance + font.spacing) * size;
    }
  }
  end_path();
  end_path();
  end_group();
  return wide / (coord == COORD_DEVICE ? m_x_size : shape);
}

}  // namespace tq
