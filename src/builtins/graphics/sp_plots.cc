// PLOTS: lines and symbols through points in data, normal or device coordinates.
#include "builtins/graphics/tq_drawing_call.h"

namespace tq {

TQ_KEYWORDS(sp_plots, color, continue, data, device, linestyle, noclip, normal, psym, symsize, t3d, thick);

void sp_plots(const s_arg& a) {
  c_drawing_call call(a);
  call.read_pen();
  call.read_symbol();
  call.plot.m_continue = a.key_set(k_continue);
  call.read_points(call.plot.m_continue);
  call.set_pen();
  call.draw(&c_plot_data::plots);
}

}  // namespace tq
