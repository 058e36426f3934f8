// ERASE, color: fills the drawing surface with one colour.
#include "builtins/graphics/tq_frame.h"

namespace tq {

TQ_KEYWORDS(sp_erase, color);

void sp_erase(const s_arg& a) {
  const c_drawing_call call(a);
  if (!call.is_ready) return;
  int color = *sysvar<int32_t>("P", "BACKGROUND");
  if (a.count) {
    a.args[0]->check_scalar(s_arg::pos(0));
    color = a.args[0]->cvt_i4();
  }
  call.keys.read("color", color);
  call.device.init();
  call.device.erase(color, c_device::ERASE_ALL);
  call.device.fini();
}

}  // namespace tq
