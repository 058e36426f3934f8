// Windows of the X device, and the drawing areas of widgets.
#pragma once
#include <FL/Fl_Window.H>

#include <memory>
#include <string>

#include "graphics/tq_drawable.h"
#include "graphics/windows/tq_image.h"

namespace tq {

// An image in the background colour.
std::unique_ptr<c_canvas> make_image(int xsize, int ysize);

class c_window;

// What the toolkit knows of a window: a place on the screen that shows the image.
class c_window_view : public Fl_Window {
public:
  c_window_view(c_window* owner, int x, int y, int xsize, int ysize);
  ~c_window_view() override;
  c_window* owner;  // null once the drawable is gone

protected:
  void draw() override;
  int handle(int event) override;
};

class c_window : public c_drawable {
public:
  // A window of its own.
  c_window(int index, int x, int y, int xsize, int ysize, const std::string& title);
  // The drawing area of a widget, within the toolkit's current group, which owns the view.
  c_window(int index, int x, int y, int xsize, int ysize);
  ~c_window() override;

  void show_changes() override;
  s_pixel position() const override;
  void place(int x, int y, int xsize, int ysize, const std::string& title) override;
  void stack(bool on_top) override;
  bool settle() override;
  void show_cursor(bool on, int x, int y) override;
  void begin_wait(int mode) override;
  const s_pointer& pointer() const override { return m_pointer; }

private:
  friend class c_window_view;
  c_image& shown_image() const { return static_cast<c_image&>(*image); }
  void resize_image(int xsize, int ysize);
  void let_user_resize();
  bool point(int event);
  void find_pointer(int clicked);

  c_window_view* m_view;
  std::unique_ptr<c_canvas> m_drawn;  // the picture before the window got the size that it has
  s_pointer m_pointer;
  int m_wait_mode = 0;  // none
  int m_clicked = 0;    // the button, since the last wait
};

}  // namespace tq
