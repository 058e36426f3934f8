// What the routines for image files share.
#include "builtins/image/tq_image.h"

#include <algorithm>
#include <cmath>

#include "builtins/reduce/tq_minmax.h"
#include "builtins/tq_holds.h"
#include "graphics/tq_device.h"
#include "session/tq_fields.h"
#include "session/tq_session.h"

namespace tq {

// Turns the facts that a format's reader finds into an answer of 0 or 1 with an optional
// structure, and prepares the layouts, arrays, bytes and palettes that image routines share.
// Layouts test an image's dimensions before strides are derived from them. Image arguments that
// aren't bytes pass warn_of_loss before they are converted.
void query_image(const s_arg& a, s_image_info (*read_info)(const std::string& name)) {
  check_target(a, 1);
  const std::string& name = text_arg(a, 0);
  s_image_info info;
  try {
    // Only errors of the reader become 0; those of the target and the name arise before the try
    // and reach the caller.
    info = read_info(name);
  } catch (const c_error&) {
    return a.result->set_i4(0);
  }
  if (a.arg(1)) {
    c_fields f;
    f.add("CHANNELS", info.channels)
        .empty("DIMENSIONSS", c_data::LONG, {2})
        .add("HAS_PALETTE", int16_t(info.has_palette));
    f.add("NUM_IMAGES", info.images).add("IMAGE_INDEX", 0);
    f.add("PIXEL_TYPE", int16_t(c_data::ms_types[info.pixel].code)).add("TYPE", info.type);
    // DIMENSIONSS was added second, hence values[1]: a field put before it would shift this index.
    f.values[1].elems<int32_t>()[0] = info.width;
    f.values[1].elems<int32_t>()[1] = info.height;
    c_data description;
    description.create_struct(a.session->define_struct("", f.names, f.protos()));
    for (unsigned i = 0; i < f.values.size(); ++i) description.set_field(i, &f.values[i]);
    a.put(a.args[1], std::move(description));
  }
  a.result->set_i4(1);
}

// With code 2, width 4 and height 2, row is 12, pixel 1 and channel 4, so sample 1 of pixel (2, 1)
// is element 12 + 2 + 4 = 18.
s_layout::s_layout(int code, int width, int height) : code(code), width(width), height(height) {
  row = code == 1 || code == 2 ? 3 * int64_t(width) : width;
  pixel = code == 1 ? 3 : 1;
  channel = code == 2 ? width : code == 3 ? int64_t(width) * height : 1;
}

static std::vector<int32_t> size_of(const c_data* image, int code) {
  const c_array_desc& shape = *image->shape();
  std::vector<int32_t> size(shape.dims.begin(), shape.dims.begin() + shape.ndim);
  if (size.size() != (code ? 3 : 2)) throw c_error(err_invalid_dimension, s_arg::pos(1), int(size.size()));
  // The dimension for the colours must be 3 long and is then taken out: {640, 3, 480} with code 2
  // leaves {640, 480}.
  if (code && size[code - 1] != 3) throw c_error(err_invalid_dimension, s_arg::pos(1), size[code - 1]);
  if (code) size.erase(size.begin() + (code - 1));
  return size;
}

s_layout::s_layout(const c_data* image, int code) : s_layout(code, size_of(image, code)[0], size_of(image, code)[1]) {}

std::vector<int32_t> s_layout::extents() const {
  std::vector<int32_t> e{width, height};
  if (code) e.insert(e.begin() + (code - 1), 3);
  return e;
}

void create_image(c_data* cell, c_data::e_type type, const std::vector<int32_t>& extents,
                  c_array_desc::e_trailing trailing) {
  int64_t n = 1;
  for (const int32_t extent : extents) {
    // Testing after each factor keeps n within 64 bits, as both factors are at most INT32_MAX.
    // Extents of 65536 by 65536 give 2^32 and are refused.
    if (extent <= 0) throw c_error(err_array_size, 0, extent);
    n *= extent;
    if (n > INT32_MAX) throw c_error(err_too_many_elements);
  }
  c_array_desc shape;
  // Trailing extents of 1 go, but one dimension stays: {640, 1} becomes {640}. The element count n
  // is the same either way.
  size_t ndim = extents.size();
  while (trailing == c_array_desc::drop_trailing && ndim > 1 && extents[ndim - 1] == 1) --ndim;
  shape.reform(unsigned(ndim), extents.data(), int32_t(n));
  cell->create_array(type, &shape, c_data::no_zero);
}

// Values up to 1 lose with their fractions all that can be seen.
static bool turns_black(const c_data* image) {
  if (!c_data::ms_types[image->type].is_real) return false;
  c_data ends[2];
  minimaxi(image, &ends[0], &ends[1], nullptr, nullptr, 0, true);
  // All values must lie from -1 to 1 and at least one must be a fraction: {0, 0.5, 1} counts as
  // black, {0, 1} doesn't.
  return numbers_of<double>(&ends[0])[0] >= -1 && numbers_of<double>(&ends[1])[0] <= 1 &&
         std::ranges::any_of(numbers_of<double>(image), [](double x) { return x != 0 && std::abs(x) < 1; });
}

void warn_of_loss(const s_arg& a, const c_data* image, c_data::e_type sample) {
  if (!holds_all(sample, image))
    a.machine->warning("the image has values that its file can't hold, BYTSCL makes bytes of them");
  else if (c_data::ms_types[sample].is_integer && turns_black(image))
    a.machine->warning("the image becomes black, as its file holds no fractions, BYTSCL makes bytes of them");
}

c_image_bytes::c_image_bytes(const s_arg& a, int i) {
  const c_data* image = a.args[i];
  image->check_array(s_arg::pos(i));
  image->check_num(s_arg::pos(i));
  // Arrays of either byte type are used in place, so the argument must outlive this object.
  // Otherwise m_data points into m_converted.
  if (image->type == c_data::BYTE || image->type == c_data::SBYTE) {
    m_data = image->elems<uint8_t>();
  } else {
    warn_of_loss(a, image, c_data::BYTE);
    m_converted = numbers_of<uint8_t>(image);
    m_data = m_converted.data();
  }
}

void s_palette::check_count(const s_arg& a, int first) {
  // With first = 2, counts of 3 and 4 are refused, while 2 means no palette and 5 a whole one.
  if (a.count > first && a.count < first + 3) throw c_error(err_too_few_args, 0, first + 3);
}

s_palette::s_palette(const s_arg& a, int first) {
  check_count(a, first);
  if (a.count <= first) c_device::get_lut(0, 256, rgb[0], rgb[1], rgb[2]);
  bool holds = true;
  for (int k = 0; k < 3 && a.count > first; ++k) {
    const c_data* colours = a.args[first + k];
    colours->check_array(s_arg::pos(first + k));
    colours->check_size(256, s_arg::pos(first + k));
    colours->check_num(s_arg::pos(first + k));
    std::ranges::copy(numbers_of<uint8_t>(colours), rgb[k]);
    // Signed bytes skip the range test, so their negative values cause no warning. The results are
    // gathered for one warning after the loop.
    holds &= colours->type == c_data::SBYTE || holds_all(c_data::BYTE, colours);
  }
  if (!holds) a.machine->warning("the palette has colours outside of 0 to 255, which become others");
}

void s_palette::store(const s_arg& a, int first) const {
  c_data colours[3];
  for (int k = 0; k < 3; ++k) {
    colours[k].create_vector(c_data::BYTE, 256, c_data::no_zero);
    std::copy_n(rgb[k], 256, colours[k].elems<uint8_t>());
  }
  a.put({{a.arg(first), &colours[0]}, {a.arg(first + 1), &colours[1]}, {a.arg(first + 2), &colours[2]}});
}

}  // namespace tq
