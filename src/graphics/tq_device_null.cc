// The device NULL, on which drawings leave no trace.
#include "graphics/tq_device.h"

namespace tq {

// The drawing calls end in empty bodies, so nothing is clipped, converted or kept. get_image is
// the one that writes to its caller's memory.
class c_device_null : public c_device {
public:
  c_device_null() : c_device("NULL", memory) {}
  std::string help() override { return "Current graphics device: NULL\n"; }
  void set_defaults() override { c_device::set_defaults(s_defaults()); }
  void param(e_key, c_data*) override {}
  void erase(int, e_erase) override {}
  void line_dev(double, double, double, double) override {}
  void fill_dev(const double*, const double*) override {}
  void polyfill_dev(int, const double*, const double*) override {}
  void put_image(const s_image&) override {}
  void set_color(int, int) override {}
  void set_line_style(int) override {}
  void set_line_thick(double) override {}
  // An image of it is black.
  void get_image(int, int, int nx, int ny, int true_color, int, uint8_t* out) override {
    // out must hold nx * ny bytes, or three times as many with true_color: 10 by 4 pixels clear 40
    // or 120.
    std::memset(out, 0, size_t(true_color ? 3 : 1) * nx * ny);
  }
  // Returns at once, with x and y as the caller left them.
  void cursor(int&, int&, int) override {}
  void show_cursor(int, int, int) override {}
};

static const c_device_of<c_device_null> known("NULL");

}  // namespace tq
