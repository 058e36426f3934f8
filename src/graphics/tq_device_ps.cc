// The device PS: PostScript level 2 documents, and encapsulated figures of one page.
#include <ctime>

#include "core/tq_version.h"
#include "graphics/tq_file_device.h"

namespace tq {

namespace {

const char prolog[] = R"(%
% tq functions begin
%
/RS { rectstroke } def
/RF { rectfill   } def
/RC { rectclip   } def
%
/N { newpath } def
/M { moveto } def
/L { lineto } def
/C { closepath } def
/S { stroke } def
/F { eofill } def
%
/RGB { setrgbcolor } def
%
% tq functions end
%)";

// Pages are seen on A4 or on Letter. The shorter sides of both hold this much, the longer ones at least and at most.
constexpr double short_side = 210 / 25.4, letter_side = 11, a4_side = 297 / 25.4;

class c_device_ps : public c_page_device {
public:
  c_device_ps() : c_page_device("PS", words) {}
  std::string help() override {
    return help_page(on_paper(), page().is_encapsulated ? ", Encapsulated" : ", Non-Encapsulated");
  }
  void param(e_key key, c_data* value) override;
  bool cuts_at_edge() override { return page().is_encapsulated; }  // else there is paper around it
  void set_color(int line_color, int fill_color) override;

protected:
  void begin_page() override;
  void end_page() override;
  void end_file() override;
  void paint_box(s_rgb color, int x, int y, int width, int height) override;
  void begin_image(const s_picture& picture) override;
  void end_image() override;

private:
  static constexpr s_words words{.path = "N ",
                                 .lone_path = " N ",
                                 .move = " M ",
                                 .line = " L ",
                                 .lone_line = " L S ",
                                 .stroke = "S ",
                                 .last_corner = " L C F ",
                                 .fill = " C F ",
                                 .dash = "setdash ",
                                 .width = " setlinewidth ",
                                 .fill_color = " RGB ",
                                 .box = " RF ",
                                 .top_first = false};
  s_page on_paper() const;
  void begin_file(const std::string& box);

