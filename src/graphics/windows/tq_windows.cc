// What the library of windows offers to the rest of the system.
#include <FL/Fl.H>
#include <FL/x.H>

#include "graphics/tq_window_system.h"
#include "graphics/windows/tq_console_window.h"
#include "graphics/windows/tq_dialogs.h"
#include "graphics/windows/tq_display.h"
#include "graphics/windows/tq_widget_views.h"
#include "graphics/windows/tq_window.h"

namespace tq {

// Turns the calls of the system into windows, pixmaps, widget bases and dialogs of the toolkit on
// one X display. Most methods only build an object or pass the call on. The display has to be open
// before an object of this class is made, as the constructor already asks for the size of the
// screen.
class c_windows : public c_window_system {
public:
  c_windows() : c_window_system(Fl::w(), Fl::h()) {}
  bool is_lost() const override { return c_display::is_lost(); }

  std::string describe() const override {
    // Protocol version 11 with revision 0 gives "Server: X11.0".
    return "Display name: " + std::string(DisplayString(fl_display)) + "\nServer: X" +
           std::to_string(ProtocolVersion(fl_display)) + "." + std::to_string(ProtocolRevision(fl_display)) + " " +
           ServerVendor(fl_display) + " " + std::to_string(VendorRelease(fl_display)) + "\n";
  }

  std::shared_ptr<c_drawable> make_window(int index, int x, int y, int xsize, int ysize,
                                          const std::string& title) override {
    return std::make_shared<c_window>(index, x, y, xsize, ysize, title);
  }

  // A plain drawable without a view, so it has an image but no place on the screen.
  std::shared_ptr<c_drawable> make_pixmap(int index, int xsize, int ysize) override {
    return std::make_shared<c_drawable>(c_drawable::pixmap, index, make_image(xsize, ysize));
  }

  std::unique_ptr<c_base_view> make_base(const s_area& place, const std::string& title,
                                         std::function<void()> closed) override {
    return std::make_unique<c_fltk_base>(place, title, std::move(closed));
  }
  // Without tq:: the name would find this method again, which would call itself without end.
  s_extent measure(const std::string& line, bool in_text) override { return tq::measure(line, in_text); }

  c_console& console() override {
    static c_console_window* const console = new c_console_window;  // until the process ends
    return *console;
  }

  std::string ask(const std::string& text, const std::vector<std::string>& buttons) override {
    return tq::ask(text, buttons);
  }
  std::vector<std::string> pick_files() override { return tq::pick_files(); }

  bool wait(pollfd* channels, int n, double seconds) override { return c_display::wait(channels, n, seconds); }

  void refresh(double seconds) override {
    Fl::wait(seconds);
    // Handles what else is pending without waiting, until a round finds nothing. The display is
    // checked before each round, as it may get lost in the one before.
    while (!is_lost() && Fl::wait(0) > 0) {}
  }
  // Draws what is due, but handles no events.
  void paint() override { Fl::flush(); }
};

}  // namespace tq

// C linkage keeps the name plain, for a lookup at run time.
extern "C" tq::c_window_system* tq_open_windows(const std::string& display) {
  tq::c_display::open(display);
  return new tq::c_windows;
}
