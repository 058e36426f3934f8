// The connection to the X display.
#include <FL/Fl.H>
#include <FL/x.H>

#include <algorithm>
#include <utility>

#include "core/tq_clock.h"
#include "core/tq_error.h"
#include "graphics/windows/tq_display.h"

namespace tq {

static bool lost = false;
static bool refused = false;

bool c_display::is_lost() { return lost; }

Display* c_display::connect(const std::string& name) {
  const char* const chosen = name.empty() ? nullptr : name.c_str();
  Display* const display = XOpenDisplay(chosen);
  if (!display) {
    const std::string tried = XDisplayName(chosen);
    throw c_error(err_can_not_open_display, tried.empty() ? "DISPLAY is not set, SET_PLOT names other devices" : tried);
  }
  XSetIOErrorExitHandler(display, [](Display*, void*) {}, nullptr);
  return display;
}

// The toolkit's own way to open a display ends the process when there is none, and Xlib's own handlers end it at the
// first error.
void c_display::open(const std::string& name) {
  XSetErrorHandler([](Display*, XErrorEvent*) {
    refused = true;
    return 0;
  });
  XSetIOErrorHandler([](Display*) {
    lost = true;
    return 0;
  });
  fl_open_display(connect(name));
  Fl::visual(FL_RGB);
  // The toolkit asks for a font called "screen", which hardly any machine has: it shall have a fixed width.
  Fl::set_font(FL_SCREEN, " mono");
  Fl::set_font(FL_SCREEN_BOLD, "Bmono");
}

bool c_display::has_failed() {
  XSync(fl_display, False);
  return std::exchange(refused, false) || lost;
}

bool c_display::wait(pollfd* channels, int n, double seconds) {
  const int64_t start = c_clock::ticks();
  const auto is_ready = [](const pollfd& channel) { return channel.revents != 0; };
  double left = seconds;
  do {
    // Callbacks of the toolkit may wait for the same channels, so they are handed over each time.
    const auto mark = [](FL_SOCKET, void* channel) { static_cast<pollfd*>(channel)->revents = POLLIN; };
    for (int i = 0; i < n; ++i)
      if (channels[i].fd >= 0) Fl::add_fd(channels[i].fd, FL_READ, mark, &channels[i]);
    Fl::wait(left);
    for (int i = 0; i < n; ++i) Fl::remove_fd(channels[i].fd);
    left = seconds - double(c_clock::ticks() - start) * c_clock::ms_cvt;
  } while (!lost && left > 0 && std::none_of(channels, channels + n, is_ready));
  return !lost;
}

}  // namespace tq
