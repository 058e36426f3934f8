// CONTOUR: lines of equal height over a grid.
#include "builtins/graphics/tq_drawing_call.h"
#include "builtins/tq_args.h"

namespace tq {

// Draws contour lines at evenly spaced heights. Keywords, colours and grid are read first and the
// frame is set; the levels are then computed from the range of the heights, so they can only be
// filled in after the grid is known.
TQ_KEYWORDS(sp_contour, background, c_colors, charsize, clear, color, data, device, linestyle, nlevels, noclip, nodata,
            noerase, normal, position, subtitle, t3d, thick, ticklen, title, TQ_AXIS_KEYWORDS(x), TQ_AXIS_KEYWORDS(y),
            TQ_AXIS_KEYWORDS(z), zvalue);

namespace {

// Limits both the number of levels and the number of colours.
constexpr int max_levels = 60;

void read_colors(const s_arg& a, c_plot_data& plot) {
  const c_data* colors = a.has_key(k_c_colors) ? a.key(k_c_colors) : nullptr;
  // The count is raised only after the colours are converted, so it stays 0 when none are given or
  // a check throws.
  plot.m_n_colors = 0;
  if (!colors) return;
  colors->check_array(s_arg::key_pos(k_c_colors));
  const int n = colors->nelem();
  if (n > max_levels) throw c_error(err_range, s_arg::key_pos(k_c_colors));
  plot.m_c_colors.create_vector(c_data::LONG, n, c_data::no_zero);
  c_data::cvt(n, colors->type, 0, colors->data(), c_data::LONG, 0, plot.m_c_colors.data());
  for (int i = 0; i < n; ++i) plot.m_c_colors.elems<int32_t>()[i] = color_bits(plot.m_c_colors.elems<int32_t>()[i]);
  plot.m_n_colors = n;
}

}  // namespace

void sp_contour(const s_arg& a) {
  if (a.count == 2) throw c_error(err_too_few_args);
  c_plot_call call(a);
  call.read_keywords(0, 0, 0);
  int n = 6;
  call.keys.read("nlevels", n, 1, max_levels);
  read_colors(a, call.plot);
  call.read_grid();
  call.set_frame();

  // Between the extremes of the data, which are no levels themselves.
  call.plot.m_levels.create_vector(c_data::DOUBLE, n, c_data::no_zero);
  const auto [low, high] = call.range[2];
  // Dividing by n + 1 keeps both ends out: 4 levels between 0 and 10 are 2, 4, 6 and 8.
  for (int k = 1; k <= n; ++k) call.plot.m_levels.elems<double>()[k - 1] = low + (high - low) * k / (n + 1);
  call.draw(&c_plot_data::contour);
}

}  // namespace tq
