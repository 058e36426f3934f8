// One axis of a plot: tidy limits, tick values, and the drawing of line, marks, labels and grid.
#include <algorithm>
#include <cmath>

#include "graphics/tq_graphics.h"
#include "graphics/tq_plot.h"
#include "io/tq_format.h"
#include "io/tq_io.h"
#include "session/tq_session.h"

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
    if (mantissa >= 10 * (1 - 1e-7)) mantissa /= 10, ++exponent;  // a FLOAT power of ten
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
  return (up ? std::ceil(std::log10(v) - slack) : std::floor(std::log10(v) + slack)) + 0.;  // no -0
}

}  // namespace

static c_error limits_error(c_device::e_axis axis, int log, double min, double max) {
  char text[100];
  std::snprintf(text, sizeof text, "%s%s axis from %g to %g", log ? "logarithmic " : "", axis_names[axis], min, max);
  return c_error(err_range, text);
}

// Within init and the functions below, values on logarithmic axes are decimal exponents.
void c_plot_axis::store_tick(int i, double v) { m_tickv[i] = m_log ? std::pow(10, v) : v; }

void c_plot_axis::init(c_device* device, c_device::e_axis axis, int style, int gridstyle, int log, e_limits limits,
                       double min, double max, const std::string& title) {
  m_device = device;
  m_edge = INFINITY;
  m_is_aslant = false;
  m_is_high[0] = false;
  m_is_high[1] = axis == c_device::AXIS_Z;
  m_is_within = false;
  m_lowest = -INFINITY;
  m_title_distance = 0;
  m_title_size = 1;
  m_xyz = axis;
  m_style = limits == of_plot ? style | exact : style;
  m_limits = limits;
  m_gridstyle = gridstyle;
  m_log = log;
  m_title = title;
  if (!std::isfinite(min) || !std::isfinite(max) || (log && !(min > 0 && max > 0)))
    throw limits_error(axis, log, min, max);
  if (m_ticks >= max_ticks) throw c_error(err_range);
  if (log && (limits == of_plot || (limits == wanted && m_has_tickv && style & exact))) {
    min = std::log10(min);
    max = std::log10(max);
  } else if (log) {
    const bool falls = min > max;
    min = decade(min, falls);
    max = decade(max, !falls);
    if (min == max && m_ticks < 1) ++max;
  }
  m_min = min;
  m_max = max;
  int minor = 0;
  if (m_has_tickv) minor = take_ticks();
  else if (m_ticks >= 1) minor = fit_ticks();
  else minor = log ? choose_decades() : choose_ticks();
  if (m_log && minor >= 0) minor = 9;
  m_minor = m_minor > 0 ? m_minor : m_minor < 0 ? 0 : minor;
  m_range[0] = m_min;
  m_range[1] = m_max;
  if (m_log) m_min = std::pow(10, m_min), m_max = std::pow(10, m_max);
}

void c_plot_axis::save_range(bool is_plots) const { g_session->graphics->keep_range(m_xyz, m_range, is_plots); }

