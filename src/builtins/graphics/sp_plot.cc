// PLOT: a curve with its axes.
#include <cmath>

#include "builtins/graphics/tq_drawing_call.h"

namespace tq {

// Draws a curve in a new frame. The curve has to be read first, because set_range finds the ranges
// of both axes from its points, and set_frame follows once they are known.
TQ_KEYWORDS(sp_plot, background, charsize, clip, color, data, device, linestyle, noclip, nodata, noerase, normal, polar,
            position, psym, subtitle, symsize, t3d, thick, ticklen, title, TQ_AXIS_KEYWORDS(x),
            TQ_AXIS_KEYWORDS(y, ynozero), TQ_AXIS_KEYWORDS(z), zvalue);

// Without a finite value the axis goes from 0 to 1. Given ticks widen the range themselves.
static void set_range(c_plot_call& call, c_device::e_axis axis, const c_data& v, bool from_zero) {
  double* const range = call.range[axis];
  find_range(v, call.is_log[axis], range);
  for (int i = 0; i < 2; ++i) range[i] = std::isfinite(range[i]) ? range[i] : 0;
  if (call.has_tick_range(axis)) return;
  // A single value gets a range above it: 5 gives 5 to 6, and 1e9 gives 1e9 to 1e9 + 1000, so the
  // ends stay apart for large values too.
  if (range[0] == range[1]) range[1] = range[0] + std::max(1., std::abs(range[0]) * 1e-6);
  // Values from 3 to 8 then start at 0, while -3 to 8 stays. A logarithmic axis has no zero to
  // start from.
  if (from_zero && range[0] > 0 && !call.is_log[axis]) range[0] = 0;
}

void sp_plot(const s_arg& a) {
  c_plot_call call(a);
  call.has_z = false;
  call.read_keywords(0, 0, 0);
  call.read_symbol();
  call.read_curve();
  set_range(call, c_device::AXIS_X, call.plot.m_x, false);
  set_range(call, c_device::AXIS_Y, call.plot.m_y, !a.key_set(k_ynozero));
  call.set_frame();
  call.draw(&c_plot_data::plot);
}

}  // namespace tq
