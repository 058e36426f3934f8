// WDELETE, index, ...: closes windows and pixmaps, without an argument the current one.
#include "builtins/tq_args.h"
#include "graphics/tq_graphics.h"
#include "session/tq_session.h"

namespace tq {

void sp_wdelete(const s_arg& a) {
  c_graphics& graphics = *a.session->graphics;
  const auto remove = [&](int index) {
    if (index < 0) throw c_error(err_no_window, 0, index);
    if (graphics.device->m_kind != c_device::screen) throw c_error(err_device_operation);
    graphics.drawables.del_drawable(index);
  };
  if (!a.count) return remove(graphics.drawables.current);
  for (int i = 0; i < a.count; ++i) {
    if (a.args[i]->is_scalar()) a.args[i]->check_num(s_arg::pos(i));
    remove(int_arg(a, i));
  }
}

}  // namespace tq
