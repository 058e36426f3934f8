// WSET, index: draws on this window or pixmap from now on. Window 0 is opened if need be; -1 means the oldest one.
#include "builtins/tq_args.h"
#include "graphics/tq_graphics.h"
#include "session/tq_session.h"

namespace tq {

void sp_wset(const s_arg& a) {
  const int index = a.count ? int_arg(a, 0) : 0;
  if (index < -1) throw c_error(err_no_window, 0, index);
  c_graphics& graphics = *a.session->graphics;
  if (graphics.device->m_kind != c_device::screen) throw c_error(err_device_operation);
  graphics.drawables.set_window(index);
}

}  // namespace tq
