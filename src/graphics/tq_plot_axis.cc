// One axis of a plot: tidy limits, tick values, and the drawing of line, marks, labels and grid.
#include <algorithm>
#include <cmath>

#include "builtins/reduce/tq_minmax.h"
#include "graphics/tq_graphics.h"
#include "graphics/tq_plot.h"

namespace tq {

void c_plot_axis::set_ticks(int ticks, int minor, double ticklen, const double* tickv, const std::string* tickname,
                            const std::string* tickformat) {
  m_ticks = ticks;
  m_minor = minor;
  m_ticklen = ticklen;
  std::copy_n(tickv, max_ticks, m_tickv);
  std::copy_n(tickname, max_ticks, m_tickname);
  std::copy_n(tickformat, max_formats, m_tickformat);
}

namespace {

// The distance of ticks as digits x 10^exponent, so that its multiples are the nearest numbers to what they mean: three
// steps of 0.2 are 0.6.
struct s_step {
  double digits;
  int exponent;
  double times(double n) const {
    return exponent < 0 ? n * digits / std::pow(10, -exponent) : n * digits * std::pow(10, exponent);
  }
};

// A number as mantissa from 1 up to 10 and exponent.
struct s_decimal {
  double mantissa;
  int exponent;
  explicit s_decimal(double v) : exponent(int(std::floor(std::log10(v)))) {
    mantissa = s_step{v, -exponent}.times(1);
    if (mantissa >= 10) mantissa /= 10, ++exponent;
    if (mantissa < 1) mantissa *= 10, --exponent;
  }
};

// Limits are often FLOAT: the end of 0 to 0.7 lies a little beside the tick 0.7 and still means it.
class c_rounding {
public:
  c_rounding(double lo, double hi, double step)
      : m_step(step), m_slack(std::min(1e-7 * std::max(std::abs(lo), std::abs(hi)) / std::abs(step), 1e-3)) {}
  double down(double v) const { return std::floor(v / m_step + m_slack); }
  double up(double v) const { return std::ceil(v / m_step - m_slack); }

private:
  const double m_step, m_slack;
};

double decade(double v, bool up) {
  constexpr double slack = 1e-6;  // powers of ten as FLOAT values
  return up ? std::ceil(std::log10(v) - slack) : std::floor(std::log10(v) + slack);
}

}  // namespace

// Within init and the functions below, values on logarithmic axes are decimal exponents.
void c_plot_axis::store_tick(int i, double v) { m_tickv[i] = m_log ? std::pow(10, v) : v; }

void c_plot_axis::init(c_device* device, c_device::e_axis axis, int style, int gridstyle, int log, double min,
                       double max, const std::string& title) {
  m_device = device;
  m_xyz = axis;
  m_style = style;
  m_gridstyle = gridstyle;
  m_log = log;
  m_title = title;
  if (!std::isfinite(min) || !std::isfinite(max) || (log && !(min > 0 && max > 0))) throw c_error(err_range);
  if (m_ticks >= max_ticks) throw c_error(err_range);
  if (log) {
    const bool falls = min > max;
    min = decade(min, falls);
    max = decade(max, !falls);
    if (min == max && m_ticks < 1) ++max;
  }
  m_min = min;
  m_max = max;
  int minor = m_ticks < 1 ? log ? choose_decades() : choose_ticks() : m_tickv[0] != m_tickv[1] ? take_ticks()
                                                                                              : fit_ticks();
  if (m_log && !minor) minor = 9;
  m_minor = m_minor > 0 ? m_minor : m_minor < 0 ? 0 : minor;

  double* range = sysvar<double>(axis_names[axis], "CRANGE");
  range[0] = m_min;
  range[1] = m_max;
  if (m_log) m_min = std::pow(10, m_min), m_max = std::pow(10, m_max);
}

// The ticks that the program has given are the axis.
int c_plot_axis::take_ticks() {
  const auto ends = minmax<double>(m_ticks + 1, m_tickv, false);
  if (!std::isfinite(ends.min) || !std::isfinite(ends.max) || (m_log && ends.min <= 0)) throw c_error(err_range);
  m_min = m_log ? decade(ends.min, false) : ends.min;
  m_max = m_log ? decade(ends.max, true) : ends.max;
  return -1;
}

void c_plot_axis::extend_range(double part) {
  const double d = (m_max - m_min) * part;
  m_min -= d;
  m_max += d;
}

// All ticks at the multiples of a step within the range.
void c_plot_axis::walk_ticks(double digits, int exponent) {
  const s_step step{digits, exponent};
  const c_rounding round(m_min, m_max, step.times(1));
  const double first = round.up(m_min), last = round.down(m_max);
  const int n = int(std::min(last - first, double(max_ticks - 1)));
  for (int i = 0; i <= n; ++i) store_tick(i, step.times(first + i) + 0.);
  m_ticks = std::max(n, -1);
}

int c_plot_axis::choose_decades() {
  if (m_style & extend) extend_range(0.03);
  const double decades = std::abs(m_max - m_min);
  const double step = std::ceil((decades + 1) / max_ticks);
  walk_ticks(m_max < m_min ? -step : step, 0);
  return 0;
}

int c_plot_axis::choose_ticks() {
  const double d = m_max - m_min;
  if (!(std::abs(d) > 1e-300) || !std::isfinite(d)) throw c_error(err_range);
  const s_decimal size(std::abs(d));
  const struct { double below; int digits, minor; } choices[] = {{1.3, 2, 4}, {3, 5, 5}, {6, 10, 10}, {11, 20, 4}};
  const auto* choice = choices;
  while (size.mantissa >= choice->below) ++choice;
  const s_step step{d < 0 ? -double(choice->digits) : double(choice->digits), size.exponent - 1};
  if (!(m_style & exact)) {
    const c_rounding round(m_min, m_max, step.times(1));
    const double first = round.down(m_min), last = round.up(m_max);
    m_min = step.times(first) + 0.;
    m_max = step.times(last) + 0.;
  }
  if (m_style & extend) extend_range(0.03);
  walk_ticks(step.digits, step.exponent);
  return choice->minor;
}

// A wanted number of intervals over the range: exactly, or in tidy steps that come closest to it.
int c_plot_axis::fit_ticks() {
  const double d = m_max - m_min;
  if (!(std::abs(d) > 1e-300) || !std::isfinite(d)) throw c_error(err_range);
  if (m_style & exact) {
    for (int i = 0; i <= m_ticks; ++i) store_tick(i, i == m_ticks ? m_max : m_min + i * (d / m_ticks));
    widen(d);
    return 0;
  }
  const s_decimal size(std::abs(d));
  const struct { double factor; int minor; } choices[] = {{0.1, 10}, {0.2, 4}, {0.25, 5}, {0.5, 5},
                                                          {1, 10},   {2, 4},   {2.5, 5},  {5, 5}};
  double best = 1;
  int best_rest = 100, minor = 0;
  for (const auto& choice : choices) {
    int n = int(size.mantissa / choice.factor + 1e-15), finer = 1;
    if (n == 0 || n > m_ticks) continue;
    while (n <= m_ticks / 10) n *= 10, finer *= 10;
    if (m_ticks - n > best_rest) continue;
    best = choice.factor / finer;
    best_rest = m_ticks - n;
    minor = choice.minor;
  }
  const s_step step{std::round(best * 1000) * (d < 0 ? -1 : 1), size.exponent - 3};
  const c_rounding round(m_min, m_max, step.times(1));
  double first = round.down(m_min), last = round.up(m_max);
  // Spare intervals are shared between both ends, an odd one goes to the lower. More than wanted are kept.
  const int spare = m_ticks - int(std::min(last - first, double(max_ticks)));
  if (spare > 0) first -= (spare + 1) / 2, last += spare / 2;
  m_ticks = int(std::min(last - first, double(max_ticks - 1)));
  for (int i = 0; i <= m_ticks; ++i) store_tick(i, step.times(first + i) + 0.);
  m_min = step.times(first);
  m_max = step.times(last);
  widen(m_max - m_min);
  return minor;
}

// So that the outermost ticks lie surely within. The amounts are data units, but for ranges below 1 parts of the range.
void c_plot_axis::widen(double d) {
  const double margin = (m_style & extend ? 0.03 : 1e-6) * std::clamp(d, -1., 1.);
  m_min -= margin;
  m_max += margin;
}

void c_plot_axis::get_ticks(c_data* out) const {
  if (m_ticks < 0) throw c_error(err_array_size, 0, m_ticks + 1);
  out->create_vector(c_data::DOUBLE, m_ticks + 1, c_data::no_zero);
  std::copy_n(m_tickv, m_ticks + 1, out->elems<double>());
}

}  // namespace tq
