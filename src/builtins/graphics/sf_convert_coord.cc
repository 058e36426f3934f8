// CONVERT_COORD: points in data, normal or device coordinates, as the last plot has left their relation.
#include <vector>

#include "builtins/tq_args.h"
#include "builtins/tq_excluded.h"
#include "graphics/tq_graphics.h"
#include "graphics/tq_plot.h"
#include "session/tq_session.h"

namespace tq {

// Converts points between the coordinate systems and returns them as a 3 x n array. The input is
// first spread into x, y, z triples in double precision, then the axes and the view are loaded
// into the device's plot, and each triple is converted in place. The axes must be loaded before
// the loop, since the device's conversions depend on them. Only the finished numbers are narrowed
// to FLOAT, unless DOUBLE is asked for.
TQ_KEYWORDS(sf_convert_coord, data, device, double, normal, t3d, to_data, to_device, to_normal);

// The one system that is named; data without any.
static c_device::e_coord system_of(const s_arg& a, int data, int normal, int device) {
  const bool is_normal = a.key_set(normal), is_device = a.key_set(device);
  // The flags add up as 0 or 1 each, so a sum above 1 means that two systems were named.
  if (a.key_set(data) + is_normal + is_device > 1) throw excluded_keys(a, {data, normal, device});
  return is_normal ? c_device::COORD_NORMAL : is_device ? c_device::COORD_DEVICE : c_device::COORD_DATA;
}

static void read_values(const c_data* v, int32_t n, double* out) {
  c_data::cvt(n, v->type, int(v->kind), v->data(), c_data::DOUBLE, 0, out);
}

// x, y and z of each point: out of 2 or 3 x n numbers, or of an argument for each.
static std::vector<double> read_points(const s_arg& a) {
  const c_data* first = a.args[0];
  first->check_def(s_arg::pos(0));
  const unsigned ndim = first->is_array() ? first->desc->ndim : 0;
  if (ndim > 2) throw c_error(err_invalid_dimension, s_arg::pos(0), int(ndim));
  std::vector<double> points, values(first->nelem());
  if (ndim == 2) {
    const int parts = first->desc->extent(0);
    if (a.count > 1) throw c_error(err_too_many_args, 0, 1);
    if (parts != 2 && parts != 3) throw c_error(err_invalid_dimension, s_arg::pos(0), parts);
    read_values(first, first->nelem(), values.data());
    // Every point gets three places, zeroed by resize, so z is 0 where only x and y are given: 2 x
    // 4 numbers become 12.
    points.resize(values.size() / parts * 3);
    // With 2 parts, value 5 is the y of point 2 and goes to place 2 * 3 + 1 = 7.
    for (size_t i = 0; i < values.size(); ++i) points[i / parts * 3 + i % parts] = values[i];
    return points;
  }
  if (a.count == 1) throw c_error(err_too_few_args);
  const int32_t n = first->nelem();
  points.resize(size_t(n) * 3);
  for (int k = 0; k < a.count; ++k) {
    a.args[k]->check_def(s_arg::pos(k));
    // This has to come before the values are read, because the buffer has room for just the n
    // numbers of the first argument.
    if (a.args[k]->nelem() != n) throw c_error(err_size_mismatch, s_arg::pos(k));
    read_values(a.args[k], n, values.data());
    // Argument k fills place k of each triple, so a missing third argument leaves z at 0. The
    // stride of 3 has no room for more than three arguments.
    for (int32_t i = 0; i < n; ++i) points[size_t(i) * 3 + k] = values[i];
  }
  return points;
}

// Those of the last plot are seen as it has left them; others, which the program has put back, as drawings see them.
static void take_axes(c_device& device, bool has_view) {
  c_plot_data& plot = device.plot();
  plot.m_device = &device;
  plot.m_t3d = has_view;
  plot.load_axes();
  if (!device.m_is_put_back) return;
  // Starts from a fresh matrix, which stays in force when there is no view; use_matrix comes last
  // so that it sees the final one.
  plot.m_t = c_plot_t3d();
  if (has_view) std::copy_n(sysvar<double>("P", "T"), 16, plot.m_t.m_matrix);
  plot.use_matrix();
}

void sf_convert_coord(const s_arg& a) {
  const c_device::e_coord from = system_of(a, k_data, k_normal, k_device);
  const c_device::e_coord to = system_of(a, k_to_data, k_to_normal, k_to_device);
  std::vector<double> points = read_points(a);
  c_device& device = *a.session->graphics->device;
  device.prepare();
  // Compares the values of e_coord, so their order matters here. The loop has branches only for
  // normal to device, data to device and data to normal.
  if (from > to) throw c_error(err_not_implemented, "this direction");
  take_axes(device, a.key_set(k_t3d) || *sysvar<int32_t>("P", "T3D"));
  const s_page_part across = device.page_part(c_device::AXIS_X), up = device.page_part(c_device::AXIS_Y);
  // When both systems are the same the loop is skipped, and the points are only brought into the
  // shape and type of the result.
  for (size_t i = 0; i < points.size() && from != to; i += 3) {
    double &x = points[i], &y = points[i + 1], &z = points[i + 2];
    if (from == c_device::COORD_NORMAL) {
      device.cvt_page2dev(x, y, z, device.m_in_view);
    } else if (to == c_device::COORD_DEVICE) {
      device.cvt_dat2dev(x, y, z);
    } else {
      device.cvt_dat2nor(x, y, z);
      // cvt_dat2nor gives a place within the plot's part of the page, which is now mapped to the
      // whole page: for a part that starts at 0.5 and is 0.5 wide, 0.4 becomes 0.7. z stays as it
      // is.
      x = across.start + across.size * x;
      y = up.start + up.size * y;
    }
  }
  const c_data::e_type type = a.key_set(k_double) ? c_data::DOUBLE : c_data::FLOAT;
  const int32_t extents[] = {3, int32_t(points.size() / 3)};
  a.result->create_array(type, 2, extents, c_data::no_zero);
  c_data::cvt(int(points.size()), c_data::DOUBLE, 0, points.data(), type, 0, a.result->data());
}

}  // namespace tq
