// T3D, SURFR and SCALE3D: the matrix !P.T, through which drawings with /T3D are seen.
#include <algorithm>
#include <cmath>

#include "builtins/graphics/tq_drawing_call.h"
#include "builtins/tq_args.h"

namespace tq {

// Computes 4 x 4 view matrices and stores them in !P.T. T3D modifies a starting matrix step by
// step, SURFR makes a new one from two angles, and SCALE3D fits the present one to the cube. Each
// works on a local copy and writes it back at the end, so an error on the way leaves !P.T as it
// was.
TQ_KEYWORDS(sp_t3d, matrix, oblique, perspective, reset, rotate, scale, translate, xyexch, xzexch, yzexch);
TQ_KEYWORDS(sp_surfr, ax, az);

static constexpr double degree = 0.017453292519943295;

static double* matrix() { return sysvar<double>("P", "T"); }

// The n numbers of a keyword; false when it isn't given.
static bool read_numbers(const s_arg& a, int key, int n, double* v) {
  const c_data* value = list_key(a, key, n);
  if (value) c_data::cvt(n, value->type, 0, value->data(), c_data::DOUBLE, 0, v);
  return value;
}

static void read_start(const s_arg& a, c_plot_t3d& t) {
  // A matrix given as argument replaces that of !P.T, and reset replaces either; the argument is
  // checked even then.
  std::copy_n(matrix(), 16, t.m_matrix);
  if (const c_data* given = a.arg(0)) {
    given->check_array(s_arg::pos(0));
    given->check_size(16, s_arg::pos(0));
    given->check_num(s_arg::pos(0));
    c_data::cvt(16, given->type, 0, given->data(), c_data::DOUBLE, 0, t.m_matrix);
  }
  if (a.key_set(sp_t3d_key::k_reset)) t.reset();
}

static void exchange(c_plot_t3d& t, int column, int other) {
  // Steps through the four rows of the flat matrix: columns 0 and 1 exchange the elements 0 and 1,
  // 4 and 5, 8 and 9, 12 and 13.
  for (int row = 0; row < 16; row += 4) std::swap(t.m_matrix[row + column], t.m_matrix[row + other]);
}

void sp_t3d(const s_arg& a) {
  c_plot_t3d t;
  read_start(a, t);
  double v[3];
  // The steps are applied in this fixed order, whatever the order of the keywords. It matters,
  // since matrix products depend on the order of their factors.
  if (read_numbers(a, k_translate, 3, v)) t.translate(v[0], v[1], v[2]);
  if (read_numbers(a, k_scale, 3, v)) t.scale(v[0], v[1], v[2]);
  if (read_numbers(a, k_rotate, 3, v)) t.rotate(v[0] * degree, v[1] * degree, v[2] * degree);
  if (a.key(k_perspective)) {
    const double distance = double_key(a, k_perspective, 0);
    // A distance of 4 puts -0.25 into the last row.
    const double m[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, -1 / distance, 1};
    t.compose(m);
  }
  if (read_numbers(a, k_oblique, 2, v)) {
    // The two numbers are a length and an angle in degrees: 0.5 and 60 give dx = 0.25 and dy =
    // 0.433. The third row of the matrix is all zeros, which flattens the depth.
    const double dx = v[0] * std::cos(v[1] * degree), dy = v[0] * std::sin(v[1] * degree);
    const double m[] = {1, 0, dx, 0, 0, 1, dy, 0, 0, 0, 0, 0, 0, 0, 0, 1};
    t.compose(m);
  }
  if (a.key_set(k_xyexch)) exchange(t, 0, 1);
  if (a.key_set(k_xzexch)) exchange(t, 0, 2);
  if (a.key_set(k_yzexch)) exchange(t, 1, 2);

  c_data* out = a.key(k_matrix);
  // With the matrix keyword the result goes only to the caller's variable, and !P.T keeps its
  // value.
  if (!out) {
    std::copy_n(t.m_matrix, 16, matrix());
    return;
  }
  c_data result;
  constexpr int32_t extents[] = {4, 4};
  result.create_array(c_data::DOUBLE, 2, extents, c_data::no_zero);
  result.copy_array_data(t.m_matrix);
  s_arg::put(out, std::move(result));
}

void sp_surfr(const s_arg& a) {
  const c_named_keys keys(a);
  double ax = 30, az = 30;
  keys.read_one("ax", ax);
  keys.read_one("az", az);
  c_plot_t3d t;
  t.view(ax, az);
  std::copy_n(t.m_matrix, 16, matrix());
}

void sp_scale3d(const s_arg&) {
  c_plot_t3d t;
  std::copy_n(matrix(), 16, t.m_matrix);
  t.fit_cube();
  std::copy_n(t.m_matrix, 16, matrix());
}

}  // namespace tq
