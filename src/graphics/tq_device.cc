// What all graphics devices share: their defaults, colours, images, and drawings made of simpler ones.
#include "graphics/tq_device.h"

#include <algorithm>
#include <cmath>

#include "graphics/tq_graphics.h"

namespace tq {

uint8_t c_device::ms_r[256], c_device::ms_g[256], c_device::ms_b[256];
int c_device::ms_last_multi[5] = {0, 1, 1, 1, 0};
// A constant initial value is in place before any constructor of a static object runs, so devices
// in other files can enter themselves in the list at program start, in whatever order.
const c_device_type* c_device_type::ms_first = nullptr;

// Each new type puts itself in front, so the search begins with the one made known last. Names
// must match exactly, case included.
const c_device_type* c_device_type::find(const std::string& name) {
  const c_device_type* type = ms_first;
  while (type && type->name != name) type = type->m_next;
  return type;
}

c_device::c_device(const char* name, e_kind kind)
    : m_name(name), m_kind(kind), m_plot(std::make_unique<c_plot_data>()) {}
// Defined here because deleting m_plot needs the complete c_plot_data, which the header only
// declares.
c_device::~c_device() = default;

void c_device::set_defaults(const s_defaults& d) {
  m_decomposed = 1;
  set_size(d.x_size, d.y_size);
  m_legible = 0.15 * d.units_per_cm;
  // The table belongs to all devices, so resetting one device makes it grey for the others too.
  for (int i = 0; i < 256; ++i) ms_r[i] = ms_g[i] = ms_b[i] = uint8_t(i);
  m_line_color = m_fill_color = -1;

  *sysvar<std::string>("D", "NAME") = m_name;
  const struct {
    const char* field;
    int value;
  } numbers[] = {{"X_CH_SIZE", d.char_width}, {"Y_CH_SIZE", d.char_height}, {"N_COLORS", 1 << 24},
                 {"TABLE_SIZE", 256},         {"WINDOW", d.window},         {"FLAGS", d.flags}};
  for (const auto& n : numbers) *sysvar<int32_t>("D", n.field) = n.value;
  *sysvar<float>("D", "X_PX_CM") = *sysvar<float>("D", "Y_PX_CM") = float(d.units_per_cm);
  *sysvar<int32_t>("P", "BACKGROUND") = d.background;
  *sysvar<int32_t>("P", "COLOR") = d.color;
}

// Keeps the members, which the conversions use, equal to the sizes in !D.
void c_device::set_size(int width, int height) {
  m_x_size = *sysvar<int32_t>("D", "X_SIZE") = *sysvar<int32_t>("D", "X_VSIZE") = width;
  m_y_size = *sysvar<int32_t>("D", "Y_SIZE") = *sysvar<int32_t>("D", "Y_VSIZE") = height;
}

// Other keys leave value as it was.
void c_device::param(e_key key, c_data* value) {
  if (key == device_key::get_decomposed) value->set_i4(m_decomposed);
  if (key == device_key::get_visual_depth) value->set_i4(24);
  if (key == device_key::get_visual_name) value->set_sg("TrueColor");
}

void c_device::get_image(int, int, int, int, int, int, uint8_t*) { throw c_error(err_device_operation); }
void c_device::cursor(int&, int&, int) { throw c_error(err_device_operation); }
void c_device::show_cursor(int, int, int) { throw c_error(err_device_operation); }

// Paths go first, so that one begun within a group ends before the group does.
void c_device::end_all() {
  while (m_paths > 0) end_path();
  while (m_groups > 0) end_group();
}

// z matters only through the 3-D matrix, which can shift x and y by it; line_dev takes no depth.
void c_device::line_nor(double x0, double y0, double z0, double x1, double y1, double z1) {
  cvt_nor2dev(x0, y0, z0);
  cvt_nor2dev(x1, y1, z1);
  line_dev(x0, y0, x1, y1);
}

// The edges are drawn after the area, which would otherwise cover their inner half. Each call of
// set_color passes -1 for the colour that it leaves alone.
void c_device::fill_draw_dev(const double* x, const double* y, int fill_color, int edge_color) {
  set_color(-1, fill_color);
  fill_dev(x, y);
  set_color(edge_color, -1);
  for (int i = 0; i < 4; ++i) line_dev(x[i], y[i], x[(i + 1) % 4], y[(i + 1) % 4]);
}

// The brighter, the more the cell faces the viewer: by the z part of its normal, from its two diagonals. The region
// that the plot lies in, of that width and height, doesn't count.
static int grey_level(const double* x, const double* y, const double* z, double width, double height) {
  // Dividing by the region's size undoes its scaling of x and y, which z never had; otherwise
  // small plots would be shaded differently.
  const double ax = (x[0] - x[2]) / width, ay = (y[0] - y[2]) / height, az = z[0] - z[2];
  const double bx = (x[1] - x[3]) / width, by = (y[1] - y[3]) / height, bz = z[1] - z[3];
  // A flat unit square has a cross product of 2 and diagonals of length sqrt(2), so the ratio is 1
  // and the grey 255. Rising by 1 over its depth, it has 2 / 3, whose root gives 209. The absolute
  // value makes both sides of a cell look alike.
  const double grey = 255.999 * std::sqrt(std::abs(ax * by - ay * bx) /
                                          std::sqrt((ax * ax + ay * ay + az * az) * (bx * bx + by * by + bz * bz)));
  // 0 / 0 is NaN, which fails the comparison and gives black.
  return grey >= 0 ? int(std::min(grey, 255.)) : 0;  // a diagonal without length has no direction
}

void c_device::fill_draw(e_coord coord, const double* x, const double* y, const double* z, e_fill fill) {
  double px[4], py[4], pz[4];
  for (int i = 0; i < 4; ++i) {
    px[i] = x[i], py[i] = y[i], pz[i] = z[i];
    // Other coordinates are taken as they are, past matrix and region.
    if (coord == COORD_DATA) cvt_dat2rot(px[i], py[i], pz[i]);
  }
  const double width = m_region_set ? m_region.across.size : 1, height = m_region_set ? m_region.up.size : 1;
  // Repeats the grey in all three bytes, 0x80 as 0x808080. The lowest byte is then also the right
  // index when colours aren't decomposed.
  const int grey = fill == FILL_SHADED ? grey_level(px, py, pz, width, height) * 0x010101 : 0;
  // Only after the shading, which compares x and y with z in normal units.
  for (int i = 0; i < 4; ++i) cvt_rot2dev(px[i], py[i]);
  if (fill == FILL_SHADED)
    fill_draw_dev(px, py, grey, grey);
  else
    fill_draw_dev(px, py, m_background, m_color);
}

// Decomposed, 0x102030 looks up red at 0x30, green at 0x20 and blue at 0x10. Otherwise the lowest
// byte is the index for all three.
s_rgb c_device::rgb(int color) const {
  const int green = m_decomposed ? color >> 8 : color, blue = m_decomposed ? color >> 16 : color;
  return {ms_r[color & 255], ms_g[green & 255], ms_b[blue & 255]};
}

// Rows count as they are stored; image.order isn't looked at here.
void c_device::image_row(const s_image& image, int row, int first, int n, uint8_t* rgb) const {
  const int64_t nx = image.nx, by_pixel = image.true_color == 1, by_row = image.true_color == 2;
  const int64_t step = by_pixel ? 3 : 1;  // from pixel to pixel, then from colour to colour
  // With nx = 4 and ny = 3, green lies 1 byte behind red by pixel, 4 by row and 12 by plane, and
  // blue twice as far. At 0, one byte serves as all three.
  const int64_t color = image.true_color == 0 ? 0 : by_pixel ? 1 : by_row ? nx : nx * image.ny;
  // By row, with nx = 4, row 1 and first = 2 begin at byte 3 * 4 * 1 + 2 = 14; by plane at 4 + 2 =
  // 6.
  const uint8_t* p = image.pixels + (by_pixel || by_row ? 3 : 1) * nx * row + first * step;
  for (; n > 0; --n, p += step, rgb += 3) {
    const uint8_t red = p[0], green = p[color], blue = p[2 * color];
    // Unlike rgb(), decomposed bytes don't go through the table.
    rgb[0] = m_decomposed ? red : ms_r[red];
    rgb[1] = m_decomposed ? green : ms_g[green];
    rgb[2] = m_decomposed ? blue : ms_b[blue];
  }
}

static void check_lut(int start, int count) {
  // Added in 64 bits, as the sum of two large ints would overflow. No entries at all are allowed,
  // even at 256.
  if (start < 0 || count < 0 || int64_t(start) + count > 256) throw c_error(err_range);
}

void c_device::get_lut(int start, int count, uint8_t* r, uint8_t* g, uint8_t* b) {
  check_lut(start, count);
  std::copy_n(ms_r + start, count, r);
  std::copy_n(ms_g + start, count, g);
  std::copy_n(ms_b + start, count, b);
}

void c_device::set_lut(int start, int count, const uint8_t* r, const uint8_t* g, const uint8_t* b) {
  // Checked before the first copy, so a bad range leaves the table unchanged.
  check_lut(start, count);
  std::copy_n(r, count, ms_r + start);
  std::copy_n(g, count, ms_g + start);
  std::copy_n(b, count, ms_b + start);
  // The same colour number may now look different, so what was last sent doesn't count any more.
  m_line_color = m_fill_color = -1;
}

}  // namespace tq
