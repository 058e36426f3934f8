// An off-screen image on the X server, with a drawing context of its own, so that dashes and raster operations never
// reach the toolkit's widgets.
#pragma once
#include <FL/x.H>

#include "graphics/tq_canvas.h"

namespace tq {

class c_image : public c_canvas {
public:
  c_image(int width, int height);  // error 124 where the server can't hold it; the contents are not set
  ~c_image() override;
  c_image(const c_image&) = delete;

  void set_color(int red, int green, int blue) override;
  void set_function(int function) override;
  void set_line(int width, const std::string& dashes) override;
  void draw_lines(const s_pixel* points, int n) override;
  void fill_polygon(const s_pixel* points, int n) override;
  void fill_box(int x, int y, int width, int height) override;
  void put_pixels(int x, int y, int width, int height, const unsigned char* pixels, int channel) override;
  void get_pixels(int x, int y, int width, int height, unsigned char* pixels) const override;
  void copy(const c_canvas& from, int from_x, int from_y, int width, int height, int x, int y) override;

  void stretch(const c_image& from);  // its picture, in the size of this one

  Pixmap pixmap() const { return m_pixmap; }
  bool is_drawn_on = false;
  // Where something was drawn since the last call.
  struct s_area { int x, y, width, height; };
  s_area take_changes();

private:
  void read(int x, int y, int width, int height, unsigned char* pixels) const;
  void change(int x0, int y0, int x1, int y1);
  void change(const s_pixel* points, int n, int margin);

  Pixmap m_pixmap;
  GC m_gc;
  int m_function = GXcopy;
  int m_line_width = 0;
  int m_x0, m_y0, m_x1, m_y1;  // changed
};

}  // namespace tq
