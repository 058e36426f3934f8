// XYOUTS: writes a text.
#include "builtins/graphics/tq_drawing_call.h"
#include "builtins/tq_args.h"

namespace tq {

// Writes the last argument as text at the position given by those before it, or at 0, 0 if the
// text stands alone, and returns the width that the plot data holds after drawing.
TQ_KEYWORDS(sp_xyouts, alignment, charsize, charthick, color, data, device, font, linestyle, normal, orientation, size,
            t3d, thick, width);

void sp_xyouts(const s_arg& a) {
  c_drawing_call call(a);
  call.read_text_pen();
  c_plot_data& plot = call.plot;
  plot.m_alignment = plot.m_orientation = 0;
  plot.m_charsize = 1;
  call.keys.read("alignment", plot.m_alignment);
  call.keys.read("charsize", plot.m_charsize);
  // SIZE is read after CHARSIZE into the same field, so it wins if both are given.
  call.keys.read("size", plot.m_charsize);
  call.keys.read("orientation", plot.m_orientation);

  if (a.count == 2) throw c_error(err_too_few_args);
  for (int i = 0; i < a.count; ++i) a.args[i]->check_scalar(s_arg::pos(i));
  const auto convert = [&](int i, c_data::e_type type, void* to) {
    c_data::cvt(a.args[i]->type, int(a.args[i]->kind), a.args[i]->data(), type, 0, to);
  };
  plot.m_pos[0] = plot.m_pos[1] = 0;
  // Two arguments were refused above, so this sets no coordinate, or X and Y and perhaps Z.
  for (int i = 0; i < a.count - 1; ++i) convert(i, c_data::DOUBLE, &plot.m_pos[i]);
  convert(a.count - 1, c_data::STRING, &plot.m_text);

  call.set_pen();
  call.draw(&c_plot_data::xyouts);
  c_data width;
  width.set_f8(plot.m_width);
  s_arg::put(a.key(k_width), std::move(width));
}

}  // namespace tq
