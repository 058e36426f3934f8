// SURFACE and SHADE_SURF: a two-dimensional array of heights, seen from the side.
#include <algorithm>

#include "builtins/graphics/tq_drawing_call.h"
#include "builtins/tq_args.h"

namespace tq {

// Draws a grid of heights as a net or a shaded surface. Both procedures accept the same keywords
// and run through draw_surface, differing only in the plot operation that they pass for the final
// step.
#define SURFACE_KEYWORDS \
  ax, az, background, bottom, charsize, clear, color, data, device, lego, linestyle, nodata, noerase, normal, \
  position, save, subtitle, t3d, thick, ticklen, title, TQ_AXIS_KEYWORDS(x), TQ_AXIS_KEYWORDS(y), zaxis, \
  TQ_AXIS_KEYWORDS(z)
TQ_KEYWORDS(sp_surface, SURFACE_KEYWORDS);
TQ_KEYWORDS(sp_shade_surf, SURFACE_KEYWORDS);

static void draw_surface(const s_arg& a, void (c_plot_data::*operation)()) {
  if (a.count == 2) throw c_error(err_too_few_args);
  c_plot_call call(a);
  double ax = 30, az = 30;
  call.read_keywords(c_plot_axis::no_box, c_plot_axis::no_box, 0);
  call.keys.read_one("ax", ax);
  call.keys.read_one("az", az);
  call.read_grid();
  call.set_frame();

  c_plot_data& plot = call.plot;
  plot.m_lego = call.keys.flag("lego");
  plot.m_save = call.keys.flag("save");
  // The angles count only without T3D; with it the view is already given, and ax and az are read
  // but not used.
  if (!plot.m_t3d) {
    plot.m_t.view(ax, az);
    // Stores the view in !P.T, so that later drawings with /T3D are seen through the same matrix.
    if (plot.m_save) std::copy_n(plot.m_t.m_matrix, 16, sysvar<double>("P", "T"));
  }
  call.draw(operation);
}

void sp_surface(const s_arg& a) { draw_surface(a, &c_plot_data::surface); }
void sp_shade_surf(const s_arg& a) { draw_surface(a, &c_plot_data::shade_surf); }

}  // namespace tq
