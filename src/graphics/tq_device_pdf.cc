// The device PDF: a page object, its drawing and the drawing's length for each page, and at the end the table of all.
#include "graphics/tq_file_device.h"

namespace tq {

namespace {

// Objects are numbered by their place in m_offsets. Page n takes three: 3n for the page, 3n + 1
// for its drawing and 3n + 2 for the drawing's length, so the second page has 6, 7 and 8. Catalog
// and page tree have the fixed numbers 1 and 2 but are written last, when all pages are known.
class c_device_pdf : public c_page_device {
public:
  c_device_pdf() : c_page_device("PDF", words) {}
  std::string help() override { return help_page(page(), ""); }
  void fill_draw_dev(const double* x, const double* y, int fill_color, int edge_color) override;
  void set_color(int line_color, int fill_color) override;

protected:
  void begin_page() override;
  void end_page() override;
  void end_file() override;
  void begin_image(const s_picture& picture) override;
  void end_image() override;

private:
  static constexpr s_words words{.path = "",
                                 .lone_path = "",
                                 .move = " m ",
                                 .line = " l ",
                                 .lone_line = " l S ",
                                 .stroke = "S ",
                                 .last_corner = " l b ",
                                 .fill = " h f* ",
                                 .dash = "d ",
                                 .width = " w ",
                                 .fill_color = " rg ",
                                 .box = " re f ",
                                 .top_first = true};
  enum { catalog = 1, page_tree = 2, first_page = 3, objects_per_page = 3 };

  int next_object() const { return int(m_offsets.size()); }
  void put_table();

  std::vector<int64_t> m_offsets;  // of the objects in the file, by their numbers; 0 is none
  int64_t m_stream_start = 0;      // of the page's drawing
  std::string m_first_box;         // which the pages have that name none
};

void c_device_pdf::begin_page() {
  // Sizes are in inches and the box in points: 8.5 by 11 gives 612 by 792.
  const std::string box = " /MediaBox [ 0 0 " + text(72 * m_page.size[0]) + " " + text(72 * m_page.size[1]) + "]";
  if (m_page_count == 1) {
    // Starts a new file's table. Entries 1 and 2 stay 0 until end_file fills them.
    m_offsets.assign(first_page, 0);
    m_first_box = box;
    put_line("%PDF-1.3");
  }
  const int page = next_object();
  m_offsets.resize(page + objects_per_page);
  m_offsets[page] = position();
  // A page without a box inherits the one that end_file writes into the page tree.
  put_line(page, " 0 obj << /Type /Page /Parent 2 0 R", " /Resources << /ProcSet [/PDF /ImageB /ImageC] >>",
           box == m_first_box ? "" : box, " /Contents ", page + 1, " 0 R >> endobj");
  m_offsets[page + 1] = position();
  // The length isn't known yet, so it is given as a reference to the object that end_page writes.
  put_line(page + 1, " 0 obj << /Length ", page + 2, " 0 R >> stream");
  m_stream_start = position();
  const double scale = 72. / m_units_per_inch;
  put_line("1 j");  // round corners, as in PS
  put("q ", scale, " 0 0 ", scale, " 0 0 cm ");
}

void c_device_pdf::end_page() {
  put_line("Q");
  // Must be taken before endstream, which is not part of the drawing.
  const int64_t length = position() - m_stream_start;
  put_line("endstream endobj");
  // The last entry is this page's length object, as begin_page made room for all three at once.
  m_offsets.back() = position();
  put_line(next_object() - 1, " 0 obj ", length, " endobj");
}

void c_device_pdf::end_file() {
  m_offsets[page_tree] = position();
  put_line("2 0 obj << /Type /Pages /Count ", m_page_count, m_first_box);
  put(" /Kids [ ");
  // With two pages next_object() is 9, and the list is 3 and 6.
  for (int page = first_page; page < next_object(); page += objects_per_page) put(page, " 0 R ");
  put_line("] >> endobj");
  m_offsets[catalog] = position();
  put_line("1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj");
  put_table();
}

void c_device_pdf::put_table() {
  const int64_t start = position();
  put_line("xref");
  put_line("0 ", next_object());
  put_line("0000000000 65535 f ");
  for (int i = 1; i < next_object(); ++i) {
    const std::string offset = std::to_string(m_offsets[i]);
    // Readers expect entries of fixed width: 1234 becomes 0000001234. The min keeps the unsigned
    // difference from wrapping round.
    put_line(std::string(10 - std::min<size_t>(offset.size(), 10), '0') + offset, " 00000 n ");
  }
  put_line("trailer << /Size ", next_object(), " /Root 1 0 R >>");
  put_line("startxref");
  put_line(start);
  put_line("%%EOF");
}

void c_device_pdf::set_color(int line_color, int fill_color) {
  // Without decomposed colours only the low byte is kept: 0x1234 becomes 0x34.
  const int mask = m_decomposed ? 0xffffff : 0xff;
  if (line_color >= 0) {
    put_color(rgb(line_color), " RG ");
    m_line_color = line_color & mask;
  }
  if (fill_color >= 0) {
    put_color(rgb(fill_color), words.fill_color);
    m_fill_color = fill_color & mask;
  }
}

// A negative colour leaves the current one in place. The closing b fills and strokes the same
// path, so it is written once.
void c_device_pdf::fill_draw_dev(const double* x, const double* y, int fill_color, int edge_color) {
  set_color(edge_color, fill_color);
  put_polygon(4, x, y, " l ", " b ");
}

void c_device_pdf::begin_image(const s_picture& p) {
  // An image fills the unit square, so this moves and stretches the square to the picture's place.
  // end_image undoes it with Q.
  put("q 1 0 0 1 ", p.x, " ", p.y, " cm ", p.width, " 0 0 ", p.height, " 0 0 cm ");
  put("BI /Width ", p.columns, " /Height ", p.rows, " /BitsPerComponent 8 ");
  put_line(p.is_grey ? "/ColorSpace /DeviceGray " : "/ColorSpace /DeviceRGB ");
  put_line(" /Filter [ /ASCIIHexDecode ] ID");
}

void c_device_pdf::end_image() {
  m_unit.write();
  put_line("EI Q");
}

const c_device_of<c_device_pdf> known("PDF");

}  // namespace

}  // namespace tq
