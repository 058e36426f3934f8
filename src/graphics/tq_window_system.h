// The window system as the rest of the system sees it. What knows the toolkit lies in a library of its own, which is
// loaded when the display is opened: who draws no window starts without it.
#pragma once
#include <poll.h>
#include <memory>
#include <string>
#include <vector>
#include "graphics/tq_widget_view.h"

namespace tq {

class c_console;
class c_drawable;

class c_window_system {
public:
  // Opens the display at the first call. Error 41 where there is none, or where it was lost.
  static c_window_system& open();
  // Null as long as it isn't open, and once it is lost.
  static c_window_system* get();

  const int screen_width, screen_height;

  virtual ~c_window_system() = default;
  virtual bool is_lost() const = 0;
  virtual std::string describe() const = 0;  // display and server, in lines, for HELP

  virtual std::shared_ptr<c_drawable> make_window(int index, int x, int y, int xsize, int ysize,
                                                  const std::string& title) = 0;
  virtual std::shared_ptr<c_drawable> make_pixmap(int index, int xsize, int ysize) = 0;

  // A window for widgets, which tells when the user wants to close it; and the room that a line of text takes on labels
  // and buttons, or in a text widget.
  virtual std::unique_ptr<c_base_view> make_base(const s_area& place, const std::string& title,
                                                 std::function<void()> closed) = 0;
  virtual s_extent measure(const std::string& line, bool in_text = false) = 0;

  virtual c_console& console() = 0;  // opened at the first call
  // Dialogs wait for the answer: the text of the button, or the chosen files.
  virtual std::string ask(const std::string& text, const std::vector<std::string>& buttons) = 0;
  virtual std::vector<std::string> pick_files() = 0;

  // Handles events until one of the channels is ready, or for this long. False once the display is lost.
  virtual bool wait(pollfd* channels, int n, double seconds) = 0;
  // Waits so long for an event, and handles all that have come.
  virtual void refresh(double seconds) = 0;
  // Shows what has changed, and handles no events: none of a program's windows goes while it is at work.
  virtual void paint() = 0;

protected:
  c_window_system(int screen_width, int screen_height) : screen_width(screen_width), screen_height(screen_height) {}
};

}  // namespace tq
