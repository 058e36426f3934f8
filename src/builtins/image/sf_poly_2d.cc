// POLY_2D: warps an image. Two polynomials in the column and row of each pixel tell where its value comes from.
#include <algorithm>
#include <cmath>
#include "builtins/image/tq_sample.h"
#include "builtins/tq_args.h"
#include "builtins/tq_wide.h"
#include "core/tq_thread.h"

namespace tq {

TQ_KEYWORDS(sf_poly_2d, cubic, missing);

namespace {

// The order is that of the fourth argument, 0 to 2, which is cast to this type.
enum e_method { nearest, bilinear, cubic_convolution };

// All that a row needs to know. It is filled once by sf_poly_2d and then only read, so blocks of
// rows can share it.
struct s_warp {
  s_sample_axis x, y;
  int32_t width, height;  // of the result
  e_method method;
  double cubic;
  c_data missing;  // undefined where the edges of the image go on for ever
  int32_t n;       // coefficients for each power of x
  // Both point to double or to std::complex<double>; the C given to warp() must be the same type,
  // as warp_row casts them back to it.
  const void *p, *q;
};

// These overloads let polynomial() be written once for real and complex coefficients. Only the
// real part counts as a place.
double real(double v) { return v; }
double real(const std::complex<double>& v) { return v.real(); }
double times(double v, double r) { return v * r; }
// In full, so that imaginary parts that are not finite spoil the product.
std::complex<double> times(const std::complex<double>& v, double r) { return v * std::complex<double>(r, 0); }

// The sum of p[i * n + j] * x^i * y^j.
template <class C>
double polynomial(const C* p, int32_t n, double x, double y) {
  // With p = {0, 0, 1, 0} this is x itself, and with {0, 1, 0, 0} it is y, which together leave an
  // image as it is. The brackets fix the order of the additions, on which the last bits depend.
  if (n == 2) return ((real(p[0]) + real(p[1]) * y) + real(p[2]) * x) + (real(p[3]) * x) * y;
  if (n == 3) {
    const double x2 = x * x, y2 = y * y;
    const double a = (real(p[0]) + real(p[1]) * y) + real(times(p[2], y2));
    const double b = (real(p[3]) + real(p[4]) * y) + real(times(p[5], y2));
    // The last three coefficients stay complex until they are multiplied by x2, unlike those of a
    // and b.
    const C c = (p[6] + p[7] * y) + times(p[8], y2);
    return (a + b * x) + real(times(c, x2));
  }
  // Larger sizes take the powers by repeated multiplication, while p walks through the
  // coefficients in their order.
  double sum = 0, xi = 1;
  for (int32_t i = 0; i < n; ++i, xi *= x) {
    double yj = 1;
    for (int32_t j = 0; j < n; ++j, yj *= y) sum += real(times(times(*p++, xi), yj));
  }
  return sum;
}

// The nearest pixel is that at the place cut to a whole one, so that the first pixel begins at -1. What is no number
// lies beyond.
e_region region(const s_sample_axis& axis, double x) {
  // Written as a negation because every comparison with NaN is false. For 10 samples, -1 is below,
  // -0.5 and 8.9 are inside, 9 and 9.5 are the last sample, and 10 is beyond.
  if (!(x < axis.n)) return beyond;
  if (x <= -1) return below;
  return std::max(x, 0.0) < axis.n - 1 ? inside : last_sample;
}

template <bool cubic, class T>
T blended_pixel(const s_warp& w, const T* from, double x, double y) {
  if (w.missing.is_defined() && !(w.x.covers(x) && w.y.covers(y))) return *w.missing.elems<T>();
  // Blending has no use for the places between -1 and 0 that region() counts as inside, so here
  // all negative ones are below.
  const e_region rx = x < 0 ? below : region(w.x, x), ry = y < 0 ? below : region(w.y, y);
  T v;
  sample<cubic>(from, taps<cubic>(w.x, rx, x, w.cubic), taps<cubic>(w.y, ry, y, w.cubic), &v, 1);
  return v;
}

template <class T>
T nearest_pixel(const s_warp& w, const T* from, double x, double y) {
  const e_region rx = region(w.x, x), ry = region(w.y, y);
  if (w.missing.is_defined() && (rx == below || rx == beyond || ry == below || ry == beyond))
    return *w.missing.elems<T>();
  // Without a missing value NaN gets this far as beyond, and at() would give it the last pixel.
  // Blending lets the NaN take part in the calculation instead.
  if (std::isnan(x) || std::isnan(y)) return blended_pixel<false, T>(w, from, x, y);
  // The strides make subscripts of both places: in an image 5 wide, x = 2.7 and y = 1.2 give 2 * 1
  // + 1 * 5 = 7. A place between -1 and 0 is cut to 0.
  const auto at = [](const s_sample_axis& axis, e_region r, double v) {
    return (r == below ? 0 : r == inside ? int32_t(v) : axis.n - 1) * axis.stride;
  };
  return from[at(w.x, rx, x) + at(w.y, ry, y)];
}

template <class C, class T>
void warp_row(const s_warp& w, int32_t row, const T* from, T* to) {
  const C *const p = static_cast<const C*>(w.p), *const q = static_cast<const C*>(w.q);
  // The method is chosen once a row, and each choice gets a loop of its own.
  const auto fill = [&](auto pixel) {
    for (int32_t i = 0; i < w.width; ++i)
      to[i] = pixel(w, from, polynomial(p, w.n, i, row), polynomial(q, w.n, i, row));
  };
  if (w.method == nearest) fill(nearest_pixel<T>);
  else if (w.method == bilinear) fill(blended_pixel<false, T>);
  else fill(blended_pixel<true, T>);
}

template <class C, class T>
void warp(const s_warp& w, const T* from, T* to) {
  // Never 0, as the width is at least 1 and n at least 2. Blocks shrink as rows get dearer: a row
  // of 18000 gives 6 and 13 below.
  const int64_t work = w.width * (2 * int64_t(w.n) * w.n + (w.cubic > 0 ? 10 : 20));  // of a row
  run_blocks(w.height, int32_t(1 + 100000 / work), int32_t(2 + 200000 / work), [&](int32_t, int32_t row, int32_t n) {
    run_vectors([&] {
      for (const int32_t end = row + n; row < end; ++row) warp_row<C>(w, row, from, to + int64_t(row) * w.width);
    });
  });
}

// The default is checked like a given value.
int32_t limited_arg(const s_arg& a, int i, int32_t otherwise, int32_t min, int32_t max) {
  const int32_t v = int_arg(a, i, otherwise);
  if (v < min || v > max) throw c_error(err_range, s_arg::pos(i));
  return v;
}

// The coefficients for each power; their square is how many there are.
int32_t polynomial_size(const s_arg& a) {
  const int32_t count = a.args[1]->nelem(), n = int32_t(std::sqrt(double(count)));
  // A count of 9 gives n = 3; 10 also gives 3, but 3 * 3 is not 10 and it is refused. The second
  // polynomial must have as many.
  if (n < 2 || n * n != count) throw c_error(err_invalid_size, s_arg::pos(1), count);
  if (a.args[2]->nelem() != count) throw c_error(err_invalid_size, s_arg::pos(2), count);
  return n;
}

bool is_complex(const c_data* v) { return v->type == c_data::COMPLEX || v->type == c_data::DCOMPLEX; }

}  // namespace

void sf_poly_2d(const s_arg& a) {
  c_data* const array = a.args[0];
  for (int i = 0; i < 3; ++i) {
    a.args[i]->check_array(s_arg::pos(i));
    a.args[i]->check_num(s_arg::pos(i));
  }
  const c_array_desc& d = *array->desc;
  if (d.ndim != 2) throw c_error(err_invalid_dimension, s_arg::pos(0), int(d.ndim));
  // Number of samples and stride: neighbours in a row are 1 apart, those in a column a whole row.
  s_warp w{{d.extent(0), 1}, {d.extent(1), d.extent(0)}};
  w.n = polynomial_size(a);
  w.method = e_method(limited_arg(a, 3, nearest, nearest, cubic_convolution));
  w.width = limited_arg(a, 4, d.extent(0), 1, INT32_MAX);
  w.height = limited_arg(a, 5, d.extent(1), 1, INT32_MAX);
  read_missing(a, k_missing, array->type, w.missing);
  w.cubic = cubic_parameter(a.key(k_cubic), s_arg::key_pos(k_cubic));

  // One complex argument is enough to have both polynomials calculated in complex numbers, even if
  // it is the image.
  const bool in_complex = is_complex(array) || is_complex(a.args[1]) || is_complex(a.args[2]);
  const c_data::e_type t = in_complex ? c_data::DCOMPLEX : c_data::DOUBLE;
  // Holds the coefficients where they had to be converted, so it must live until warp() is done.
  c_auto_mem<8> memory[2];
  w.p = arg_same(a.args[1]->type, a.args[1], t, c_data::ms_types[t].size, memory[0]);
  w.q = arg_same(a.args[2]->type, a.args[2], t, c_data::ms_types[t].size, memory[1]);

  // In 64 bits, since 50000 by 50000 would already overflow 32.
  const int64_t count = int64_t(w.width) * w.height;
  if (count > INT32_MAX) throw c_error(err_array_size, 0, INT32_MAX);
  const int32_t extents[] = {w.width, w.height};
  a.result->create_array(array->type, 2, extents, c_data::no_zero);
  with_type(array->type, [&](auto e) {
    using T = decltype(e);
    // A string can't be blended, so the templates must not be instantiated for it.
    if constexpr (!std::is_same_v<T, std::string>) {
      if (in_complex) warp<std::complex<double>>(w, array->elems<T>(), a.result->elems<T>());
      else warp<double>(w, array->elems<T>(), a.result->elems<T>());
    }
  });
}

}  // namespace tq
