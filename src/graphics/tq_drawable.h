// The windows and pixmaps of the X device, by the numbers that WINDOW, WSET and !D.WINDOW use. No window toolkit here:
// what knows it stands in graphics/windows, where the classes behind c_drawable are.
//
// Every drawable is an off-screen image that the X device draws into at once. A window only shows its image: no drawing
// routine is run again when it is uncovered or redrawn, and what is read back comes from the image.
// Interpreter thread only.
#pragma once
#include <memory>
#include <string>
#include <vector>
#include "graphics/tq_canvas.h"
#include "graphics/tq_plot.h"

namespace tq {

class c_drawable {
public:
  enum e_kind { window = 0, pixmap = 1, widget = 2 };  // widget: the drawing area of a draw widget

  const e_kind kind;
  const int index;
  std::unique_ptr<c_canvas> image;
  c_plot_data plot;

  c_drawable(e_kind kind, int index, std::unique_ptr<c_canvas> image)
      : kind(kind), index(index), image(std::move(image)) {}
  virtual ~c_drawable() = default;
  int xlen() const { return image->width(); }
  int ylen() const { return image->height(); }

  // What only windows do.
  virtual void show_changes() {}  // on the screen, what was drawn since the last call
  virtual s_pixel position() const { return {0, 0}; }  // on the screen, of the upper left corner
  virtual void place(int x, int y, int xsize, int ysize, const std::string& title) {}
  virtual void stack(bool on_top) {}
  virtual bool settle() { return true; }  // once the window manager has shown it: takes its size, puts it on top
  virtual void show_cursor(bool on, int x, int y);  // the pointer goes to this pixel, unless it is negative

  // The wait for the pointer, in one of CURSOR's modes. It ends with the first event that the mode waits for, and
  // mode 0 at once.
  struct s_pointer {
    bool is_done;
    int x, y;    // from the lower left corner
    int button;  // 1 left, 2 middle, 3 right, 0 none
  };
  virtual void begin_wait(int mode);
  virtual const s_pointer& pointer() const;
};

// The registry. Drawables live as long as their entry or the widget that shows them.
class c_drawables {
public:
  std::vector<std::shared_ptr<c_drawable>> list;  // in the order of their creation
  int current = -1;  // index of the one that is drawn on; -1: none

  int find(int index) const;  // its place in the list, or -1
  c_drawable* get(int index) const;  // null when there is none
  void select(int index);  // makes it the current one and tells !D
  void remove(int index);  // the highest index left becomes current, where it was

  // ---- in graphics/windows ----
  c_drawable* get();  // the current one; opens the display and window 0 when there is none
  void add_window(int index, int x, int y, int xsize, int ysize, const std::string& title);
  void add_pixmap(int index, int xsize, int ysize);
  void set_window(int index);    // WSET
  void del_drawable(int index);  // WDELETE

  static void setup();                  // opens the display, once; error 41
  static void refresh(double seconds);  // waits so long for events and handles them; nothing before setup
};

}  // namespace tq
