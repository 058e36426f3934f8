// The registry of windows and pixmaps, as far as it needs the display.
#include <algorithm>

#include "core/tq_clock.h"
#include "graphics/tq_graphics.h"
#include "graphics/tq_window_system.h"

namespace tq {

const c_drawable::s_pointer& c_drawable::pointer() const { throw c_error(err_device_operation); }
void c_drawable::begin_wait(int) { throw c_error(err_device_operation); }
void c_drawable::show_cursor(bool, int, int) {}

void c_drawables::setup() { c_window_system::open(); }

void c_drawables::refresh(double seconds) {
  if (c_window_system* const windows = c_window_system::get()) windows->refresh(seconds);
}

c_drawable* c_drawables::get() {
  if (current < 0 || !c_window_system::get()) set_window(0);  // refused, when the display was lost
  if (c_drawable* const drawable = get(current)) return drawable;
  throw c_error(err_no_window, 0, 0);  // the user has closed it at once
}

static void check_size(int xsize, int ysize) {
  if (xsize < 1 || ysize < 1 || xsize > 32767 || ysize > 32767) throw c_error(err_range);
}

void c_drawables::add_window(int index, int x, int y, int xsize, int ysize, const std::string& title) {
  check_size(xsize, ysize);
  c_drawable* const there = get(index);
  if (!there) {
    const std::string name = title.empty() ? "TQ" + std::to_string(index) : title;
    list.push_back(c_window_system::open().make_window(index, x, y, xsize, ysize, name));
  } else if (there->kind == c_drawable::window) {
    there->place(x, y, xsize, ysize, title);
  }
  select(index);
  refresh(0);
  if (there) return;
  // What is drawn next shall fit the size that the window manager gives. That can take a while, and the user may close
  // the window meanwhile.
  const int64_t start = c_clock::ticks();
  while (c_drawable* const window = c_window_system::get() ? get(index) : nullptr) {
    if (window->settle() || double(c_clock::ticks() - start) * c_clock::ms_cvt > 0.5) return;
    refresh(0.01);
  }
}

void c_drawables::add_pixmap(int index, int xsize, int ysize) {
  check_size(xsize, ysize);
  if (!get(index)) list.push_back(c_window_system::open().make_pixmap(index, xsize, ysize));
  select(index);
}

void c_drawables::set_window(int index) {
  const c_window_system& windows = c_window_system::open();
  if (index < 0) index = list.empty() ? 0 : list.front()->index;
  if (get(index)) select(index);
  else if (index) throw c_error(err_no_window, 0, index);
  else add_window(0, windows.screen_width - 648, 0, 640, 512, "");
}

void c_drawables::del_drawable(int index) {
  if (!get(index)) throw c_error(err_no_window, 0, index);
  remove(index);
  refresh(0);
}

}  // namespace tq
