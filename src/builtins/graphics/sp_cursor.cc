// CURSOR, x, y, wait: waits for the pointer on the current window and tells where it is.
#include "graphics/tq_graphics.h"
#include "session/tq_system.h"

namespace tq {

TQ_KEYWORDS(sp_cursor, change, data, device, down, normal, nowait, up, wait);

// The place in the list of the last keyword that is set, or `otherwise`. Only one may be.
static int chosen(const s_arg& a, std::initializer_list<int> keys, int otherwise) {
  int place = 0, found = -1;
  for (const int key : keys) {
    if (a.key_set(key)) {
      if (found >= 0) throw c_error(err_keyword_combination, "");
      found = place;
    }
    ++place;
  }
  return found < 0 ? otherwise : found;
}

void sp_cursor(const s_arg& a) {
  int mode = chosen(a, {k_nowait, k_wait, k_change, k_down, k_up}, -1);
  enum { in_device, in_normal, in_data };
  const int system = chosen(a, {k_device, k_normal, k_data}, in_normal);
  if (a.count > 2) {
    a.args[2]->check_scalar(s_arg::pos(2));
    const int wanted = a.args[2]->cvt_i4();
    if (mode >= 0 && mode != wanted) throw c_error(err_keyword_combination, "");
    mode = wanted;
  } else if (mode < 0) {
    mode = 2;  // any change
  }
  c_device& device = *a.session->graphics->device;
  device.init();
  device.show_cursor(1, -1, -1);
  int x = 0, y = 0;
  device.cursor(x, y, mode);
  if (system == in_data) throw c_error(err_not_implemented, "/data");

  c_data places[2];
  if (system == in_device) {
    places[0].set_i4(x);
    places[1].set_i4(y);
  } else {
    places[0].set_f8(double(x) / (device.m_x_size - 1));
    places[1].set_f8(double(y) / (device.m_y_size - 1));
  }
  s_arg::put({{a.args[0], &places[0]}, {a.args[1], &places[1]}});
}

}  // namespace tq
