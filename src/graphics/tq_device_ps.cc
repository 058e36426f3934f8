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

class c_device_ps : public c_page_device {
public:
  c_device_ps() : c_page_device("PS", words) {}
  void init() override;
  std::string help() override { return help_page(page().encapsulated ? ", Encapsulated" : ", Non-Encapsulated"); }
  bool cuts_at_edge() override { return page().encapsulated; }  // else there is paper around it
  void param(e_key key, c_data* value) override;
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
  const char* orientation() const { return page().landscape ? "Landscape" : "Portrait"; }
};

void c_device_ps::init() {
  if (!open_file(80)) return;
  m_page_count = 0;
  put_line(page().encapsulated ? "%!PS-Adobe-3.0 EPSF-3.0" : "%!PS-Adobe-3.0");
  put_line("%%LanguageLevel: 2");
  const s_page& p = page();
  put_line("%%BoundingBox: ", whole(72 * p.xoffset), " ", whole(72 * p.yoffset), " ", whole(72 * (p.xoffset + p.xsize)),
           " ", whole(72 * (p.yoffset + p.ysize)));
  put_line("%%Title: TQ graphics");
  put_line("%%Creator: TQ " TQ_VERSION);
  const time_t now = time(nullptr);
  char date[32];
  put("%%CreationDate: ", ctime_r(&now, date));
  m_unit.column = 0;  // the date ends its line
  if (page().encapsulated) {
    put_line("%%Pages: 1");
    put_line("%%Orientation: ", orientation());
  } else {
    put_line("%%Pages: (atend)");
    put_line("%%PageOrder: Ascend");
  }
  put_line("%%DocumentData: Clean7bit");
  put_line("%%EndComments");
  put_line("%%BeginProlog");
  put_line(prolog);
  put_line("%%EndProlog");
  begin_page();
}

void c_device_ps::begin_page() {
  ++m_page_count;
  if (!page().encapsulated) {
    put_line("%%Page: ", m_page_count, " ", m_page_count);
    put_line("%%PageOrientation: ", orientation());
    put_line("%%BeginPageSetup: ");
  }
  put_line("/pgsave save def");
  if (!page().encapsulated) put(whole(72 * page().xoffset), " ", whole(72 * page().yoffset), " translate ");
  put_line(72. / m_units_per_inch, " dup scale");
  put_line("1 setlinejoin");  // round: pointed corners of thick curves would reach beyond the data
  if (!page().encapsulated) put_line("%%EndPageSetup: ");
  m_page_start = position();
}

void c_device_ps::end_page() {
  m_unit.write();
  if (!page().encapsulated) put_line("%%PageTrailer");
  put_line("pgsave restore");
  put_line("showpage");
}

void c_device_ps::end_file() {
  end_page();
  if (!page().encapsulated) put_line("%%Pages: ", m_page_count);
  put_line("%%EOF");
}

void c_device_ps::param(e_key key, c_data* value) {
  if (key != device_key::encapsulated) return c_page_device::param(key, value);
  close();
  m_next.encapsulated = c_data::key_set(value);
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
  put_line("gsave ");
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
