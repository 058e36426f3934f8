// OPLOT: another curve into the last plot.
#include "builtins/graphics/tq_drawing_call.h"

namespace tq {

TQ_KEYWORDS(sp_oplot, color, linestyle, max_value, min_value, noclip, polar, psym, symsize, t3d, thick, zvalue);

void sp_oplot(const s_arg& a) {
  c_drawing_call call(a);
  call.read_pen();
  call.read_symbol();
  call.read_zvalue();
  call.read_curve();
  call.set_pen();
  call.draw(&c_plot_data::oplot);
}

}  // namespace tq
