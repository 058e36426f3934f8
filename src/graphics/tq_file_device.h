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
  void close() override;
  void param(e_key key, c_data* value) override;
  void erase(int color, e_erase mode) override;

protected:
  c_file_device(const char* name, int units_per_inch);
  void set_defaults(int char_width, int char_height);

  // Opens the file for the page as it is now. False when it is open already.
  bool open_file(unsigned line_width);
  virtual void end_file() = 0;                   // what completes its text
  virtual void next_page() = 0;                  // refused where there is only one
  virtual void paint_box(s_rgb color, int x, int y, int width, int height) = 0;

  // Each piece of text stays whole: where it doesn't fit the line any more, the line ends before it.
  void put(const char* piece) { m_unit.write(piece); }
  void put(const std::string& piece) { m_unit.write(piece); }
  void put(int64_t number) { m_unit.write(std::to_string(number)); }
  void put(int number) { put(int64_t(number)); }
  void put(double number) { m_unit.write(text(number)); }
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
  std::string help_page(const std::string& mode) const;

  // Lines that lead further out are cut there: the programs that read the files fail for large numbers.
  static constexpr s_box reach{-1e6, -1e6, 1e6, 1e6};

  struct s_page {
    int landscape = 0, encapsulated = 0;
    int inches = 1;  // unit of the other four; else centimetres
    double xsize = 7, ysize = 5, xoffset = 0.75, yoffset = 5;
  };
  const s_page& page() const { return m_unit.is_open() ? m_page : m_next; }

  const int m_units_per_inch;
  int64_t m_page_start = 0;  // position in the file before anything is drawn on the page
  s_page m_next;             // for the next file
  c_file_unit m_unit;

private:
  double page_value(const c_data* value);
  void measure_page();

  s_page m_page;              // of the open file, in inches
  bool m_is_colored = false;  // the empty page, by ERASE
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
  c_page_device(const char* name, const s_words& words) : c_file_device(name, 2540), m_words(words) {}

  void path_begins() override;
  void path_ends() override;
  void next_page() override;
  void paint_box(s_rgb color, int x, int y, int width, int height) override;
  virtual void begin_page() = 0;
  virtual void end_page() = 0;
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

  int m_page_count = 0;

private:
  void put_row(const uint8_t* bytes, int n);
  void split_path(bool goes_on);

  const s_words& m_words;
  int m_before_x = 0, m_before_y = 0, m_last_x = -1, m_last_y = -1;  // the last line
  int m_lines = 0;  // in the open path
};

}  // namespace tq