// The program has given the ticks. The axis covers them and its limits, but exact ones stay, and ticks beyond them are
// left out. Beside a plot, ticks that don't fit to it are another scale, from the first to the last of them; a single
// one makes none.
int c_plot_axis::take_ticks() {
  const double *first = m_tickv, *end = first + m_ticks + 1;
  const auto [min, max] = std::minmax_element(first, end);
  const bool finite = std::all_of(first, end, [](double v) { return std::isfinite(v); });
  if (!finite || (m_log && *min <= 0)) throw limits_error(m_xyz, m_log, *min, *max);
  const double low = std::min(m_min, m_max), high = std::max(m_min, m_max);
  const double slack = std::min(1e-7 * std::max(std::abs(low), std::abs(high)), 1e-3 * (high - low));  // FLOAT limits
  const auto is_beyond = [&](double v) { return v < low - slack || v > high + slack; };
  const auto place = [this](double v) { return m_log ? std::log10(v) : v; };
  const double ends[] = {m_log ? decade(*min, false) : *min, m_log ? decade(*max, true) : *max};
  if (m_limits == of_plot && m_ticks >= 1 && (is_beyond(place(*min)) || is_beyond(place(*max)))) {
    m_min = ends[0];
    m_max = ends[1];
  } else if (m_limits != of_data && m_style & exact) {
    int n = 0;
    for (int i = 0; i <= m_ticks; ++i) {
      if (is_beyond(place(m_tickv[i]))) continue;
      m_tickv[n] = m_tickv[i];
      m_tickname[n++] = m_tickname[i];
    }
    m_ticks = n - 1;
  } else {
    const bool falls = m_min > m_max;
    m_min = falls ? std::max(high, ends[1]) : std::min(low, ends[0]);
    m_max = falls ? std::min(low, ends[0]) : std::max(high, ends[1]);
    if (m_min == m_max) m_max += std::max(1., std::abs(m_max) * 1e-6);  // one tick, where all data are
  }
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

namespace {

struct s_step_choice {
  s_step step;
  int minor;

  explicit s_step_choice(double d) {
    const s_decimal size(std::abs(d));
    const struct {
      double below;
      int digits, minor;
    } choices[] = {{1.3, 2, 4}, {3, 5, 5}, {6, 10, 10}, {11, 20, 4}};
    const auto* choice = choices;
    while (size.mantissa >= choice->below) ++choice;
    step = {d < 0 ? -double(choice->digits) : double(choice->digits), size.exponent - 1};
    minor = choice->minor;
  }
  // The nearest multiples of the step around the range.
  void tidy(double& min, double& max) const {
    const c_rounding round(min, max, step.times(1));
    const double first = round.down(min), last = round.up(max);
    min = step.times(first) + 0.;
    max = step.times(last) + 0.;
  }
};

}  // namespace

int c_plot_axis::choose_ticks() {
  const double d = m_max - m_min;
  if (!(std::abs(d) > 1e-300) || !std::isfinite(d)) throw limits_error(m_xyz, 0, m_min, m_max);
  const s_step_choice choice(d);
  if (!(m_style & exact)) choice.tidy(m_min, m_max);
  if (m_style & extend) extend_range(0.03);
  walk_ticks(choice.step.digits, choice.step.exponent);
  return choice.minor;
}

// The tidy limit that `widen` has moved to v, in a range of the length d.
static double tidy_limit(double v, double d) {
  const s_step unit{1, s_decimal(std::abs(d)).exponent - 3};
  const double tidy = unit.times(std::round(v / unit.times(1))) + 0.;
  return std::abs(tidy - v) < 1.1e-6 * std::min(std::abs(d), 1.) ? tidy : v;
}

// A wanted number of intervals over the range: exactly, or in tidy steps that come closest to it.
int c_plot_axis::fit_ticks() {
  const double d = m_max - m_min;
  if (!(std::abs(d) > 1e-300) || !std::isfinite(d))
    throw limits_error(m_xyz, m_log, m_log ? std::pow(10, m_min) : m_min, m_log ? std::pow(10, m_max) : m_max);
  const auto divide = [this](double first, double last) {
    for (int i = 0; i <= m_ticks; ++i) store_tick(i, i == m_ticks ? last : first + i * ((last - first) / m_ticks));
  };
  if (m_style & exact) {
    divide(tidy_limit(m_min, d), tidy_limit(m_max, d));
    if (m_limits != of_plot || m_style & extend) widen(d);
    return 0;
  }
  const s_decimal size(std::abs(d));
  const struct {
    double factor;
    int minor;
  } choices[] = {{0.1, 10}, {0.2, 4}, {0.25, 5}, {0.5, 5}, {1, 10}, {2, 4}, {2.5, 5}, {5, 5}};
  double best = 1;
  int best_rest = 100, minor = 0;
  for (const auto& choice : choices) {
    int n = int(size.mantissa / choice.factor + 1e-6), finer = 1;
    if (n == 0 || n > m_ticks) continue;
    while (n <= m_ticks / 10) n *= 10, finer *= 10;
    if (m_ticks - n > best_rest) continue;
    best = choice.factor / finer;
    best_rest = m_ticks - n;
    minor = choice.minor;
  }
  const auto step_of = [&](double factor) {
    return s_step{std::round(factor * 1000) * (d < 0 ? -1 : 1), size.exponent - 3};
  };
  s_step step = step_of(best);
  double first, last;
  const auto fit = [&] {
    const c_rounding round(m_min, m_max, step.times(1));
    first = round.down(m_min);
    last = round.up(m_max);
  };
  fit();
  // One interval more than wanted is as good; else the next larger step is taken.
  for (const auto& choice : choices)
    if (last - first > m_ticks + 1 && choice.factor > best) {
      best = choice.factor;
      minor = choice.minor;
      step = step_of(best);
      fit();
    }
  // With a name for each tick there are no more of these: they divide the range that the axis has without them. If all
  // names are blank, range and ticks stay, and no tick has a label.
  const auto is_blank = [](const std::string& s) { return !s.empty() && s.find_first_not_of(' ') == std::string::npos; };
  if (m_has_all_names && std::all_of(m_tickname, m_tickname + m_ticks + 1, is_blank)) {
    std::fill(std::begin(m_tickname), std::end(m_tickname), " ");
  } else if (m_has_all_names && last - first > m_ticks) {
    if (!m_log) s_step_choice(d).tidy(m_min, m_max);
    divide(m_min, m_max);
    widen(m_max - m_min);
    return 0;
  }
  // Spare intervals are shared between both ends, an odd one goes to the lower.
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
  if (m_ticks < 0) return;
  out->create_vector(c_data::DOUBLE, m_ticks + 1, c_data::no_zero);
  std::copy_n(m_tickv, m_ticks + 1, out->elems<double>());
}

// ---- drawing ----

static std::string format_value(double v, const std::string& format) {
  c_format items(format);
  if (!items.has_data) throw c_error(err_infinite_format);
  c_data value;
  value.set_f8(v);
  c_data* values[] = {&value};
  c_file_unit unit;
  unit.open(static_cast<const std::string*>(nullptr), c_file_unit::string_write);
  unit.write(1, values, &items);
  // Without the blanks that fill the format's width, which would move the label off its tick.
  const std::string text = unit.get_buffer();
  const size_t first = text.find_first_not_of(" \n"), last = text.find_last_not_of(" \n");
  return first == std::string::npos ? " " : text.substr(first, last - first + 1);
}

// Three significant digits, from 1 up to a million all before the point and two behind it, and so many more that
// neighbours differ by what they should.
static std::string general_text(double v, int more_digits) {
  const double size = std::abs(v);
  const int digits = (size >= 1 && size < 1e6 ? int(std::log10(size) + 3) : 3) + more_digits;
  char text[40];
  std::snprintf(text, sizeof text, "%.*g", digits, v);
  return text;
}

std::vector<std::string> c_plot_axis::labels() const {
  const auto distance = [&](int i) {  // to the next tick
    return m_ticks < 1 ? INFINITY : std::abs(m_tickv[i] - m_tickv[i < m_ticks ? i + 1 : i - 1]);
  };
  const auto is_exact = [&](int more_digits) {
    for (int i = 0; i <= m_ticks; ++i)
      if (std::abs(std::stod(general_text(m_tickv[i], more_digits)) - m_tickv[i]) > 0.01 * distance(i)) return false;
    return true;
  };
  int more_digits = 0;
  while (more_digits < 12 && !is_exact(more_digits)) ++more_digits;

  std::vector<std::string> texts;
  for (int i = 0; i <= m_ticks; ++i)
    texts.push_back(!m_tickname[i].empty()     ? m_tickname[i]
                    : !m_tickformat[0].empty() ? format_value(m_tickv[i], m_tickformat[0])
                                               : general_text(m_tickv[i], more_digits));
  return texts;
}

namespace {

// A point of the plot by its coordinates along the axis and across it, on the way from data to device.
struct s_place {
  double at[3];
  const c_device& device;
  s_place(const c_plot_axis& axis, double v, double a, double b, double zn) : device(*axis.m_device) {
    const int along = axis.m_xyz;
    at[along] = v;
    at[along == 0 ? 1 : 0] = a;
    at[along == 2 ? 1 : 2] = b;
    device.cvt_dat2nor(at[0], at[1], at[2]);
    if (zn >= 0) at[2] = zn;
  }
};

}  // namespace

void c_plot_axis::draw_line(const double* from, const double* to, int style) const {
  const int before = m_device->m_line_style;
  if (style != before) m_device->set_line_style(style);
  m_device->line_nor(from[0], from[1], from[2], to[0], to[1], to[2]);
  if (style != before) m_device->set_line_style(before);
}

// From the axis to its labels, which lie below or left of it, or at its other side, behind marks that point there.
double c_plot_axis::label_gap() const {
  const double size = 0.01 * (m_charsize ? m_charsize : 1), inwards = m_is_high[0] ? -m_mark_len : m_mark_len;
  return (m_xyz == c_device::AXIS_X ? size : to_width(size)) + outer_length(inwards);
}

// Distances grow with the texts, across not in the same measure as up.
double c_plot_axis::to_width(double distance) const { return distance * m_device->m_texts.x / m_device->m_texts.y; }

// From the labels of a y axis to the line on which its title stands: some letters reach below that.
double c_plot_axis::title_gap() const { return 0.013 * m_charsize / m_device->normal_shape(); }

// How far the title of a y axis reaches from that line, in letters of size 1.
double c_plot_axis::title_reach() const {
  return 0.02 * (1 + c_device::text_rise(m_title)) / m_device->normal_shape();
}

// Behind long labels the title of a y axis moves outwards, as far as there is room.
void c_plot_axis::place_title(double room) {
  m_mark_len = m_ticklen;
  m_title_distance = label_gap() + 0.025 * m_charsize;
  if (m_xyz == c_device::AXIS_X) return;
  const double width = label_width();
  const double shape = m_device->normal_shape(), least = to_width(0.07 * m_charsize);
  const double wanted = 0.015 * m_charsize * width / shape + label_gap() + title_gap();
  m_title_distance = std::clamp(wanted, least, std::max(least, room - m_charsize * title_reach()));
}

double c_plot_axis::label_width() const {
  double width = 0;
  if (!(m_style & hidden))
    for (const std::string& text : labels()) width = std::max(width, c_device::text_width(text));
  return width;
}

double c_plot_axis::labels_end() const {
  if (m_xyz == c_device::AXIS_X) return label_gap() + m_label_size;
  return label_gap() + m_label_size * std::max(label_width(), 1.) / m_device->normal_shape();
}

void c_plot_axis::turn_outwards(double at, double end) {
  const bool is_x = m_xyz == c_device::AXIS_X;
  const double size = m_device->m_texts.y, height = size / (is_x ? 1 : m_device->normal_shape());
  m_is_high[0] = true;
  const double room = end - at, title = m_title.empty() ? 0 : 0.03 * height, letters = m_charsize / size;
  if (letters > 1) {  // they become smaller where they need it, down to the usual ones
    const double marks = outer_length(-m_mark_len);
    const double gap = (is_x ? 0.01 : 0.002) * height;  // letters of the main title above reach below their line
    const double part = std::min((room - marks) / (labels_end() - marks + letters * (title + gap)), 1.);
    m_is_high[0] = letters * part >= 1;
    if (!m_is_high[0]) return;
    m_charsize *= part;
    m_label_size *= part;
  }
  const double wanted = labels_end();
  m_is_high[0] = wanted + title < room;
  if (!m_is_high[0]) return;
  m_title_size = m_charsize / size;
  if (is_x) return;
  m_title_distance =
      std::min(std::max(wanted / 0.94, to_width(0.07 * m_charsize)), room - 0.026 * m_title_size * height);
}

// Labels at the edge of the surface aren't cut off, and those within the window don't lie on the lines around it, nor
// on the marks there.
c_plot_axis::s_reach c_plot_axis::label_reach() const {
  const bool is_x = m_xyz == c_device::AXIS_X;
  const double marks = is_x ? 0.018 : 0.012;  // different, so that those of two axes don't meet in the corner
  const double* const window = m_device->m_window[m_xyz];
  if (m_is_within) return {window[0] + marks, window[1] - marks};
  if (!is_x) return {m_lowest, INFINITY};
  return {m_device->m_texts.left, m_device->m_texts.right};
}

static constexpr double label_distance = 0.6;  // between neighbours, in heights

// The height in which two labels side by side don't touch, even if one is moved in from an edge of the plot's place.
// Takes the edges, the labels' ticks, and their widths in heights.
static double room_at_edges(double left, double right, double x0, double width0, double x1, double width1) {
  if (x0 > x1) std::swap(x0, x1), std::swap(width0, width1);
  if (left > right) std::swap(left, right);
  return std::min({(x1 - left) / (width0 + width1 / 2 + label_distance),
                   (right - x0) / (width0 / 2 + width1 + label_distance),
                   (right - left) / (width0 + width1 + label_distance)});
}

namespace {

// The label of a tick: its place in device units, and its width in heights.
struct s_label {
  int tick;
  double x, y, width;
};

double distance(const s_label& a, const s_label& b) { return std::hypot(a.x - b.x, a.y - b.y); }

bool are_even(const std::vector<s_label>& labels) {
  for (size_t i = 2; i < labels.size(); ++i)
    if (std::abs(distance(labels[i - 1], labels[i]) / distance(labels[0], labels[1]) - 1) > 0.1) return false;
  return true;
}

}  // namespace

// The height in which labels don't touch their neighbours. If one couldn't read that, only some of them stay, but for
// names that the program has given. Takes a point of the axis.
double c_plot_axis::keep_apart(std::vector<std::string>& texts, const double* point) const {
  const bool is_screen = m_device->m_kind != c_device::file;
  std::vector<s_label> labels;
  bool is_named = false;
  for (int i = 0; i <= m_ticks; ++i) {
    if (texts[i] == " ") continue;
    is_named = is_named || !m_tickname[i].empty();
    double at[] = {point[0], point[1], point[2]};
    at[m_xyz] = m_tickv[i];
    m_device->m_scale[m_xyz].cvt_dat2nor(at[m_xyz]);
    if (m_is_aslant && is_screen) {  // large letters stand much nearer to each other than their ticks
      const s_text_beside t = text_beside(texts[i], at, m_label_size, label_gap(), 0);
      at[0] = t.x * m_device->m_y_size;
      at[1] = t.y * m_device->m_y_size;
    } else {
      m_device->cvt_nor2dev(at[0], at[1], at[2]);
    }
    labels.push_back({i, at[0], at[1], c_device::text_width(texts[i])});
  }
  const bool stands_level = m_xyz == c_device::AXIS_X && !m_is_aslant;
  const s_reach reach = stands_level ? label_reach() : s_reach{0, 1};
  double left[] = {reach.low, point[1], point[2]}, right[] = {reach.high, point[1], point[2]};
  m_device->cvt_nor2dev(left[0], left[1], left[2]);
  m_device->cvt_nor2dev(right[0], right[1], right[2]);
  const auto room_between = [&](const s_label& a, const s_label& b) {
    const double distance = (a.width + b.width) / 2 + label_distance;
    const double room = std::max(std::abs(a.x - b.x) / distance, std::abs(a.y - b.y) / 1.3);
    const bool may_move = stands_level && a.width > 0;
    return may_move ? std::min(room, room_at_edges(left[0], right[0], a.x, a.width, b.x, b.width)) : room;
  };
  const double unit = (m_device->m_region_set ? std::abs(m_device->m_region.up.size) : 1) * m_device->m_y_size;
  double least = std::min(m_device->m_legible, m_label_size * unit);
  if (!stands_level && is_screen) least = std::max(least, c_device::least_rows);
  // Two names that the program has put much closer together than the others lie on each other, but make none smaller.
  const double close = is_named ? distance(labels.front(), labels.back()) / (3. * labels.size()) : 0;
  const auto room_of = [&](const std::vector<s_label>& some) {
    double room = INFINITY;
    for (size_t i = 1; i < some.size(); ++i) {
      const double here = room_between(some[i - 1], some[i]);
      if (here >= least || distance(some[i - 1], some[i]) > close) room = std::min(room, here);
    }
    return room;
  };
  std::vector<s_label> kept = labels;
  if (m_has_tickv && !is_named && !are_even(labels)) {  // only those make way that stand too close to the one before
    kept.clear();
    for (const s_label& label : labels)
      if (kept.empty() || room_between(kept.back(), label) >= least) kept.push_back(label);
  }
  for (int every = 2; !is_named && room_of(kept) < least; ++every) {
    kept = labels;
    std::erase_if(kept, [&](const s_label& label) { return label.tick % every; });
  }
  std::vector<std::string> all(texts.size(), " ");
  all.swap(texts);
  for (const s_label& label : kept) texts[label.tick] = all[label.tick];
  return room_of(kept) / unit;
}

// All labels of an axis have one size, in which each has its room: between its neighbours, or up to the title.
double c_plot_axis::label_height(const std::vector<std::string>& texts, double a, double b, double zn) const {
  double height = m_label_size;
  for (int i = 0; i <= m_ticks; ++i) {
    const s_place here(*this, m_tickv[i], a, b, zn);
    const double left = std::min(m_device->m_texts.left, m_edge);
    double room = m_device->m_texts.right - left;
    if (m_xyz != c_device::AXIS_X && m_is_high[0]) {
      room = INFINITY;  // else they would not have been turned outwards
    } else if (m_xyz != c_device::AXIS_X) {
      const double end = m_title_distance ? here.at[0] - m_title_distance + title_gap() : left;
      room = here.at[0] > left ? here.at[0] - std::max(end, left) - label_gap()
                               : std::max(0.1 * m_charsize, to_width(0.1 * m_charsize));
    }
    const double width = c_device::text_width(texts[i]) / m_device->normal_shape();
    if (room > 0 && height * width > room) height = room / width;
  }
  return height;
}

// Returns where the label begins, in normal coordinates, or infinity for one that faces the reader.
double c_plot_axis::draw_label(const std::string& text, const double* tick, double height) const {
  if (m_is_aslant) {
    s_text_beside t = text_beside(text, tick, height, label_gap(), 0);
    keep_on_page(t);
    const double half = t.width / 2 + label_distance * t.height, up = t.tall / 2;
    for (size_t i = 0; i < m_n_others; ++i) {  // where two axes meet, wide labels would lie on each other
      const s_box& other = (*m_labels)[i];
      const bool is_free = t.x + half < other.x0 || t.x - half > other.x1 || t.y + up < other.y0 || t.y - up > other.y1;
      if (!is_free) t.x = t.x < t.axis_x ? other.x0 - half : other.x1 + half;
    }
    if (m_labels) m_labels->push_back({t.x - t.width / 2, t.y - up, t.x + t.width / 2, t.y + up});
    draw_beside(t);
    return INFINITY;
  }
  double at[] = {tick[0], tick[1], tick[2]};
  const bool is_x = m_xyz == c_device::AXIS_X, is_upright = m_xyz == c_device::AXIS_Z;
  at[is_x ? 1 : 0] += m_is_high[0] ? label_gap() : -label_gap();
  const int alignment = is_x ? (m_is_high[0] ? 2 : 8) : m_is_high[0] ? 4 : 6;
  const double half = (is_x ? height * c_device::text_width(text) / m_device->normal_shape() : height) / 2;
  const s_reach reach = label_reach();
  if (reach.low + half < reach.high - half) at[m_xyz] = std::clamp(at[m_xyz], reach.low + half, reach.high - half);
  m_device->draw_string(c_device::COORD_NORMAL, is_upright ? c_device::PLANE_XZ : c_device::PLANE_XY, text, at[0],
                        at[1], at[2], 0, height, alignment, 0);
  return at[m_xyz] - half;
}

// The distance of two points of the axis as it is seen, in heights of the smallest letters that one can read.
double c_plot_axis::seen_distance(const double* from, const double* to) const {
  double x0 = from[0], y0 = from[1], z0 = from[2], x1 = to[0], y1 = to[1], z1 = to[2];
  m_device->cvt_nor2dev(x0, y0, z0);
  m_device->cvt_nor2dev(x1, y1, z1);
  return std::hypot(x1 - x0, y1 - y0) / m_device->m_legible;
}

bool c_plot_axis::points_at_reader(const double* from, const double* to) const { return seen_distance(from, to) < 2; }

// As many minor intervals between two ticks as one can tell apart.
int c_plot_axis::distinct_minor(const double* tick, const double* next) const {
  const double seen = seen_distance(tick, next) / 0.4, most = seen < 1000 ? seen : 1000;  // it may be no number
  int n = m_minor;
  const int least = m_log ? 9 : 1;  // those of a decade lie closer and closer anyway
  while (n > least && n > most) n = n % 2 ? least : n / 2;
  return n;
}

// Where small marks stand behind a tick, up to the next one. On logarithmic axes, ticks not a decade apart have them at
// the decades, or at 2, 3, 4 and so on.
std::vector<double> c_plot_axis::minor_ticks(double tick, double next, int minor) const {
  std::vector<double> values;
  if (m_log && m_minor == 9) {
    const auto [from, to] = std::minmax({std::log10(tick), std::log10(next)});
    if (const double decades = to - from; std::isfinite(decades) && std::abs(decades - 1) > 1e-3) {
      for (double decade = std::floor(from); decade < to; ++decade)
        for (int n = 1; n < 10; n += decades > 1 ? 9 : 1)
          if (const double at = decade + std::log10(n); at > from + 1e-6 && at < to - 1e-6)
            values.push_back(std::pow(10, at));
      return values;
    }
  }
  for (int i = 1; i <= minor; ++i) values.push_back(tick + i * (next - tick) / minor);
  return values;
}

double c_plot_axis::draw(double a, double b, double zn) const {
  const s_place first(*this, m_min, a, b, zn), last(*this, m_max, a, b, zn);
  if (m_is_aslant && points_at_reader(first.at, last.at)) return INFINITY;
  const int across = m_xyz == c_device::AXIS_X ? 1 : 0;
  const bool has_marks = m_mark_len != 0 && std::abs(m_mark_len) < 1;
  const int style = m_device->m_line_style;
  const auto mark = [&](const s_place& from, double length, int mark_style) {
    double to[] = {from.at[0], from.at[1], from.at[2]};
    to[across] += length;
    draw_line(from.at, to, mark_style);
  };
  std::vector<std::string> texts;
  double height = 0, labels_begin = INFINITY;
  if (m_label_size) {
    texts = labels();
    height = std::min(keep_apart(texts, first.at), m_is_aslant ? m_label_size : label_height(texts, a, b, zn));
  }

  const auto [low, high] = std::minmax({first.at[m_xyz], last.at[m_xyz]});
  const auto small_marks = [&](double tick, double next) {
    if (!m_mark_len) return;
    const int minor = distinct_minor(s_place(*this, tick, a, b, zn).at, s_place(*this, next, a, b, zn).at);
    for (const double v : minor_ticks(tick, next, minor)) {
      const s_place place(*this, v, a, b, zn);
      const double at = place.at[m_xyz];
      if (at > low - 1e-4 && at < high + 1e-4) mark(place, std::copysign(0.01, m_mark_len), style);  // FLOAT limits
    }
  };

  m_device->begin_group();
  m_device->begin_path();
  draw_line(first.at, last.at, style);
  for (int i = 0; i <= m_ticks; ++i) {
    const s_place tick(*this, m_tickv[i], a, b, zn);
    if (has_marks) mark(tick, m_mark_len, m_gridstyle);
    if (m_label_size && texts[i] != " ") labels_begin = std::min(labels_begin, draw_label(texts[i], tick.at, height));
    if (i < m_ticks) small_marks(m_tickv[i], m_tickv[i + 1]);
  }
  if (m_ticks >= 1 && !m_has_tickv) {  // small marks go on at the same distance up to the ends of the axis
    const auto beyond = [&](double end, double next) { return m_log ? end * (end / next) : end + (end - next); };
    small_marks(m_tickv[0], beyond(m_tickv[0], m_tickv[1]));
    small_marks(m_tickv[m_ticks], beyond(m_tickv[m_ticks], m_tickv[m_ticks - 1]));
  }
  m_device->end_path();
  m_device->end_group();
  return labels_begin;
}

void c_plot_axis::grid(double a, double b, double c, double zn) const {
  m_device->begin_group();
  m_device->begin_path();
  for (int i = 0; i <= m_ticks; ++i)
    draw_line(s_place(*this, m_tickv[i], a, c, zn).at, s_place(*this, m_tickv[i], b, c, zn).at, m_gridstyle);
  m_device->end_path();
  m_device->end_group();
}

// ---- the system variables ----

namespace {

// What !X, !Y or !Z tells of a scaling.
struct s_saved_axis {
  int32_t log;
  double s[2];
  float window[2];
  bool operator==(const s_saved_axis&) const = default;

  s_saved_axis(const c_device& device, c_device::e_axis axis) {
    const s_axis_scale& scale = device.m_scale[axis];
    const s_page_part part = device.page_part(axis);
    log = scale.m_log;
    s[0] = part.start + part.size * scale.m_offset;
    s[1] = part.size * scale.m_slope;
    for (int i = 0; i < 2; ++i) window[i] = float(part.start + part.size * device.m_window[axis][i]);
  }
  explicit s_saved_axis(const char* variable) : log(*sysvar<int32_t>(variable, "TYPE")) {
    std::copy_n(sysvar<double>(variable, "S"), 2, s);
    std::copy_n(sysvar<float>(variable, "WINDOW"), 2, window);
  }
};

}  // namespace

void c_plot_data::save_axis(c_device::e_axis axis) {
  const s_saved_axis now(*m_device, axis);
  const char* const variable = axis_names[axis];
  *sysvar<int32_t>(variable, "TYPE") = now.log;
  std::copy_n(now.s, 2, sysvar<double>(variable, "S"));
  std::copy_n(now.window, 2, sysvar<float>(variable, "WINDOW"));
}

// The place of the texts around a window goes with it to another one, as far as the surface reaches. Without a plot
// since SET_PLOT it is that around a window with the usual margins, in characters as large as the texts then are.
static void move_texts(c_device& device, c_device::e_axis axis, const double* window) {
  auto& texts = device.m_texts;
  const bool is_x = axis == c_device::AXIS_X;
  const double character = std::max(common_character[axis], margin_character(device, axis));
  const double usual[] = {(is_x ? 10 : 4) * character, 1 - (is_x ? 3 : 2) * character};
  const double* const now = device.m_window[axis];
  const double* const from = now[0] == 0 && now[1] == 1 ? usual : now;
  const double low = window[0] - from[0], high = window[1] - from[1];
  double &first = is_x ? texts.left : texts.bottom, &last = is_x ? texts.right : texts.top;
  first += low;
  last += high;
  texts.middle[axis] += (low + high) / 2;
  if (!device.cuts_at_edge()) return;
  const s_page_part part = device.page_part(axis);
  const auto surface = std::minmax({-part.start / part.size, (1 - part.start) / part.size});
  first = std::max(first, surface.first);
  last = std::min(last, surface.second);
}

// Those of the last plot stay as they are, to the last bit. Others, which the program has put back, count on the whole
// surface also after a view, unless they are seen through its matrix.
void c_plot_data::load_axes() {
  constexpr c_device::e_axis axes[] = {c_device::AXIS_X, c_device::AXIS_Y, c_device::AXIS_Z};
  const auto is_last = [this](c_device::e_axis axis) {
    return s_saved_axis(axis_names[axis]) == s_saved_axis(*m_device, axis);
  };
  if (!m_device->m_is_put_back && std::all_of(std::begin(axes), std::end(axes), is_last)) return;
  m_device->m_is_put_back = true;
  m_device->m_in_view = m_device->m_has_view && m_t3d;
  for (const c_device::e_axis axis : axes) {
    const s_saved_axis saved(axis_names[axis]);
    const s_page_part part = m_device->page_part(axis);
    m_device->m_scale[axis] = {saved.log, saved.s[1] / part.size, (saved.s[0] - part.start) / part.size};
    const bool has_window = saved.window[0] != saved.window[1];  // there is none before the first plot
    double window[2];
    for (int i = 0; i < 2; ++i) window[i] = ((has_window ? saved.window[i] : i) - part.start) / part.size;
    if (has_window && axis != c_device::AXIS_Z) move_texts(*m_device, axis, window);
    std::copy_n(window, 2, m_device->m_window[axis]);
  }
}

// Up to where there is room beyond the far side of the window, across the axis: with a position up to the edge of the
// surface.
double c_plot_data::outer_end(c_device::e_axis axis) const {
  const auto& texts = m_device->m_texts;
  const bool is_x = axis == c_device::AXIS_X;
  if (is_x && !m_title.empty()) return texts.top - std::max(0.03 * texts.y, 1.2 * m_title_height);
  const s_page_part& part = is_x ? m_device->m_region.up : m_device->m_region.across;
  return m_position_given && part.size > 0 ? (1 - part.start) / part.size : is_x ? texts.top : texts.right;
}

// The title of the axis that AXIS draws at a place across it. Before the window it stands beside the labels, if there
// is room. Else it stands at the other edge if the axis lies at the far side of the window or the plot has a title of its
// own: at the right one, or between the main title and the window or an axis above that. If that is too narrow, it stands
// below the labels.
double c_plot_data::extra_title_edge(const c_plot_axis& a, double at, bool is_far) const {
  const auto& texts = m_device->m_texts;
  const bool is_x = a.m_xyz == c_device::AXIS_X, is_outside = a.m_is_high[0];
  const auto& [low, high] = m_device->m_window[is_x ? c_device::AXIS_Y : c_device::AXIS_X];
  const double size = 0.02 * texts.y / (is_x ? 1 : m_device->normal_shape());  // of usual letters
  const double inside = std::max(0.02, 0.6 * size), first = is_x ? texts.bottom : texts.left;
  const double labels = a.labels_end();
  if (at < low - 1e-3) {
    const double beside = at - labels - (is_x ? size : 0.5 * size + a.title_gap());
    const double least = std::min(first, a.m_edge) + (is_x ? 0.85 : 0.6) * size;  // g and brackets reach below the line
    if (beside + c_plot_axis::outer_length(a.m_mark_len) > least) return std::max(beside, least);  // marks may turn
  }
  const double above = is_x ? std::max(inside, 0.75 * size) : inside;  // the edge, with brackets and g
  if (!is_far && m_axis[a.m_xyz].m_title.empty()) return first + above;
  if (!is_x && is_outside) return at + a.m_title_distance + 0.5 * a.m_title_size * size;
  if (!is_x) return std::min(std::max(texts.right - inside, high + size), texts.right - 0.8 * size);
  if (m_title.empty() && !is_outside) return texts.top - inside;
  const double end = outer_end(c_device::AXIS_X), line = at < end ? std::max(at, high) : high;
  const double start = is_outside ? at + labels : line;
  if (end - start <= 1.4 * size) return line - labels - 0.8 * size;
  return std::min((start + end) / 2, start + 1.2 * a.m_title_size * size);
}

// Where the axis crosses another one. Without a position that is at 0, or at an edge of the window where 0 doesn't lie
// inside: at the side to which the marks point. A z axis stays as near to 0 as it can.
double c_plot_data::axis_position(c_device::e_axis across) const {
  if (across < m_n_pos) return m_pos[across];
  const s_axis_scale& scale = m_device->m_scale[across];
  const auto& [low, high] = m_device->m_window[across];
  double zero = 0;
  scale.cvt_dat2nor(zero);
  constexpr double at_edge = 1e-3;
  if (zero > low + at_edge && zero < high - at_edge) return 0;
  return scale.data_at(m_axis_name == 'Z' ? std::max(low, std::min(high, zero)) : m_axis_up ? high : low);
}

// The marks, labels and title of the axis that AXIS draws at a place across it. Returns where the title stands. At the
// far side of the window the labels lie outside, as those of the plot's own axes do, if there is room. Marks that would
// take the room of labels or a title point into the window.
static double place_texts(const c_plot_data& plot, c_plot_axis& a, double at) {
  const c_device& device = *plot.m_device;
  const bool is_x = a.m_xyz == c_device::AXIS_X, is_z = a.m_xyz == c_device::AXIS_Z;
  const bool has_title = !a.m_title.empty() && !is_z;
  const auto& [low, high] = device.m_window[is_x ? c_device::AXIS_Y : c_device::AXIS_X];
  const bool is_far = !is_z && !a.m_is_aslant && at > high - 1e-3, is_near = !a.m_is_aslant && at < low + 1e-3;
  if (is_far) a.turn_outwards(at, plot.outer_end(a.m_xyz));
  if (is_far && !a.m_is_high[0] && a.m_mark_len > 0) {
    a.m_mark_len = -a.m_mark_len;
    a.turn_outwards(at, plot.outer_end(a.m_xyz));
    const bool is_beside_title = has_title || (is_x && !plot.m_title.empty());
    if (!a.m_is_high[0] && !is_beside_title) a.m_mark_len = -a.m_mark_len;
  }
  a.m_is_within = is_far && !a.m_is_high[0];
  const s_page_part& part = is_x ? device.m_region.up : device.m_region.across;
  if (plot.m_position_given && part.size > 0 && at < low - 1e-3) a.m_edge = -part.start / part.size;
  const double edge = plot.extra_title_edge(a, at, is_far);
  if (!has_title) return edge;
  const double height = device.m_texts.y / (is_x ? 1 : device.normal_shape());
  if (is_near && edge < at && a.m_mark_len < 0 && at - a.labels_end() < edge + 0.016 * height)
    a.m_mark_len = -a.m_mark_len;
  if (!is_x && !a.m_is_high[0]) a.m_title_distance = std::max(at - edge - 0.01 * height, 0.);
  return edge;
}

// The routine AXIS. Its own scaling goes from the axis's limits to the window of the last plot.
void c_plot_data::axis() {
  if (m_axis_name < 'X' || m_axis_name > 'Z') return;
  const auto which = c_device::e_axis(m_axis_name - 'X');
  c_plot_axis& a = m_axis[3];
  use_matrix();
  load_axes();
  use_thin_pen();
  use_data_pen();
  const auto& texts = m_device->m_texts;
  a.m_charsize *= texts.y;
  a.m_label_size *= texts.y;
  const double* const window = m_device->m_window[which];
  const s_axis_scale scale_of_plot = m_device->m_scale[which];
  m_device->set_axis(which, a.m_log, a.m_min, a.m_max, window[0], window[1]);
  const bool is_x = which == c_device::AXIS_X, is_z = which == c_device::AXIS_Z;
  const bool has_title = !a.m_title.empty() && !is_z;
  a.m_is_aslant = m_t.is_turned();
  a.m_mark_len = m_axis_up ? a.m_ticklen : -a.m_ticklen;
  const c_device::e_axis across = is_x ? c_device::AXIS_Y : c_device::AXIS_X;
  m_pos[across] = axis_position(across);
  if (is_z) m_pos[1] = axis_position(c_device::AXIS_Y);
  double at = m_pos[across];
  m_device->m_scale[across].cvt_dat2nor(at);
  const double edge = place_texts(*this, a, at);
  if (!(a.m_style & c_plot_axis::hidden)) a.draw(m_pos[across], m_pos[is_z ? 1 : 2], is_z ? -1 : m_zvalue);
  if (a.m_is_aslant) {
    const s_place first(a, a.m_min, m_pos[is_x ? 1 : 0], m_pos[is_z ? 1 : 2], is_z ? -1 : m_zvalue);
    const s_place last(a, a.m_max, m_pos[is_x ? 1 : 0], m_pos[is_z ? 1 : 2], is_z ? -1 : m_zvalue);
    double middle[3];
    for (int i = 0; i < 3; ++i) middle[i] = (first.at[i] + last.at[i]) / 2;
    if (!a.m_title.empty()) a.draw_beside(a.title_beside(middle));
  } else if (has_title) {
    const double middle = texts.middle[which], before = middle - (is_x ? texts.left : texts.bottom);
    const double behind = (is_x ? texts.right : texts.top) - middle;
    const double width = std::min(1.96 * std::min(before, behind), longest_title(which));
    m_device->draw_string(c_device::COORD_NORMAL, c_device::PLANE_XY, a.m_title, is_x ? middle : edge,
                          is_x ? edge : middle, 0, width, 0.02 * a.m_title_size * texts.y, 5, is_x ? 0 : 90);
  }
  if (!m_save) {
    m_device->m_scale[which] = scale_of_plot;
    return;
  }
  const int wanted = g_session->graphics->axis_type(which);
  save_axis(which);
  g_session->graphics->keep_type(which, wanted);
}

}  // namespace tq
