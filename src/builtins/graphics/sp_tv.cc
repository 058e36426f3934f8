// TV: shows an array as an image.
#include <algorithm>
#include <cmath>
#include "builtins/graphics/tq_drawing_call.h"
#include "builtins/tq_args.h"

namespace tq {

TQ_KEYWORDS(sp_tv, centimeters, data, device, inches, normal, order, true, xsize, ysize);

namespace {

// How many columns and rows the array has, and whether one of its dimensions holds the three colours.
void read_shape(const s_arg& a, s_image& image) {
  const c_data& array = *a.args[0];
  if (a.key_set(k_true)) {
    a.key(k_true)->check_scalar(s_arg::key_pos(k_true));
    image.true_color = a.key(k_true)->cvt_i4();
    if (image.true_color < 1 || image.true_color > 3) throw c_error(err_true_dimension);
  }
  int extents[3] = {1, 1, 1};
  int64_t n = 1;
  for (unsigned k = 0; k < std::min(array.desc->ndim, 3u); ++k) n *= extents[k] = array.desc->extent(k);
  if (n != array.nelem()) throw c_error(err_invalid_dimension, s_arg::pos(0), int(array.desc->ndim));
  const int colors = image.true_color - 1;
  if (colors >= 0 && extents[colors] != 3) throw c_error(err_invalid_dimension, s_arg::pos(0), extents[colors]);
  image.nx = extents[colors == 0 ? 1 : 0];
  image.ny = extents[colors == 0 || colors == 1 ? 2 : 1];
}

struct s_place {
  double x = 0, y = 0;
  double width = -1, height = -1;  // negative: not given
  double unit = 0;  // in centimetres; 0: device units
  bool is_normal = false;  // x and y were given so, and are device units by now
};

void read_place(const s_arg& a, const c_drawing_call& call, s_image& image, s_place& place) {
  const int unit = chosen_key(a, {k_centimeters, k_inches});
  if (unit >= 0) place.unit = unit == k_inches ? 2.54 : 1;
  for (auto [name, size] : {std::pair("xsize", &place.width), std::pair("ysize", &place.height)})
    if (call.keys.read(name, *size) && !(*size > 0)) throw c_error(err_range, call.keys.pos(name));
  if (place.unit && (place.width < 0 || place.height < 0))
    throw c_error(err_keyword_combination,
                  unit == k_inches ? "INCHES needs XSIZE and YSIZE" : "CENTIMETERS needs XSIZE and YSIZE");

  for (int i = 1; i < a.count; ++i) {
    a.args[i]->check_scalar(s_arg::pos(i));
    a.args[i]->check_num(s_arg::pos(i));
  }
  if (a.count == 2) image.pos = std::max(a.args[1]->cvt_i4(), 0);
  place.is_normal = a.key_set(k_normal);
  for (int i = 1; i < 3 && a.count > 2; ++i) {
    double& v = i == 1 ? place.x : place.y;
    c_data::cvt(a.args[i]->type, 0, a.args[i]->data(), c_data::DOUBLE, 0, &v);
    if (place.is_normal) v *= i == 1 ? call.device.m_x_size : call.device.m_y_size;
    else if (!place.unit) v = a.args[i]->cvt_i4();
  }
  image.channel = a.count > 3 ? a.args[3]->cvt_i4() : *sysvar<int32_t>("P", "CHANNEL");
  if (image.channel < 0 || image.channel > 3) throw c_error(err_range, a.count > 3 ? s_arg::pos(3) : 0);
}

int whole(double v) {
  if (!(std::abs(v) < INT32_MAX)) throw c_error(err_range);
  return int(v);
}

// Pages have no pixels: an image takes the size that is given, or fills the page from its corner on. In normal
// coordinates a size up to 1 is a part of the page, as in device units there would be nothing to see.
void place_on_page(const c_device& page, const s_place& place, s_image& image) {
  const double x_unit = place.unit ? place.unit * *sysvar<float>("D", "X_PX_CM") : 1;
  const double y_unit = place.unit ? place.unit * *sysvar<float>("D", "Y_PX_CM") : 1;
  const auto device_units = [&](double size, double unit, int page_size) {
    return size * (place.is_normal && !place.unit && size <= 1 ? page_size : unit);
  };
  const double scale = std::min((page.m_x_size - place.x) / image.nx, (page.m_y_size - place.y) / image.ny);
  image.pos = -1;
  image.x = whole(place.x * (place.is_normal ? 1 : x_unit));
  image.y = whole(place.y * (place.is_normal ? 1 : y_unit));
  image.xsize = whole(place.width > 0 ? device_units(place.width, x_unit, page.m_x_size) : image.nx * scale);
  image.ysize = whole(place.height > 0 ? device_units(place.height, y_unit, page.m_y_size) : image.ny * scale);
}

void place_by_pixel(const s_place& place, s_image& image) {
  image.x = whole(place.x);
  image.y = whole(place.y);
  image.xsize = image.nx;
  image.ysize = image.ny;
}

}  // namespace

void sp_tv(const s_arg& a) {
  c_drawing_call call(a);
  call.read_pen();
  const c_data& array = *a.args[0];
  array.check_array(s_arg::pos(0));
  array.check_num(s_arg::pos(0));
  s_image image;
  s_place place;
  image.order = a.key_set(k_order);
  read_shape(a, image);
  read_place(a, call, image, place);
  if (call.device.m_kind == c_device::file) place_on_page(call.device, place, image);
  else place_by_pixel(place, image);

  image.pixels = array.elems<uint8_t>();
  if (array.type != c_data::BYTE && array.type != c_data::SBYTE) {
    call.plot.m_pixels.create_array(c_data::BYTE, array.desc, c_data::no_zero);
    c_data::cvt(array.nelem(), array.type, 0, array.data(), c_data::BYTE, 0, call.plot.m_pixels.data());
    image.pixels = call.plot.m_pixels.elems<uint8_t>();
  }
  call.plot.m_image = image;
  call.set_pen();
  call.draw(&c_plot_data::tv);
}

}  // namespace tq
