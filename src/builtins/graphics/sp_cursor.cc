// CURSOR, x, y, wait: waits for the pointer on the current window and tells where it is.
#include <algorithm>

#include "builtins/tq_args.h"
#include "graphics/tq_graphics.h"
#include "session/tq_session.h"

namespace tq {

// Shows the pointer, waits for it in one of five modes and stores its position in the first two
// arguments. The mode comes from a keyword or from the third argument.
TQ_KEYWORDS(sp_cursor, change, data, device, down, normal, nowait, up, wait);

void sp_cursor(const s_arg& a) {
  for (int i = 0; i < 2; ++i) check_target(a, i);
  const int modes[] = {k_nowait, k_wait, k_change, k_down, k_up};
  const int wait = chosen_key(a, {k_nowait, k_wait, k_change, k_down, k_up});
  const int system = chosen_key(a, {k_device, k_normal, k_data});
  // The place in the list is the number of the mode, so /down is 3; the order of modes must not
  // change.
  int mode = wait < 0 ? 2 : int(std::find(modes, modes + 5, wait) - modes);
  if (a.count > 2) {
    const int wanted = int_arg(a, 2);
    // A keyword and the argument may be given together if they agree, such as /down with 3.
    if (wait >= 0 && mode != wanted)
      throw c_error(err_keyword_combination, upper((*a.key_names)[wait]) + " and argument 3");
    mode = wanted;
  }
  c_device& device = *a.session->graphics->device;
  device.init();
  device.show_cursor(1, -1, -1);
  int x = 0, y = 0;
  device.cursor(x, y, mode);
  if (system == k_data) throw c_error(err_not_implemented, "/data");

  c_data places[2];
  if (system == k_device) {
    places[0].set_i4(x);
    places[1].set_i4(y);
  } else {
    // Dividing by the size less 1 makes the last pixel exactly 1: in a width of 640, x = 639 gives
    // 1.
    places[0].set_f8(double(x) / (device.m_x_size - 1));
    places[1].set_f8(double(y) / (device.m_y_size - 1));
  }
  s_arg::put({{a.args[0], &places[0]}, {a.args[1], &places[1]}});
}

}  // namespace tq
