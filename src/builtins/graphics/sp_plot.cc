// PLOT: a curve with its axes.
#include <cmath>

#include "builtins/graphics/tq_frame.h"
#include "builtins/reduce/tq_minmax.h"

namespace tq {

TQ_KEYWORDS(sp_plot, background, charsize, clip, color, data, device, linestyle, noclip, nodata, noerase, normal, polar,
            position, psym, subtitle, symsize, t3d, thick, ticklen, title, xcharsize, xcharthick, xfont, xgridstyle,
            xlog, xmargin, xminor, xrange, xstyle, xtick_get, xtickformat, xticklen, xtickname, xticks, xtickv, xtitle,
            xtype, ycharsize, ycharthick, yfont, ygridstyle, ylog, ymargin, yminor, ynozero, yrange, ystyle, ytick_get,
            ytickformat, yticklen, ytickname, yticks, ytickv, ytitle, ytype, zcharsize, zcharthick, zfont, zgridstyle,
            zlog, zmargin, zminor, zrange, zstyle, ztick_get, ztickformat, zticklen, ztickname, zticks, ztickv, ztitle,
            ztype, zvalue);

// Without a finite value the axis goes from 0 to 1.
static void find_range(const c_data& v, double* range) {
  const auto ends = minmax<double>(v.nelem(), v.elems<double>(), true);
  range[0] = std::isfinite(ends.min) ? ends.min : 0;
  range[1] = std::isfinite(ends.max) ? ends.max : 0;
  if (range[0] == range[1]) range[1] = range[0] + std::max(1., std::abs(range[0]) * 1e-6);
}

void sp_plot(const s_arg& a) {
  c_plot_call call(a);
  if (!call.is_ready) return;
  call.has_z = false;
  call.read_keywords(0, 0, 0);
  call.read_symbol();
  call.read_curve();
  find_range(call.plot.m_x, call.range[0]);
  find_range(call.plot.m_y, call.range[1]);
  if (call.range[1][0] > 0 && !a.key_set(k_ynozero) && !call.is_log[1]) call.range[1][0] = 0;
  call.set_frame();
  call.draw(&c_plot_data::plot);
}

}  // namespace tq
