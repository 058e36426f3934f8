// What the devices share that write files: the text of the file, the page with its DEVICE keywords and HELP; and what
// PostScript and PDF share beyond that: paths, polygons, dashes and images.
#pragma once
#include <string>
#include "graphics/tq_clip.h"
#include "graphics/tq_device.h"
#include "io/tq_io.h"

namespace tq {

class c_file_device : public c_device {
public:
  void init() override;
  void fini() override;
  void close() override;
  void begin_settings(bool names_file, bool gives_size) override;
  void param(e_key key, c_data* value) override;
  void erase(int color, e_erase mode) override;
  bool wants_other_page() const override { return is_outdated() && next() != m_page; }

protected:
  struct s_page {
    bool is_landscape = false, is_encapsulated = false;
    double size[2] = {7, 5}, offset[2] = {0.75, 5};  // across and up
    bool is_placed[2] = {false, false};              // by the program, which gives the offset
    bool operator==(const s_page&) const = default;
  };

  c_file_device(const char* name, int units_per_inch, unsigned line_width);
  void set_defaults(int char_width, int char_height);

  virtual void begin_page() = 0;  // with what comes before the first one
  virtual void end_page() = 0;
  virtual void end_file() = 0;  // what follows the last page
  virtual bool holds_one_plot(const s_page& page) const { return page.is_encapsulated; }
  virtual void paint_page(s_rgb paper);  // before anything else is drawn on it
  virtual void paint_box(s_rgb color, int x, int y, int width, int height) = 0;
  void next_page();  // refused where there is only one
  void encapsulate(bool is_encapsulated);

  // A page begins in the file with the first piece. Each piece of text stays whole: where it doesn't fit the line any
  // more, the line ends before it.
  void put(const std::string& piece) {
    if (m_is_blank) start_page();
    m_unit.write(piece);
  }
  void put(const char* piece) { put(std::string(piece)); }
  void put(int64_t number) { put(std::to_string(number)); }
  void put(int number) { put(int64_t(number)); }
  void put(double number) { put(text(number)); }
  template <class A, class B, class... More>
  void put(const A& a, const B& b, const More&... more) {
    put(a);
    put(b, more...);
  }
  template <class... Pieces>
  void put_line(const Pieces&... pieces) {
    put(pieces...);
    m_unit.write();
  }
  int64_t position() { return m_unit.get_pos(); }

  static std::string text(double number);  // six digits
  // Of a length on the page. Those given as FLOAT or in centimetres may lack a little to the whole number.
  static int whole(double length) { return int(std::clamp(length, -1e8, 1e8) + 0.01); }
  std::string help_page(const s_page& p, const std::string& mode) const;

  // Lines that lead further out are cut there: the programs that read the files fail for large numbers.
  static constexpr s_box reach{-1e6, -1e6, 1e6, 1e6};

  s_page page() const;  // in inches: the one that DEVICE has given, else that which is drawn on
  bool is_blank() const { return m_is_blank; }
  // DEVICE has given the next page, be it like that which is drawn on.
  bool is_outdated() const { return m_is_resized && !m_is_blank; }

  const int m_units_per_inch;
  s_page m_page;         // that is in the file, in inches
  int m_page_count = 0;  // begun in the file
  c_file_unit m_unit;

private:
  s_page next() const;
  void open_file();
  void forget_file();
  void start_page();
  void resize();
  void declare_unit(bool is_metric);
  void measure(const s_page& page);

  const unsigned m_line_width;
  s_page m_next;              // as DEVICE has given it
  bool m_is_metric = false;   // the unit of m_next: centimetres, else inches
  bool m_keeps_size = false, m_keeps_offset = false;  // when the unit changes
  bool m_gives_size = false;  // the call of DEVICE that is being carried out
  bool m_is_resized = false;  // m_next is newer than the last page that was begun
  bool m_is_named = false;    // by DEVICE, since something was drawn
  bool m_is_blank = true;     // nothing is drawn on the page, which isn't in the file yet
  s_rgb m_paper{255, 255, 255};
  int64_t m_drawing_start = 0;  // where the file stood before the drawing that is being made
  std::string m_file;  // the name of the last one opened
  bool m_has_warned[2] = {};  // that this one is still open, though DEVICE has named it once more, or another
  std::string m_kept;  // the name of one that has ended by itself: nothing takes its place before the program says so
};

class c_page_device : public c_file_device {
public:
  void set_defaults() override { c_file_device::set_defaults(220, 350); }
  void line_dev(double x0, double y0, double x1, double y1) override;
  void fill_dev(const double* x, const double* y) override;
  void polyfill_dev(int n, const double* x, const double* y) override;
  void put_image(const s_image& image) override;
  void set_line_style(int style) override;
  void set_line_thick(double thick) override;

protected:
  // The operators of the language, with the blanks around them.
  struct s_words {
    const char *path, *lone_path, *move, *line, *lone_line, *stroke;
    const char *last_corner, *fill;  // of a cell, of a polygon
    const char *dash, *width, *fill_color, *box;
    bool top_first;  // the order of an image's rows
  };
  c_page_device(const char* name, const s_words& words) : c_file_device(name, 2540, 80), m_words(words) {}

  void path_begins() override;
  void path_ends() override;
  void paint_box(s_rgb color, int x, int y, int width, int height) override;
  // Colours and styles may not change within a path, and what has been drawn keeps its look.
  void interrupt_path();
  void put_color(s_rgb color, const char* end);
  void put_polygon(int n, const double* x, const double* y, const char* last_line, const char* end);

  // An image as it is drawn: its columns and rows fill the box.
  struct s_picture {
    int x, y, width, height, columns, rows;
    bool is_grey;  // one byte for each pixel, else three
  };
  virtual void begin_image(const s_picture& picture) = 0;
  virtual void end_image() = 0;
  static constexpr int hex_bytes = 36;  // on a line

private:
  void put_row(const uint8_t* bytes, int n);
  void split_path(bool goes_on);

  const s_words& m_words;
  int m_before_x = 0, m_before_y = 0, m_last_x = -1, m_last_y = -1;  // the last line
  int m_first_x = 0, m_first_y = 0, m_second_x = 0, m_second_y = 0;  // where the curve has begun
  int m_lines = 0;  // in the open path
};

}  // namespace tq
