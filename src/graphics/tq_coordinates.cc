// The way of a point from data values to device units, and what lies of an image on the surface.
#include <algorithm>
#include <cmath>

#include "graphics/tq_device.h"

namespace tq {

// A linear map v * m_slope + m_offset that takes da to na and db to nb. With log set, 1 to 1000 on
// 0.1 to 0.7 becomes 0 to 3, so the slope is 0.2, the offset 0.1, and the value 10 lands at 0.3.
// Equal ends give slope 0, which puts finite values at na instead of dividing by zero.
void s_axis_scale::init(int log, double da, double db, double na, double nb) {
  if (log) da = std::log10(da), db = std::log10(db);
  m_log = log;
  m_slope = da == db ? 0 : (nb - na) / (db - da);
  m_offset = na - da * m_slope;
}

void s_axis_scale::cvt_dat2nor(double& v) const { v = (m_log ? std::log10(v) : v) * m_slope + m_offset; }

double s_axis_scale::data_at(double normal) const {
  const double v = (normal - m_offset) / m_slope;
  return m_log ? std::pow(10, v) : v;
}

void c_device::set_axis(e_axis axis, int log, double da, double db, double na, double nb) {
  m_scale[axis].init(log, da, db, na, nb);
}

void c_device::forget_plot() {
  for (const e_axis axis : {AXIS_X, AXIS_Y, AXIS_Z}) {
    set_axis(axis, 0, 0, 1, 0, 1);
    m_window[axis][0] = 0;
    m_window[axis][1] = 1;
  }
  m_t3d = 0;
  m_has_view = m_in_view = m_is_put_back = false;
  // Must stand between the lines around it: page_part gives the whole surface while m_in_view is
  // set or once m_region_set is 0. The members not named here go back to their defaults.
  m_texts = {m_texts.x * page_part(AXIS_X).size, m_texts.y * page_part(AXIS_Y).size};  // as large on the surface
  m_region_set = 0;
}

void c_device::cvt_dat2nor(double& x, double& y, double& z) const {
  m_scale[AXIS_X].cvt_dat2nor(x);
  m_scale[AXIS_Y].cvt_dat2nor(y);
  m_scale[AXIS_Z].cvt_dat2nor(z);
}

void c_device::turn(double& x, double& y, double& z) const {
  if (!m_t3d) return;
  // The point is captured by value, since x and y are overwritten below while the later rows still
  // need the old ones.
  const auto row = [t = m_t, x, y, z](int i) {
    return t[4 * i] * x + t[4 * i + 1] * y + t[4 * i + 2] * z + t[4 * i + 3];
  };
  const double w = row(3);
  if (w == 0) throw c_error(err_never_happens, "");
  x = row(0) / w;
  y = row(1) / w;
  z = row(2) / w;
}

void c_device::cvt_nor2rot(double& x, double& y, double& z) const {
  turn(x, y, z);
  // The region comes after the matrix and leaves z alone.
  if (m_region_set) {
    x = x * m_region.across.size + m_region.across.start;
    y = y * m_region.up.size + m_region.up.start;
  }
}

// Made for truncation: on 640 units, 0 gives 0.499 and so unit 0, and 1 gives 639.499 and so unit
// 639.
void c_device::cvt_rot2dev(double& x, double& y) const {
  x = (m_x_size - 1) * x + 0.499;
  y = (m_y_size - 1) * y + 0.499;
}

void c_device::cvt_dat2rot(double& x, double& y, double& z) const {
  cvt_dat2nor(x, y, z);
  cvt_nor2rot(x, y, z);
}

void c_device::cvt_nor2dev(double& x, double& y, double& z) const {
  cvt_nor2rot(x, y, z);
  cvt_rot2dev(x, y);
}

void c_device::cvt_dat2dev(double& x, double& y, double& z) const {
  cvt_dat2nor(x, y, z);
  cvt_nor2dev(x, y, z);
}

double c_device::lowest_value(e_axis axis) const {
  // On an axis that runs backwards the lowest value is at the upper end, so the comparison picks
  // index 1. With data 10 to 0 on 0 to 1 the slope is -0.1, and data_at(1) gives 0.
  return m_scale[axis].data_at(m_window[axis][m_scale[axis].m_slope < 0]);
}

s_page_part c_device::page_part(e_axis axis) const {
  if (!m_region_set || m_in_view || axis == AXIS_Z) return {};
  return axis == AXIS_X ? m_region.across : m_region.up;
}

void c_device::cvt_page2dev(double& x, double& y, double& z, bool in_view) const {
  // In the view, the region applies too; otherwise only the matrix does.
  if (in_view) return cvt_nor2dev(x, y, z);
  turn(x, y, z);
  cvt_rot2dev(x, y);
}

void c_device::set_region(e_coord coord, const double* r) {
  // Divides by size - 1 because cvt_rot2dev multiplies by it; so device units come back where they
  // were.
  const double width = coord == COORD_DEVICE ? m_x_size - 1 : 1, height = coord == COORD_DEVICE ? m_y_size - 1 : 1;
  m_region_set = 1;
  m_region.across = {(r[2] - r[0]) / width, r[0] / width};
  m_region.up = {(r[3] - r[1]) / height, r[1] / height};
}

void c_device::set_multi(const int* multi) {
  const int columns = multi[1], rows = multi[2];
  // multi[0] counts the plots still to come, so k is the number of this cell, from 0.
  const int64_t n = int64_t(columns) * rows, k = n - multi[0];
  m_region_set = n > 1;
  // Also keeps a page without columns or rows from the divisions below.
  if (!m_region_set) return;
  // multi[4] fills column by column. With 3 columns, 2 rows and k = 4, the cell is row 1, column 1
  // without it, and row 0, column 2 with it.
  const int64_t row = multi[4] ? k % rows : k / columns, column = multi[4] ? k / rows : k % columns;
  m_region.across = {1. / columns, 1. / columns * column};
  m_region.up = {1. / rows, 1. / rows * (rows - 1 - row)};  // row 0 is at the top
}

double c_device::normal_shape() const {
  const double part = m_region_set ? std::abs(m_region.across.size / m_region.up.size) : 1;
  const double shape = double(m_x_size) / m_y_size * part;
  // A surface or region without extent would give 0, infinity or NaN; callers get a square
  // instead.
  return shape > 0 && std::isfinite(shape) ? shape : 1;
}

s_visible c_device::calc_pos(const s_image& image) const {
  // Along one side: what is cut off before the surface, and what remains.
  const auto clip = [](int64_t at, int64_t shown, int64_t size, int64_t& cut, int64_t& left) {
    // An image of 100 units at -10 on a side of 50 loses 10 before the surface and 40 behind it;
    // 50 remain.
    cut = std::max<int64_t>(-at, 0);
    left = std::max<int64_t>(shown - cut - std::max<int64_t>(at + shown - size, 0), 0);
  };
  int64_t left = image.x, bottom = image.y;
  if (image.pos >= 0) {
    // At least 1, as an image wider than the surface would otherwise lead to a division by zero.
    const int columns = std::max(m_x_size / image.xsize, 1);
    left = int64_t(image.pos % columns) * image.xsize;
    // Places count from the top, device units from the bottom. On 640 by 512, place 4 of images of
    // 200 by 100 has 3 columns, so left is 200 and bottom 312.
    bottom = m_y_size - (image.pos / columns + int64_t(1)) * image.ysize;
  }
  int64_t sx, sy, sw, sh;
  clip(left, image.xsize, m_x_size, sx, sw);
  clip(bottom, image.ysize, m_y_size, sy, sh);
  if (!sw || !sh) return {};
  // Taken while sx and sy are still device units; to_pixels turns them into columns and rows of
  // the image.
  const int x = int(left + sx), y = int(bottom + sy);
  // All pixels of which one sees a part.
  const auto to_pixels = [](int64_t& first, int64_t& count, int size, int n) {
    // The end is rounded up and the first down. For 10 pixels shown in 25 units, units 6 to 10
    // give end 5 and first 2, so columns 2 to 4.
    const int64_t end = ((first + count) * n + size - 1) / size;
    first = first * n / size;
    count = end - first;
  };
  to_pixels(sx, sw, image.xsize, image.nx);
  to_pixels(sy, sh, image.ysize, image.ny);
  return {x, y, int(sx), int(sy), int(sw), int(sh)};
}

}  // namespace tq
