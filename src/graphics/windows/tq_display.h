// The connection to the X display, shared with the toolkit. A request that fails, or a display that goes away, never
// ends the process.
#pragma once
#include <poll.h>
#include <string>

struct _XDisplay;  // Display in the headers of X
class Fl_Window;

namespace tq {

class c_display {
public:
  static void open(const std::string& name);  // error 41
  static _XDisplay* connect(const std::string& name);  // another connection; error 41
  static bool is_lost();
  // Serves the windows until one of the channels is ready, or for this long. False once the display is lost.
  static bool wait(pollfd* channels, int n, double seconds);
  // Whether the server has refused a request since the last call. Asks it, which takes a while.
  static bool has_failed();

  static bool has_manager();  // of windows
  static int title_height(const Fl_Window* window);  // of the bar that the manager has put above it

  // What window managers refuse to programs while the user types elsewhere.
  static void show_quietly(Fl_Window* window);  // a new one, which leaves the keyboard where it is
  static void show_dialog(Fl_Window* window);   // a new one, which managers of tiles let float
  static void raise(const Fl_Window* window);   // above the others
  static unsigned long active();                // the window that has the keyboard, of any program; 0 for none
  static void activate(unsigned long window);   // above the others, with the keyboard
};

}  // namespace tq