  std::string m_first_box;  // which the pages have that name none
};

// Where the program doesn't place it, a landscape page lies in the middle. What would leave the paper moves down and to
// the left as far as it fits, unless it is made for larger paper.
c_file_device::s_page c_device_ps::on_paper() const {
  s_page p = page();
  if (p.is_encapsulated) {
    p.offset[0] = p.offset[1] = 0;
    return p;
  }
  for (const int side : {0, 1}) {
    const bool is_long = p.is_landscape == !side, is_placed = p.is_placed[side];
    const double least = is_long ? letter_side : short_side, most = is_long ? a4_side : short_side;
    const double size = p.size[side];
    double& offset = p.offset[side];
    if (is_placed && size > most) continue;
    if (p.is_landscape && !is_placed) offset = ((least + most) / 2 - size) / 2;
    if (offset + size > (is_placed ? most : least)) offset = std::max(least - size, 0.);
  }
  return p;
}

void c_device_ps::begin_file(const std::string& box) {
  const bool is_encapsulated = m_page.is_encapsulated;
  put_line(is_encapsulated ? "%!PS-Adobe-3.0 EPSF-3.0" : "%!PS-Adobe-3.0");
  put_line("%%LanguageLevel: 2");
  put_line("%%BoundingBox: ", box);
  put_line("%%Title: TQ graphics");
  put_line("%%Creator: TQ " TQ_VERSION);
  const time_t now = time(nullptr);
  char date[32];
  put("%%CreationDate: ", ctime_r(&now, date));
  m_unit.column = 0;  // the date ends its line
  if (is_encapsulated) {
    put_line("%%Pages: 1");
    put_line("%%Orientation: Portrait");
  } else {
    put_line("%%Pages: (atend)");
    put_line("%%PageOrder: Ascend");
  }
  put_line("%%DocumentData: Clean7bit");
  put_line("%%EndComments");
  put_line("%%BeginProlog");
  put_line(prolog);
  put_line("%%EndProlog");
}

void c_device_ps::begin_page() {
  const s_page p = on_paper();
  const bool is_turned = p.is_landscape && !p.is_encapsulated;
  // In whole points, of which the last ones may be begun.
  const int left = whole(72 * (is_turned ? std::max(short_side - p.offset[1] - p.size[1], 0.) : p.offset[0]));
  const int bottom = whole(72 * p.offset[!is_turned]);
  const int right = left + int(std::ceil(72 * p.size[is_turned] - 0.01));
  const int top = bottom + int(std::ceil(72 * p.size[!is_turned] - 0.01));
  std::string box = std::to_string(left);
  for (const int v : {bottom, right, top}) box += " " + std::to_string(v);
  if (m_page_count == 1) begin_file(m_first_box = box);
  if (!p.is_encapsulated) {
    put_line("%%Page: ", m_page_count, " ", m_page_count);
    if (box != m_first_box) put_line("%%PageBoundingBox: ", box);
    put_line("%%PageOrientation: ", is_turned ? "Landscape" : "Portrait");
    put_line("%%BeginPageSetup: ");
  }
  put_line("/pgsave save def");
  // Viewers turn the page back. Its lower left corner is the lower right one of the paper.
  if (!p.is_encapsulated) put(is_turned ? left + 72 * p.size[1] : left, " ", bottom, " translate ");
  if (is_turned) put("90 rotate ");
  put_line(72. / m_units_per_inch, " dup scale");
  put_line("1 setlinejoin");  // round: pointed corners of thick curves would reach beyond the data
  if (!p.is_encapsulated) put_line("%%EndPageSetup: ");
}

void c_device_ps::end_page() {
  m_unit.write();
  if (!m_page.is_encapsulated) put_line("%%PageTrailer");
  put_line("pgsave restore");
  put_line("showpage");
}

void c_device_ps::end_file() {
  if (!m_page.is_encapsulated) put_line("%%Pages: ", m_page_count);
  put_line("%%EOF");
}

void c_device_ps::param(e_key key, c_data* value) {
  if (key == device_key::encapsulated) encapsulate(c_data::key_set(value));
  else c_page_device::param(key, value);
}

// There is one colour for lines and areas.
void c_device_ps::set_color(int line_color, int fill_color) {
  if (line_color >= 0) put_color(rgb(line_color), words.fill_color);
  if (fill_color >= 0) put_color(rgb(fill_color), words.fill_color);
}

void c_device_ps::paint_box(s_rgb color, int x, int y, int width, int height) {
  c_page_device::paint_box(color, x, y, width, height);
  set_color(-1, m_color);
}

void c_device_ps::begin_image(const s_picture& p) {
  const int bytes = p.columns * (p.is_grey ? 1 : 3);
  const bool is_inside = p.x >= 0 && p.y >= 0 && p.x + p.width <= m_x_size && p.y + p.height <= m_y_size;
  if (is_inside) put_line("gsave ");
  else put_line("gsave 0 0 ", m_x_size, " ", m_y_size, " RC");  // no pixel reaches beyond the page
  put_line("/picstr ", bytes, " string def ");
  put_line(p.x, " ", p.y, " translate ", p.width, " ", p.height, " scale ", p.columns, " ", p.rows, " 8 ", "[ ",
           p.columns, " 0 0 ", p.rows, " 0 0 ]");
  put_line("{ currentfile picstr readhexstring pop }");
  const int64_t lines = int64_t(p.rows) * ((bytes + hex_bytes - 1) / hex_bytes);
  put_line("%%BeginData: ", lines + 1, " Hex Lines");
  put_line(p.is_grey ? "image" : "false 3 colorimage");
}

void c_device_ps::end_image() {
  put_line("%%EndData");
  put_line("grestore");
}

const c_device_of<c_device_ps> known("PS");

}  // namespace

}  // namespace tq
