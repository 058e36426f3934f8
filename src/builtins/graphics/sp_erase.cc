// ERASE, color: fills the drawing surface with one colour.
#include "builtins/graphics/tq_drawing_call.h"
#include "builtins/tq_args.h"

namespace tq {

TQ_KEYWORDS(sp_erase, color);

void sp_erase(const s_arg& a) {
  const c_drawing_call call(a);
  const int color = int_key(a, k_color, a.count ? int_arg(a, 0) : *sysvar<int32_t>("P", "BACKGROUND"));
  call.device.init();
  call.device.erase(color_bits(color), c_device::ERASE_ALL);
  call.device.fini();
  call.plot.m_view = {};
}

}  // namespace tq
