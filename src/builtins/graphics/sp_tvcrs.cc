// TVCRS: shows, hides or moves the pointer of the current window.
#include "builtins/tq_args.h"
#include "graphics/tq_graphics.h"
#include "session/tq_session.h"

namespace tq {

void sp_tvcrs(const s_arg& a) {
  const int given[] = {int_arg(a, 0, 0), int_arg(a, 1, -1)};
  c_device& device = *a.session->graphics->device;
  device.prepare();
  if (a.count == 2) device.show_cursor(1, given[0], given[1]);
  else device.show_cursor(given[0] != 0, -1, -1);
}

}  // namespace tq
