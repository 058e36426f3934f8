// POLYFILL: fills a polygon.
#include "builtins/graphics/tq_drawing_call.h"
#include "builtins/tq_args.h"

namespace tq {

// Fills the polygon through the given points; each argument must be an array, which is checked
// before read_points takes them.
TQ_KEYWORDS(sp_polyfill, color, continue, data, device, linestyle, noclip, normal, t3d, thick);

void sp_polyfill(const s_arg& a) {
  c_drawing_call call(a);
  call.read_pen();
  for (int i = 0; i < a.count; ++i) a.args[i]->check_array(s_arg::pos(i));
  call.read_points(0);
  call.set_pen();
  call.draw(&c_plot_data::polyfill);
}

}  // namespace tq
