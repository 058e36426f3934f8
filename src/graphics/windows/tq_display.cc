// The connection to the X display.
#include <FL/Fl.H>
#include <FL/fl_ask.H>
#include <FL/x.H>
#include <X11/Xatom.h>
#include <dlfcn.h>

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <utility>
#include <vector>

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
    throw c_error(err_can_not_open_display,
                  tried.empty() ? "DISPLAY is not set; set_plot, 'pdf' draws into a file" : tried);
  }
  XSetIOErrorExitHandler(display, [](Display*, void*) {}, nullptr);
  return display;
}

// The toolkit asks for the number of each of these names by itself, which takes seconds on a distant display. Xlib
// remembers what was asked for at once.
static void fetch_atoms(Display* display) {
  static const char* const names[] = {
      "WM_DELETE_WINDOW", "WM_PROTOCOLS", "_MOTIF_WM_HINTS", "TARGETS", "CLIPBOARD", "TIMESTAMP", "PRIMARY_TIMESTAMP",
      "CLIPBOARD_TIMESTAMP", "XdndAware", "XdndSelection", "XdndEnter", "XdndTypeList", "XdndPosition", "XdndLeave",
      "XdndDrop", "XdndStatus", "XdndActionCopy", "XdndFinished", "text/uri-list", "text/plain;charset=UTF-8",
      "text/plain;charset=utf-8", "text/plain", "TEXT", "COMPOUND_TEXT", "UTF8_STRING", "image/bmp", "image/png",
      "INCR", "_NET_WM_NAME", "_NET_WM_ICON_NAME", "_NET_SUPPORTING_WM_CHECK", "_NET_WM_STATE",
      "_NET_WM_STATE_FULLSCREEN", "_NET_WM_FULLSCREEN_MONITORS", "_NET_WORKAREA", "_NET_WM_ICON",
      "_NET_ACTIVE_WINDOW", "_NET_WM_USER_TIME", "_NET_RESTACK_WINDOW", "_NET_SHOWING_DESKTOP", "WM_LOCALE_NAME",
      "_NET_WM_STATE_HIDDEN", "_NET_WM_STATE_DEMANDS_ATTENTION"};
  Atom atoms[std::size(names)];
  XInternAtoms(display, const_cast<char**>(names), std::size(names), False, atoms);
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
  Display* const display = connect(name);
  fetch_atoms(display);
  fl_open_display(display);
  Fl::visual(FL_RGB);
  // The toolkit asks for a font called "screen", which hardly any machine has: it shall have a fixed width.
  Fl::set_font(FL_SCREEN, " mono");
  Fl::set_font(FL_SCREEN_BOLD, "Bmono");
  fl_message_title_default("TQ");  // managers write "Unnamed Window" where there is none
}

bool c_display::has_failed() {
  XSync(fl_display, False);
  return std::exchange(refused, false) || lost;
}

// What a window manager has noted down about a window, or about the screen.
static std::vector<long> notes(Window window, const char* name) {
  Atom type;
  int size = 0;
  unsigned long n = 0, rest;
  unsigned char* data = nullptr;
  const bool was_refused = refused;
  XGetWindowProperty(fl_display, window, XInternAtom(fl_display, name, False), 0, 64, False, AnyPropertyType, &type,
                     &size, &n, &rest, &data);
  refused = was_refused;  // the window may be gone
  const long* const values = reinterpret_cast<long*>(data);
  const std::vector<long> result(values, values + (size == 32 ? n : 0));
  if (data) XFree(data);
  return result;
}

static bool has_state(Window window, const char* name) {
  const std::vector<long> states = notes(window, "_NET_WM_STATE");
  return std::find(states.begin(), states.end(), long(XInternAtom(fl_display, name, False))) != states.end();
}

int c_display::title_height(const Fl_Window* window) {
  const std::vector<long> frame = notes(fl_xid(window), "_NET_FRAME_EXTENTS");  // left, right, above, below
  return frame.size() == 4 ? int(frame[2]) : 0;
}

