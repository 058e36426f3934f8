// The frame of the routines that draw: their keywords and the arguments that several share.
#include "builtins/graphics/tq_drawing_call.h"

#include <strings.h>

#include <algorithm>
#include <cmath>

#include "builtins/reduce/tq_minmax.h"
#include "builtins/tq_excluded.h"
#include "session/tq_session.h"

namespace tq {

// ---- keywords by name ----

int c_named_keys::place(const std::string& name) const {
  // The binary search relies on the names being sorted without regard to case, by the same
  // comparison as here. The result is the index that m_arg.key() takes, or -1 if the routine has
  // no such keyword.
  const std::vector<std::string>& names = *m_arg.key_names;
  const auto is_before = [](const std::string& a, const std::string& b) {
    return strcasecmp(a.c_str(), b.c_str()) < 0;
  };
  const auto at = std::lower_bound(names.begin(), names.end(), name, is_before);
  return at == names.end() || is_before(name, *at) ? -1 : int(at - names.begin());
}

// Unlike get(), this also returns a variable that is still undefined, as a keyword that receives a
// result may be. Without keywords in the call, no lookup takes place.
c_data* c_named_keys::output(const std::string& name) const {
  const int i = m_arg.keys ? place(name) : -1;
  return i < 0 ? nullptr : m_arg.key(i);
}

const c_data* c_named_keys::get(const std::string& name) const {
  const c_data* value = output(name);
  return value && value->is_defined() ? value : nullptr;
}

bool c_named_keys::flag(const std::string& name, bool otherwise) const {
  const c_data* value = get(name);
  return value ? value->key_set() : otherwise;
}

template <class T>
static void convert(const c_data& v, int n, c_data::e_type type, T* out) {
  c_data::cvt(n, v.type, int(v.kind), v.data(), type, 0, out);
}

bool c_named_keys::read(const std::string& name, int& v) const {
  const c_data* value = get(name);
  if (!value) return false;
  value->check_scalar(pos(name));
  v = value->cvt_i4();
  return true;
}

// The limits concern a keyword that is given. If it is missing, v stays as it was and is not
// tested, so a caller that put a system variable there must check that itself, as read_symbol()
// does.
bool c_named_keys::read(const std::string& name, int& v, int low, int high) const {
  if (!get(name)) return false;
  v = int_key(m_arg, place(name), v, low, high);
  return true;
}

bool c_named_keys::read(const std::string& name, double& v) const {
  const c_data* value = get(name);
  if (value) value->check_scalar(pos(name));
  return read_one(name, v);
}

// One element is enough here, even in an array, whereas read() runs check_scalar() first. Without
// the keyword v is not written, so the caller's preset value remains.
bool c_named_keys::read_one(const std::string& name, double& v) const {
  const c_data* value = get(name);
  if (!value) return false;
  if (value->nelem() != 1) throw c_error(err_scalar_required, pos(name));
  value->check_numstr(pos(name));
  convert(*value, 1, c_data::DOUBLE, &v);
  return true;
}

bool c_named_keys::read_first(const std::string& name, double& v) const {
  const c_data* value = get(name);
  if (value) convert(*value, 1, c_data::DOUBLE, &v);
  return value;
}

bool c_named_keys::read_first(const std::string& name, std::string& v) const { return read_list(name, &v, 1); }

bool c_named_keys::read_pair(const std::string& name, double* v) const {
  if (!get(name)) return false;
  convert(*list_key(m_arg, place(name), 2), 2, c_data::DOUBLE, v);
  return true;
}

// A given list replaces the whole of v: with n = 3, [5] leaves 5, 0, 0 and nothing of the former
// values. Elements beyond n are ignored. If the keyword is missing, v is untouched.
bool c_named_keys::read_list(const std::string& name, double* v, int n) const {
  const c_data* value = get(name);
  if (!value) return false;
  std::fill_n(v, n, 0.);
  convert(*value, std::min(n, value->nelem()), c_data::DOUBLE, v);
  return true;
}

bool c_named_keys::read_list(const std::string& name, std::string* v, int n) const {
  const c_data* value = get(name);
  if (!value) return false;
  c_data texts;
  c_data::cvt_to_string(value, &texts);
  std::fill_n(v, n, std::string());
  std::copy_n(texts.elems<std::string>(), std::min(n, texts.nelem()), v);
  return true;
}

// ---- what all drawing routines have ----

static c_device& prepared(c_device& device) {
  device.prepare();
  return device;
}

// The plot data is asked for through the member `device`, so the class must declare `device`
// before `plot`; members are initialised in the order of their declaration. That also puts
// prepare() ahead of plot().
c_drawing_call::c_drawing_call(const s_arg& a)
    : a(a), keys(a), device(prepared(*a.session->graphics->device)), plot(device.plot()) {}

// The system variables are read first and serve as defaults, which a keyword then overwrites. The
// values stay in this object until set_pen() hands them to the plot data.
void c_drawing_call::read_pen() {
  m_color = *sysvar<int32_t>("P", "COLOR");
  m_linestyle = *sysvar<int32_t>("P", "LINESTYLE");
  m_thick = *sysvar<float>("P", "THICK");
  m_t3d = keys.flag("t3d", *sysvar<int32_t>("P", "T3D"));
  m_noclip = keys.flag("noclip", *sysvar<int32_t>("P", "NOCLIP"));
  keys.read("color", m_color);
  keys.read("linestyle", m_linestyle);
  keys.read("thick", m_thick);
  const bool is_device = keys.flag("device"), is_normal = keys.flag("normal");
  // The flags are added as 0 or 1, so a sum above 1 means that two of the three exclusive keywords
  // are set. With none set, data coordinates apply.
  if (keys.flag("data") + is_device + is_normal > 1)
    throw excluded_keys(a, {keys.place("data"), keys.place("device"), keys.place("normal")});
  m_coord = is_device ? c_device::COORD_DEVICE : is_normal ? c_device::COORD_NORMAL : c_device::COORD_DATA;
}

// Text does not take its line style and thickness from !P. As read_pen() has mixed those with the
// keywords, both are reset to 0 and the keywords read once more.
void c_drawing_call::read_text_pen() {
  read_pen();
  m_linestyle = 0;
  m_thick = 0;
  keys.read("linestyle", m_linestyle);
  keys.read("thick", m_thick);
}

void c_drawing_call::set_pen() {
  if (m_thick < 0) throw c_error(err_range, keys.pos("thick"));
  int* multi = sysvar<int32_t>("P", "MULTI");
  // The counts are corrected in !P.MULTI itself, so the variable afterwards holds at least one
  // column and one row.
  multi[1] = std::max(multi[1], 1);
  multi[2] = std::max(multi[2], 1);
  // What is drawn onto an existing plot uses the layout kept in ms_last_multi, not the present
  // !P.MULTI. A new plot overwrites this copy in take_page(), which therefore has to run after
  // set_pen().
  std::copy_n(c_device::ms_last_multi, 5, plot.m_multi);

  plot.m_device = &device;
  plot.m_coord = m_coord;
  plot.m_color = color_bits(m_color);
  // A line style outside the table is no error: -1 becomes 0, and one that is too large becomes
  // the last style.
  plot.m_linestyle = std::clamp(m_linestyle, 0, n_line_styles - 1);
  plot.m_thick = m_thick;
  plot.m_zvalue = m_zvalue;
  plot.m_zvalue_set = m_zvalue_set;
  plot.m_t3d = m_t3d;
  plot.m_noclip = m_noclip;
  // The matrix is reset first because the plot data belongs to the device and could still hold
  // that of an earlier call when T3D is off.
  plot.m_t = c_plot_t3d();
  if (m_t3d) std::copy_n(sysvar<double>("P", "T"), 16, plot.m_t.m_matrix);
}

void c_drawing_call::read_symbol() {
  plot.m_psym = *sysvar<int32_t>("P", "PSYM");
  plot.m_symsize = 1;
  // read() applies the limits to a given PSYM only, so a value that came from !P.PSYM is tested
  // here.
  if (!keys.read("psym", plot.m_psym, -10, 10) && (plot.m_psym < -10 || plot.m_psym > 10))
    throw c_error(err_range, "!P.PSYM");
  double size = 1;
  keys.read("symsize", size);
  if (size < 0) throw c_error(err_range, keys.pos("symsize"));
  plot.m_symsize = size;
}

void c_drawing_call::read_zvalue() {
  double z;
  m_zvalue_set = keys.read_one("zvalue", z);
  if (!m_zvalue_set) return;
  // Written as a negation so that NaN, for which both comparisons are false, is refused too.
  if (!(z >= 0 && z <= 1)) throw c_error(err_range, keys.pos("zvalue"));
  m_zvalue = z;
}

// The numbers of a value as DOUBLE, behind some free elements.
static void take_numbers(const c_data& v, c_data& out, int skip = 0) {
  // The first `skip` elements are not written here; whoever asks for them has to fill them.
  out.create_vector(c_data::DOUBLE, v.nelem() + skip, c_data::no_zero);
  convert(v, v.nelem(), c_data::DOUBLE, out.elems<double>() + skip);
}

static void count_up(c_data& out, int n, double from) {
  out.create_vector(c_data::DOUBLE, n, c_data::no_zero);
  for (int i = 0; i < n; ++i) out.elems<double>()[i] = from + i;
}

// Values outside the limits become NaN rather than being removed, so X and Y keep the same length.
// A value equal to a limit stays, and with the infinite defaults nothing changes.
static void leave_out(c_data& v, double low, double high) {
  double* const values = v.elems<double>();
  for (int i = 0; i < v.nelem(); ++i)
    if (values[i] < low || values[i] > high) values[i] = NAN;
}

// On entry X holds the radii and Y the angles in radians. Both are read before either is
// overwritten. A radius that leave_out() turned into NaN makes both coordinates NaN.
static void convert_polar(c_plot_data& plot) {
  double *x = plot.m_x.elems<double>(), *y = plot.m_y.elems<double>();
  for (int i = 0; i < plot.m_x.nelem(); ++i) {
    const double radius = x[i], angle = y[i];
    x[i] = radius * std::cos(angle);
    y[i] = radius * std::sin(angle);
  }
}

// A single argument is taken as Y, with X counting 0, 1, 2 and so on. With two, the first is X and
// the second must be an array of the same length. MIN_VALUE and MAX_VALUE limit Y, or the radius
// in a polar plot.
void c_drawing_call::read_curve() {
  const bool is_polar = keys.flag("polar");
  if (is_polar && a.count < 2) throw c_error(err_too_few_args);
  const c_data& first = *a.args[0];
  first.check_def(s_arg::pos(0));
  const int n = first.nelem();
  double low = -INFINITY, high = INFINITY;
  keys.read_one("min_value", low);
  keys.read_one("max_value", high);
  if (a.count < 2) {
    take_numbers(first, plot.m_y);
    leave_out(plot.m_y, low, high);
    return count_up(plot.m_x, n, 0);
  }
  const c_data& second = *a.args[1];
  second.check_array(s_arg::pos(1));
  second.check_pod(s_arg::pos(1));
  second.check_size(n, s_arg::pos(1));
  take_numbers(first, plot.m_x);
  take_numbers(second, plot.m_y);
  // This has to come before the conversion to polar coordinates, after which the radius is no
  // longer there.
  leave_out(is_polar ? plot.m_x : plot.m_y, low, high);
  if (is_polar) convert_polar(plot);
}

// The columns of a 2 x n or 3 x n array.
static void split_points(const c_data& points, c_data* const* out, int skip) {
  const int ndim = points.is_array() ? int(points.desc->ndim) : 0;
  if (ndim != 2) throw c_error(err_invalid_dimension, s_arg::pos(0), ndim);
  const int width = points.desc->extent(0), n = points.desc->extent(1);
  if (width != 2 && width != 3) throw c_error(err_invalid_dimension, s_arg::pos(0), width);
  // The product is formed in 64 bits, as width times points could overflow an int before the
  // comparison.
  if (int64_t(width) * (n + skip) >= 1 << 28) throw c_error(err_too_many_elements);
  c_data all;
  take_numbers(points, all);
  for (int k = 0; k < 3; ++k) {
    out[k]->create_vector(c_data::DOUBLE, n + skip, c_data::zero);
    // The coordinates of a point lie side by side: with width 2, element 7 is the Y of point 3 and
    // goes to index 3 + skip. For width 2 the third vector keeps its zeros.
    for (int i = 0; i < n && k < width; ++i) out[k]->elems<double>()[i + skip] = all.elems<double>()[i * width + k];
  }
}

// Accepts one 2 x n or 3 x n array, or separate vectors that must agree in length. Z is filled
// with zeros when only X and Y are given. The `skip` elements in front of each vector are room for
// the caller.
void c_drawing_call::read_points(int skip) {
  for (int i = 0; i < a.count; ++i) a.args[i]->check_num(s_arg::pos(i));
  c_data* const out[] = {&plot.m_x, &plot.m_y, &plot.m_z};
  if (a.count == 1) return split_points(*a.args[0], out, skip);
  const int n = a.args[0]->nelem();
  for (int i = 1; i < a.count; ++i)
    if (a.args[i]->nelem() != n) throw c_error(err_size_mismatch, s_arg::pos(i));
  for (int i = 0; i < a.count; ++i) take_numbers(*a.args[i], *out[i], skip);
  if (a.count == 2) plot.m_z.create_vector(c_data::DOUBLE, n + skip, c_data::zero);
}

// Wraps the drawing step between init() and fini() of the device. `release` is declared first, so
// its destructor runs last, after fini(), and also if init() throws. When drawing fails, end_all()
// comes before fini(), and the exception goes on to the caller.
void c_drawing_call::draw(void (c_plot_data::*operation)()) {
  struct s_release {
    c_plot_data& plot;
    ~s_release() { plot.release_data(); }
  } release{plot};
  device.init();
  try {
    (plot.*operation)();
  } catch (...) {
    device.end_all();
    device.fini();
    throw;
  }
  device.fini();
}

// ---- what begins a plot ----

void find_range(const c_data& v, int log, double* range) {
  const double* const values = v.elems<double>();
  const auto ends = minmax<double>(v.nelem(), values, true);
  range[0] = ends.min;
  range[1] = ends.max;
  // A logarithmic axis cannot begin at or below 0, so the smallest positive value replaces the
  // minimum: -5, 0, 0.1, 100 gives 0.1 to 100. If no value is positive, the range stays as found.
  if (!log || !(ends.min <= 0 && ends.max > 0)) return;
  range[0] = ends.max;
  for (int i = 0; i < v.nelem(); ++i)
    if (values[i] > 0 && values[i] < range[0]) range[0] = values[i];
}

// A size of 0 counts as not set, so the order is CHARSIZE, then !P.CHARSIZE, then 1. read_axis()
// falls back on the result and must be called later.
void c_plot_call::read_charsize() {
  m_charsize = *sysvar<float>("P", "CHARSIZE");
  double size;
  if (keys.read_first("charsize", size) && size) m_charsize = size;
  if (!m_charsize) m_charsize = 1;
}

void c_plot_call::read_axis(int axis, int style) {
  const char* const variable = axis_names[axis];
  s_axis_request& r = m_axes[axis];
  r.ticks = *sysvar<int32_t>(variable, "TICKS");
  r.minor = *sysvar<int32_t>(variable, "MINOR");
  r.style = style;
  r.title = *sysvar<std::string>(variable, "TITLE");
  std::copy_n(sysvar<double>(variable, "TICKV"), c_plot_axis::max_ticks, r.tickv);
  std::copy_n(sysvar<std::string>(variable, "TICKNAME"), c_plot_axis::max_ticks, r.tickname);
  std::copy_n(sysvar<std::string>(variable, "TICKFORMAT"), c_plot_axis::max_formats, r.tickformat);
  const float own_length = *sysvar<float>(variable, "TICKLEN"), own_size = *sysvar<float>(variable, "CHARSIZE");
  // A 0 in the variable of the axis means that the general setting applies.
  r.ticklen = own_length ? own_length : *sysvar<float>("P", "TICKLEN");
  r.charsize = own_size ? own_size : m_charsize;

  const std::string letter = lower(variable);
  keys.read(letter + "minor", r.minor);
  keys.read(letter + "ticks", r.ticks, 0, c_plot_axis::max_ticks - 1);
  keys.read_first("ticklen", r.ticklen);
  keys.read_first(letter + "ticklen", r.ticklen);
  double size;
  if (keys.read_first("charsize", size) && size) r.charsize = size;
  // CHARSIZE replaces the size of the axis, but the keyword of the axis multiplies it: CHARSIZE=2
  // with XCHARSIZE=1.5 gives 3.
  if (keys.read_first(letter + "charsize", size) && size) r.charsize *= size;
  const c_data* const tickv = keys.get(letter + "tickv");
  keys.read_list(letter + "tickv", r.tickv, c_plot_axis::max_ticks);
  const bool is_one_tick = tickv && tickv->is_array() && tickv->nelem() == 1;  // [0] is; a plain 0 means none
  // Tick values count as set if the first two differ. read_list() fills up with zeros, so a plain
  // 5 passes as 5, 0 but a plain 0 does not; hence the separate test for an array of one element.
  r.has_tickv = r.ticks >= 1 && (is_one_tick || r.tickv[0] != r.tickv[1]);
  // `ticks` counts intervals, one fewer than the marks: four values allow at most 3.
  if (tickv && r.has_tickv) r.ticks = std::min(r.ticks, tickv->nelem() - 1);
  const bool has_names = keys.read_list(letter + "tickname", r.tickname, c_plot_axis::max_ticks);
  // Trailing empty names are not counted, unless the keyword supplied the list and at least one
  // name has text; then its full length counts, so ['a', 'b', ''] has 3 names. prepare() compares
  // this number with the number of ticks.
  r.names = c_plot_axis::max_ticks;
  while (r.names > 0 && r.tickname[r.names - 1].empty()) --r.names;
  if (has_names && r.names > 0) r.names = keys.get(letter + "tickname")->nelem();
  keys.read_list(letter + "tickformat", r.tickformat, c_plot_axis::max_formats);
  keys.read(letter + "style", r.style, 0, 31);
  keys.read(letter + "gridstyle", r.gridstyle, 0, n_line_styles - 1);
  keys.read_first(letter + "title", r.title);
}

void c_plot_call::read_position() {
  plot.m_position_given = plot.m_region_given = 0;
  const float* region = sysvar<float>("P", "REGION");
  // Equal first and third values, such as four zeros, mean that the variable is not set.
  if (region[0] != region[2]) {
    std::copy_n(region, 4, plot.m_region);
    plot.m_region_given = 1;
  }
  const float* position = sysvar<float>("P", "POSITION");
  if (position[0] != position[2]) {
    std::copy_n(position, 4, plot.m_position);
    // !P.POSITION supplies X and Y only, so Z gets the full extent from 0 to 1, as it does below
    // for a POSITION of four elements.
    plot.m_position[4] = 0;
    plot.m_position[5] = 1;
    plot.m_position_given = 1;
  }

  const c_data* given = keys.get("position");
  if (!given) return;
  const int place = keys.pos("position"), n = given->nelem();
  given->check_array(place);
  if (n != 4 && n != 6) throw c_error(err_size_mismatch, place);
  double p[6] = {0, 0, 0, 0, 0, 1};
  convert(*given, n, c_data::DOUBLE, p);
  // Needs m_coord from read_pen(). Only normal coordinates are limited to 0 to 1; for the others
  // it is enough that the values are finite and the box has a width and a height.
  const bool is_normal = m_coord == c_device::COORD_NORMAL;
  const auto is_wrong = [&](double v) { return !std::isfinite(v) || (is_normal && (v < 0 || v > 1)); };
  if (std::any_of(p, p + 6, is_wrong) || p[0] == p[2] || p[1] == p[3]) throw c_error(err_range, place);
  std::copy_n(p, 6, plot.m_position);
  plot.m_position_given = 1;
}

void c_plot_call::read_margins() {
  constexpr float usual[][2] = {{10, 3}, {4, 2}};
  double* const margins[] = {m_xmargin, m_ymargin};
  for (const c_device::e_axis axis : {c_device::AXIS_X, c_device::AXIS_Y}) {
    const float* const set = sysvar<float>(axis_names[axis], "MARGIN");
    std::copy_n(set, 2, margins[axis]);
    const bool is_given = keys.read_pair(lower(axis_names[axis]) + "margin", margins[axis]);
    // Margins may grow only if the keyword is missing and the variable still has its usual values.
    // A margin that was chosen explicitly is kept as it is.
    m_margins_grow[axis] = !is_given && std::equal(set, set + 2, usual[axis]);
  }
}

int c_plot_call::read_log(c_device::e_axis axis, int otherwise) const {
  const std::string letter = lower(axis_names[axis]), log = letter + "log", type = letter + "type";
  const bool has_type = axis != c_device::AXIS_Z && keys.get(type);  // ZTYPE has no effect
  // A keyword that is given decides even if it is 0: XLOG=0 makes the axis linear although it was
  // logarithmic before. With both given, one that is set is enough.
  if (!keys.get(log) && !has_type) return otherwise;
  return keys.flag(log) || (has_type && keys.flag(type));
}

// The order matters: read_position() depends on the coordinates that read_pen() chooses, and
// read_axis() on the size from read_charsize(). The is_log values must be there before read_grid()
// looks for ranges.
void c_plot_call::read_keywords(int x_style, int y_style, int z_style) {
  read_pen();
  read_zvalue();
  m_background = *sysvar<int32_t>("P", "BACKGROUND");
  keys.read("background", m_background);
  m_erase = !keys.flag("noerase", *sysvar<int32_t>("P", "NOERASE"));
  m_nodata = keys.flag("nodata");
  read_charsize();

  const int styles[] = {x_style, y_style, z_style};
  for (const c_device::e_axis axis : {c_device::AXIS_X, c_device::AXIS_Y, c_device::AXIS_Z}) {
    read_axis(axis, styles[axis]);
    is_log[axis] = 0;
    // Without a Z axis, ZRANGE and ZLOG are not looked at and the axis stays linear.
    if (axis == c_device::AXIS_Z && !has_z) continue;
    keys.read_pair(lower(axis_names[axis]) + "range", m_axes[axis].range);
    is_log[axis] = read_log(axis, a.session->graphics->axis_type(axis));
  }
  read_margins();
  read_position();
  keys.read_first("title", m_title);
}

bool c_plot_call::has_tick_range(c_device::e_axis axis) const {
  return m_axes[axis].has_tickv && m_axes[axis].ticks >= 1;
}

// X or Y of a grid: a value for each column or row, or one for each point.
static void read_grid_side(const c_data& v, int i, int n, int n_points, c_data& out, int log, double* range) {
  v.check_array(s_arg::pos(i));
  if (v.desc->ndim != 1 && v.desc->ndim != 2) throw c_error(err_invalid_dimension, s_arg::pos(i), int(v.desc->ndim));
  v.check_size(v.desc->ndim == 1 ? n : n_points, s_arg::pos(i));
  out.create_array(c_data::DOUBLE, v.desc, c_data::no_zero);
  convert(v, v.nelem(), c_data::DOUBLE, out.elems<double>());
  find_range(out, log, range);
}

void c_plot_call::read_grid() {
  const c_data& z = *a.args[0];
  z.check_array(s_arg::pos(0));
  if (z.desc->ndim < 2) throw c_error(err_too_few_subscripts, s_arg::pos(0));
  if (z.desc->ndim > 2) throw c_error(err_too_many_subscripts, s_arg::pos(0));
  const int nx = z.desc->extent(0), ny = z.desc->extent(1);
  if (nx < 2 || ny < 2) throw c_error(err_range, s_arg::pos(0));
  // The length 0 for vectors is never used, as Z was found to have two dimensions above and is
  // measured by its number of points.
  read_grid_side(z, 0, 0, z.nelem(), plot.m_z, is_log[2], range[2]);
  plot.m_n_args = a.count;
  if (a.count == 3) {
    read_grid_side(*a.args[1], 1, nx, z.nelem(), plot.m_x, is_log[0], range[0]);
    read_grid_side(*a.args[2], 2, ny, z.nelem(), plot.m_y, is_log[1], range[1]);
    return;
  }
  const int n[] = {nx, ny};
  c_data* const out[] = {&plot.m_x, &plot.m_y};
  for (int side = 0; side < 2; ++side) {
    // Without X and Y the columns and rows are numbered, from 1 on a logarithmic axis, which has
    // no place for 0: five columns give 1 to 5 there and 0 to 4 otherwise.
    const double first = is_log[side] ? 1 : 0;
    count_up(*out[side], n[side], first);
    range[side][0] = first;
    range[side][1] = first + n[side] - 1;
  }
}

// The first value of !P.MULTI counts the plots left on the page.
void c_plot_call::take_page() {
  int* multi = sysvar<int32_t>("P", "MULTI");
  const int64_t n = int64_t(std::max(multi[1], 1)) * std::max(multi[2], 1);
  if (n > INT32_MAX) throw c_error(err_range);
  const bool begins = multi[0] < 1;
  // For a page of 2 x 2 the count goes from 0 to 4 and is 3 after the first plot; the fourth
  // leaves 0, so the fifth begins a page again. With a single plot it stays 0, and each plot
  // begins a page.
  if (begins) multi[0] = n > 1 ? int(n) : 0;
  plot.m_erase = begins && (m_erase || device.wants_other_page());
  plot.m_erase_region = !begins && m_erase;
  // The copy is taken before the count goes down, so it still includes the plot about to be drawn.
  std::copy_n(multi, 5, plot.m_multi);
  if (n > 1) --multi[0];
}

// Hands what read_keywords() collected to the plot data, with the data ranges as the fallback for
// the axes. The ranges therefore have to be found before this is called.
void c_plot_call::set_frame() {
  set_pen();
  take_page();
  plot.m_nodata = m_nodata;
  plot.m_background = color_bits(m_background);
  plot.m_charsize = m_charsize;
  plot.m_title = m_title;
  std::copy_n(m_xmargin, 2, plot.m_xmargin);
  std::copy_n(m_ymargin, 2, plot.m_ymargin);
  std::copy_n(m_margins_grow, 2, plot.m_margins_grow);
  for (const c_device::e_axis axis : {c_device::AXIS_X, c_device::AXIS_Y, c_device::AXIS_Z}) {
    const double* given = m_axes[axis].range;
    // Two equal ends, as in [0, 0], ask for the range of the data.
    const bool is_given = given[0] != given[1];
    prepare(plot.m_axis[axis], axis, is_log[axis], is_given ? c_plot_axis::wanted : c_plot_axis::of_data,
            is_given ? given : range[axis]);
    // The ticks can be read as soon as the axis is prepared, so this output is stored before
    // anything is drawn.
    if (c_data* ticks = keys.output(lower(axis_names[axis]) + "tick_get")) {
      c_data values;
      plot.m_axis[axis].get_ticks(&values);
      s_arg::put(ticks, std::move(values));
    }
  }
}

void c_plot_call::prepare(c_plot_axis& to, c_device::e_axis axis, int log, c_plot_axis::e_limits limits,
                          const double* ends) {
  const s_axis_request& r = m_axes[axis];
  to.set_ticks(r.ticks, r.minor, r.ticklen, r.tickv, r.tickname, r.tickformat);
  to.m_has_tickv = r.has_tickv;
  // With `ticks` intervals there are ticks + 1 marks, and each needs a name.
  to.m_has_all_names = r.names == r.ticks + 1;
  to.m_charsize = r.charsize;
  to.m_label_size = 0.015 * r.charsize;
  to.init(&device, axis, r.style, r.gridstyle, log, limits, ends[0], ends[1], r.title);
}

// Sets up one axis in the fourth slot, apart from the three of the plot. Without a range keyword
// it takes over the type and range of the existing plot.
void c_plot_call::set_extra_axis(c_device::e_axis axis, int style) {
  read_charsize();
  read_axis(axis, style);
  int log = *sysvar<int32_t>(axis_names[axis], "TYPE");
  double ends[2];
  const bool is_given = keys.read_pair(lower(axis_names[axis]) + "range", ends);
  if (is_given) {
    log = read_log(axis, log);
  } else {
    std::copy_n(a.session->graphics->plot_range(axis), 2, ends);
    // The range of a logarithmic plot is kept as exponents, while prepare() is given plain values:
    // 2 becomes 100.
    for (double& v : ends) v = log ? std::pow(10, v) : v;
  }
  prepare(plot.m_axis[3], axis, log, is_given ? c_plot_axis::wanted : c_plot_axis::of_plot, ends);
  plot.m_axis[3].save_range(plot.m_save);
}

}  // namespace tq
