// Text in strokes: reads the font, and writes with it on any device that can draw lines.
#include <algorithm>
#include <cmath>
#include <fstream>
#include <iterator>
#include <unordered_map>
#include <vector>

#include "core/tq_util.h"
#include "graphics/tq_device.h"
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

  const s_alignment align = alignment_of(std::abs(alignment));
  const double heights[] = {0, bottom * size, (bottom - top) * size / 2, -top * size};
  const double dy = heights[align.level];
  double dx = -align.left * width * size;
  begin_group();
  begin_path();
  begin_path();  // strokes have their corners joined
  for (const s_glyph* g : glyphs) {
    double last_x = 0, last_y = 0;
    for (const s_stroke_point* p = g->points; p < g->points + g->n_points; ++p) {
      const double u = p->x * size + dx, v = p->y * size + dy, up = s * u + c * v;
      double px = x + (c * u - s * v) / shape, py = plane == PLANE_XY ? y + up : y, pz = plane == PLANE_XY ? z : z + up;
      if (coord == COORD_NORMAL) cvt_nor2rot(px, py, pz);
      if (coord != COORD_DEVICE) cvt_rot2dev(px, py);
      if (p->pen) line_dev(last_x, last_y, px, py);
      last_x = px, last_y = py;
    }
    dx += (g->advance + font.spacing) * size;
  }
  end_path();
  end_path();
  end_group();
  return width * size / (coord == COORD_DEVICE ? m_x_size : shape);
}

}  // namespace tq