bool c_display::has_manager() {
  const std::string name = "WM_S" + std::to_string(fl_screen);
  return XGetSelectionOwner(fl_display, XInternAtom(fl_display, name.c_str(), False)) != None;
}

unsigned long c_display::active() {
  const std::vector<long> window = notes(RootWindow(fl_display, fl_screen), "_NET_ACTIVE_WINDOW");
  return window.empty() ? 0 : window[0];
}

// Whether a new window is seen only if it gets the keyboard.
static bool is_screen_taken() {
  const std::vector<long> desktop = notes(RootWindow(fl_display, fl_screen), "_NET_SHOWING_DESKTOP");
  if (!desktop.empty() && desktop[0]) return true;
  const Window active = c_display::active();
  return active && has_state(active, "_NET_WM_STATE_FULLSCREEN");
}

// Managers read what is noted down about a window when they get it, and the toolkit makes and shows one in one go.
static void show_noted(Fl_Window* window, const char* name, Atom type, long value) {
  const Atom property = XInternAtom(fl_display, name, False);
  XGrabServer(fl_display);
  window->show();
  XChangeProperty(fl_display, fl_xid(window), property, type, 32, PropModeReplace,
                  reinterpret_cast<const unsigned char*>(&value), 1);
  XUngrabServer(fl_display);
  XFlush(fl_display);
}

void c_display::show_quietly(Fl_Window* window) {
  if (is_screen_taken()) window->show();
  else show_noted(window, "_NET_WM_USER_TIME", XA_CARDINAL, 0);  // never used
}

void c_display::show_dialog(Fl_Window* window) {
  const Atom dialog = XInternAtom(fl_display, "_NET_WM_WINDOW_TYPE_DIALOG", False);
  show_noted(window, "_NET_WM_WINDOW_TYPE", XA_ATOM, long(dialog));
}

// Asks as a pager does, which acts for the user.
static void ask_manager(Window window, const char* request, long what = 2, long state = 0) {
  XEvent event = {};
  event.xclient.type = ClientMessage;
  event.xclient.window = window;
  event.xclient.message_type = XInternAtom(fl_display, request, False);
  event.xclient.format = 32;
  event.xclient.data.l[0] = what;
  event.xclient.data.l[1] = state;
  XSendEvent(fl_display, RootWindow(fl_display, fl_screen), False, SubstructureRedirectMask | SubstructureNotifyMask,
             &event);
}

void c_display::raise(const Fl_Window* window) {
  // An icon that stays mapped, or behind another tab: managers show it only with the keyboard.
  XWindowAttributes now = {};
  XGetWindowAttributes(fl_display, fl_xid(window), &now);
  if (now.map_state == IsViewable && has_state(fl_xid(window), "_NET_WM_STATE_HIDDEN")) return activate(fl_xid(window));
  ask_manager(fl_xid(window), "_NET_RESTACK_WINDOW");
  // Managers call the user to a window that did not get the keyboard, GNOME with a message on the screen.
  ask_manager(fl_xid(window), "_NET_WM_STATE", 0, XInternAtom(fl_display, "_NET_WM_STATE_DEMANDS_ATTENTION", False));
}

void c_display::activate(unsigned long window) { ask_manager(window, "_NET_ACTIVE_WINDOW"); }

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

// The toolkit loads fonts for an input method, with 50 questions to the server, even where there is none.
extern "C" __attribute__((visibility("default"))) XFontSet XCreateFontSet(Display* display, const char* names,
                                                                         char*** missing, int* n, char** other) {
  static const auto create = reinterpret_cast<decltype(&XCreateFontSet)>(dlsym(RTLD_NEXT, "XCreateFontSet"));
  const char* const method = std::getenv("XMODIFIERS");
  return method && *method ? create(display, names, missing, n, other) : nullptr;
}
