// Windows show an image, which the toolkit and the X server copy to the screen whenever they need to.
#include <FL/Fl.H>

#include <algorithm>
#include <utility>

#include "graphics/tq_graphics.h"
#include "graphics/windows/tq_display.h"
#include "graphics/windows/tq_window.h"
#include "session/tq_session.h"

namespace tq {

static constexpr int least_width = 160, least_height = 120;

std::unique_ptr<c_canvas> make_image(int xsize, int ysize) {
  auto image = std::make_unique<c_image>(std::max(xsize, 1), std::max(ysize, 1));
  const int color = *sysvar<int32_t>("P", "BACKGROUND");
  image->set_color(color & 255, color >> 8 & 255, color >> 16 & 255);
  image->fill_box(0, 0, xsize, ysize);
  return image;
}

c_window_view::c_window_view(c_window* owner, int x, int y, int xsize, int ysize)
    : Fl_Window(x, y, xsize, ysize), owner(owner) {
  box(FL_NO_BOX);
  end();
}

c_window_view::~c_window_view() {
  if (!owner) return;
  owner->m_view = nullptr;
  g_session->graphics->drawables.remove(owner->index);
}

// A user who drags the edge of a window changes its size faster than a large picture can follow. The toolkit draws once
// for all the steps that it has heard of.
void c_window_view::draw() {
  if (!owner) return;
  owner->resize_image(w(), h());
  fl_copy_offscreen(0, 0, w(), h(), owner->shown_image().pixmap(), 0, 0);
}

int c_window_view::handle(int event) {
  // The toolkit closes windows on Escape. That would take the picture away from whoever hits the key.
  if (event == FL_SHORTCUT && Fl::event_key() == FL_Escape) return 1;
  if (owner && owner->m_wait_mode) return owner->point(event);
  if (owner && event == FL_PUSH) owner->m_clicked = Fl::event_button();
  return owner && owner->kind == c_drawable::widget ? Fl_Window::handle(event) : 0;
}

c_window::c_window(int index, int x, int y, int xsize, int ysize, const std::string& title)
    : c_drawable(window, index, make_image(xsize, ysize)) {
  Fl_Group::current(nullptr);
  m_view = new c_window_view(this, x, y, xsize, ysize);
  m_view->copy_label(title.c_str());
  m_view->xclass("TQ");
  let_user_resize();
  m_view->callback([](Fl_Widget* view, void*) {
    if (c_window* const owner = static_cast<c_window_view*>(view)->owner)
      g_session->graphics->drawables.remove(owner->index);
  });
  c_display::show_quietly(m_view);
  // The toolkit leaves room for a title bar at the edges of the screen, even if nobody is there who draws one.
  if (!c_display::has_manager()) XMoveWindow(fl_display, fl_xid(m_view), x, y);
  show_changes();
}

// False until the window is shown and the toolkit has heard of its size.
bool c_window::settle() {
  XWindowAttributes now = {};
  XGetWindowAttributes(fl_display, fl_xid(m_view), &now);
  if (now.map_state != IsViewable || now.width != m_view->w() || now.height != m_view->h()) return false;
  resize_image(now.width, now.height);
  // The toolkit puts the title of a window that is as high as the screen above it.
  const int title = c_display::title_height(m_view);
  int x = 0, y = 0;  // of which the toolkit may not have heard
  Window child;
  XTranslateCoordinates(fl_display, fl_xid(m_view), now.root, 0, 0, &x, &y, &child);
  if (title && y < title) m_view->position(x, title);
  c_display::raise(m_view);
  return true;
}

c_window::c_window(int index, int x, int y, int xsize, int ysize) 
    : c_drawable(widget, index, make_image(xsize, ysize)) {
  m_view = new c_window_view(this, x, y, xsize, ysize);
}

// The toolkit may be busy with the view. That of a widget goes with the base around it.
c_window::~c_window() {
  if (!m_view) return;
  m_view->owner = nullptr;
  if (kind == widget) return;
  m_view->hide();
  Fl::delete_widget(m_view);
}

// The picture goes with the window, so that what is drawn or pointed at later fits it. While nothing is drawn, each
// size is made from the same picture, which stays sharp that way.
void c_window::resize_image(int xsize, int ysize) {
  if (xlen() == xsize && ylen() == ysize) return;
  std::unique_ptr<c_canvas> resized = make_image(xsize, ysize);
  if (!m_drawn || shown_image().is_drawn_on) {
    static_cast<c_image&>(*resized).stretch(shown_image());
    m_drawn = std::move(image);
  } else {
    static_cast<c_image&>(*resized).stretch(static_cast<c_image&>(*m_drawn));
  }
  image = std::move(resized);
  if (*sysvar<int32_t>("D", "WINDOW") == index) g_session->graphics->drawables.select(index);
  shown_image().is_drawn_on = false;
  show_changes();
}

// As the window's background the image also appears where the window is uncovered while the interpreter is busy. The
// server may have made a copy of it, so it is told each time.
void c_window::show_changes() {
  if (!m_view || !m_view->shown()) return;
  const c_image::s_area area = shown_image().take_changes();
  if (area.width <= 0 || area.height <= 0) return;
  XSetWindowBackgroundPixmap(fl_display, fl_xid(m_view), shown_image().pixmap());
  XClearArea(fl_display, fl_xid(m_view), area.x, area.y, area.width, area.height, False);
  XFlush(fl_display);
}

s_pixel c_window::position() const { return {short(m_view->x()), short(m_view->y())}; }

// The toolkit takes the size that a program gives for the only one.
void c_window::let_user_resize() {
  m_view->size_range(std::min(m_view->w(), least_width), std::min(m_view->h(), least_height));
}

// Where the program gives another size, the picture stays as large as it was drawn.
void c_window::place(int x, int y, int xsize, int ysize, const std::string& title) {
  if (!title.empty()) m_view->copy_label(title.c_str());
  m_view->resize(x, std::max(y, c_display::title_height(m_view)), xsize, ysize);  // the title stays on the screen
  let_user_resize();
  std::unique_ptr<c_canvas> resized = make_image(xsize, ysize);
  const c_canvas& drawn = m_drawn && !shown_image().is_drawn_on ? *m_drawn : *image;
  resized->copy(drawn, 0, 0, std::min(xsize, drawn.width()), std::min(ysize, drawn.height()), 0, 0);
  image = std::move(resized);
  show_changes();
}

void c_window::stack(bool on_top) {
  (on_top ? XMapRaised : XLowerWindow)(fl_display, fl_xid(m_view));  // also from an icon
  if (on_top) c_display::raise(m_view);
}

void c_window::show_cursor(bool on, int x, int y) {
  m_view->cursor(on ? FL_CURSOR_CROSS : FL_CURSOR_DEFAULT);
  const bool is_visible = m_view->shown() && m_view->visible_r();
  if (on && x >= 0 && y >= 0 && is_visible) XWarpPointer(fl_display, None, fl_xid(m_view), 0, 0, 0, 0, x, y);
}

void c_window::begin_wait(int mode) {
  m_wait_mode = mode;
  m_pointer = {};
  const int clicked = std::exchange(m_clicked, 0);
  if (!mode) find_pointer(clicked);
}

// Without a wait: where the pointer is, and the button that was clicked or is held.
void c_window::find_pointer(int clicked) {
  Window root, child;
  int root_x, root_y, x = 0, y = 0;
  unsigned state = 0;
  XQueryPointer(fl_display, fl_xid(m_view), &root, &child, &root_x, &root_y, &x, &y, &state);
  const int held = state & Button1Mask ? 1 : state & Button2Mask ? 2 : state & Button3Mask ? 3 : 0;
  m_pointer = {true, x, m_view->h() - y - 1, clicked ? clicked : held};
}

// An event while the pointer is waited for. What comes after the one that ends the wait is left alone.
bool c_window::point(int event) {
  enum { wait = 1, change = 2, down = 3, up = 4 };
  const auto ends = [this](std::initializer_list<int> modes) {
    return std::find(modes.begin(), modes.end(), m_wait_mode) != modes.end();
  };
  bool is_known = true;
  switch (event) {
    case FL_PUSH: m_pointer.is_done = ends({wait, change, down}); break;
    case FL_RELEASE: m_pointer.is_done = ends({change, up}); break;
    case FL_DRAG: case FL_MOVE: m_pointer.is_done = ends({change}); break;
    case FL_KEYDOWN:  // but not Shift, Ctrl or Alt
      m_pointer.is_done = Fl::event_key() < FL_Shift_L || Fl::event_key() > FL_Alt_R;
      break;
    case FL_SHOW: break;
    default: is_known = false;
  }
  if (is_known) {
    m_pointer.x = Fl::event_x();
    m_pointer.y = m_view->h() - Fl::event_y() - 1;
    if (event != FL_KEYDOWN) m_pointer.button = event == FL_MOVE ? 0 : Fl::event_button();
  }
  if (m_pointer.is_done) m_wait_mode = 0;
  return is_known;
}

}  // namespace tq
