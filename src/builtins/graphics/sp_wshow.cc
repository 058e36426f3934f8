// WSHOW, index, show: puts a window in front of all others, or behind them.
#include "builtins/tq_args.h"
#include "graphics/tq_graphics.h"
#include "session/tq_session.h"

namespace tq {

TQ_KEYWORDS(sp_wshow, icon);

void sp_wshow(const s_arg& a) {
  c_graphics& graphics = *a.session->graphics;
  if (graphics.device->m_kind != c_device::screen) throw c_error(err_device_operation);
  c_drawables::setup();
  const int index = a.count ? int_arg(a, 0) : graphics.drawables.current, show = a.count > 1 ? int_arg(a, 1) : 1;
  if (index < 0) throw c_error(err_range, s_arg::pos(0));
  if (index > 31) return;
  c_drawable* const drawable = graphics.drawables.get(index);
  if (!drawable) throw c_error(err_internal, "(there is no window " + std::to_string(index) + ")");
  if (drawable->kind == c_drawable::window) drawable->stack(show);
  c_drawables::refresh(0);
}

}  // namespace tq
