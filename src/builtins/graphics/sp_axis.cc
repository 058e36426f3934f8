// AXIS: one more axis in the last plot.
#include "builtins/graphics/tq_drawing_call.h"
#include "builtins/tq_excluded.h"

namespace tq {

// Draws a single further axis, chosen by one of the keywords xaxis, yaxis and zaxis and placed by
// up to three arguments. Without any of these keywords the pen and the other settings are still
// taken over, but nothing is drawn.
TQ_KEYWORDS(sp_axis, charsize, color, linestyle, save, subtitle, t3d, thick, ticklen, xaxis, TQ_AXIS_KEYWORDS(x), yaxis,
            TQ_AXIS_KEYWORDS(y), zaxis, TQ_AXIS_KEYWORDS(z));

void sp_axis(const s_arg& a) {
  c_plot_call call(a);
  c_plot_data& plot = call.plot;
  call.read_text_pen();
  plot.m_save = a.key_set(k_save);
  plot.m_axis_name = 0;
  const struct {
    const char* key;
    c_device::e_axis axis;
    int style;
  } choices[] = {{"xaxis", c_device::AXIS_X, c_plot_axis::exact},
                 {"yaxis", c_device::AXIS_Y, c_plot_axis::exact},
                 {"zaxis", c_device::AXIS_Z, 0}};
  const auto* chosen = choices;
  for (const auto& choice : choices) {
    int up;
    if (!call.keys.read(choice.key, up)) continue;
    // m_axis_name is 0 until an axis is found, so it also tells that a second one was named.
    if (plot.m_axis_name)
      throw excluded_keys(a, {}, {call.keys.place("xaxis"), call.keys.place("yaxis"), call.keys.place("zaxis")});
    chosen = &choice;
    // Needs the axes numbered from 0 in the order x, y, z: 'X' + 1 is 'Y'.
    plot.m_axis_name = 'X' + choice.axis;
    plot.m_axis_up = up;
  }
  plot.m_n_pos = a.count;
  for (int i = 0; i < 3; ++i) plot.m_pos[i] = i < a.count ? double_arg(a, i) : 0;
  call.set_pen();
  if (!plot.m_axis_name) return;
  call.set_extra_axis(chosen->axis, chosen->style);
  call.draw(&c_plot_data::axis);
}

}  // namespace tq
