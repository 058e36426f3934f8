// WINDOW, index: opens a window or pixmap, or moves the window of this index, and draws on it from now on.
#include "builtins/tq_args.h"
#include "graphics/tq_graphics.h"
#include "graphics/tq_window_system.h"
#include "session/tq_session.h"

namespace tq {

TQ_KEYWORDS(sp_window, free, pixmap, retain, title, xpos, xsize, ypos, ysize);

void sp_window(const s_arg& a) {
  c_graphics& graphics = *a.session->graphics;
  if (graphics.device->m_kind != c_device::screen) throw c_error(err_device_operation);
  const c_window_system& system = c_window_system::open();

  const bool is_free = a.key_set(k_free);
  int index = is_free ? 32 : 0;
  while (is_free && graphics.drawables.get(index)) ++index;
  const std::string title = text_key(a, k_title);
  if (a.count && !is_free) {
    index = int_arg(a, 0);
    if (index < 0 || index > 31) throw c_error(err_range, s_arg::pos(0));
  }
  const int xsize = int_key(a, k_xsize, 640), ysize = int_key(a, k_ysize, 512);
  // Windows 0 to 3 lie in the corners of the screen, from the upper right one on; those that are free begin at the left.
  const bool is_right = !(index & 2) == (index < 32);
  const int x = int_key(a, k_xpos, is_right ? system.screen_width - 8 - xsize : 0);
  const int y = int_key(a, k_ypos, index & 1 ? system.screen_height - 8 - ysize : 0);

  if (a.key_set(k_pixmap)) graphics.drawables.add_pixmap(index, xsize, ysize);
  else graphics.drawables.add_window(index, x, y, xsize, ysize, title);
}

}  // namespace tq
