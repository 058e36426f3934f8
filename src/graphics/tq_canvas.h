// An off-screen image that the X device draws into: what a window shows, or a pixmap. Implemented where the window
// system is known.
#pragma once
#include <string>

namespace tq {

struct s_pixel {
  short x, y;  // column, and row from the top
};

class c_canvas {
public:
  virtual ~c_canvas() = default;
  int width() const { return m_width; }
  int height() const { return m_height; }

  virtual void set_color(int red, int green, int blue) = 0;
  virtual void set_function(int function) = 0;  // how X combines what is drawn with what is there, 0 to 15
  virtual void set_line(int width, const std::string& dashes) = 0;  // lengths of dashes and gaps, in pixels

  virtual void draw_lines(const s_pixel* points, int n) = 0;  // from each to the next
  virtual void fill_polygon(const s_pixel* points, int n) = 0;
  virtual void fill_box(int x, int y, int width, int height) = 0;
  // Pixels are red, green and blue bytes, rows from the top. The box lies inside the image.
  virtual void put_pixels(int x, int y, int width, int height, const unsigned char* pixels, int channel = 0) = 0;
  virtual void get_pixels(int x, int y, int width, int height, unsigned char* pixels) const = 0;
  virtual void copy(const c_canvas& from, int from_x, int from_y, int width, int height, int x, int y) = 0;

protected:
  int m_width = 0, m_height = 0;
};

}  // namespace tq
