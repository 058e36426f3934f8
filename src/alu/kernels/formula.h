// Elementary functions of FLOAT, computed in DOUBLE, where short polynomials give results that are rounded right but
// for one in a million. They consist of arithmetic alone, so that loops over them run on vectors.
#pragma once
#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>
#include <cstdint>

namespace tq::alu::formula {

// Two terms at a time, so that half as many operations wait for one another.
constexpr double polynomial(double, double c) { return c; }
template <class... C>
constexpr double polynomial(double x, double c0, double c1, C... higher) {
  if constexpr (sizeof...(C) == 0) return c0 + c1 * x;
  else return c0 + c1 * x + x * x * polynomial(x, higher...);
}

inline int64_t bits(double v) { return std::bit_cast<int64_t>(v); }
inline double from_bits(int64_t v) { return std::bit_cast<double>(v); }

// Added to a small number, it leaves the nearest integer in the lowest bits.
constexpr double rounder = 0x1.8p52;

// Where the formulas hold. Bits are compared, since comparing what is no number would count as an invalid operation.
inline int32_t float_bits(float v) { return std::bit_cast<int32_t>(v); }
inline bool is_within(float v, float limit) { return (float_bits(v) & INT32_MAX) < float_bits(limit); }
inline bool is_finite(float v) { return is_within(v, HUGE_VALF); }
inline bool is_angle(float v) { return is_within(v, 1e8f); }
inline bool is_power(float v) { return is_within(v, 700); }
inline bool is_above_zero(float v) { return (float_bits(v) > 0) & (float_bits(v) <= float_bits(FLT_MAX)); }
inline bool has_fraction(float v) { return is_within(v, 0x1p22f) & (v + 0x1.8p23f - 0x1.8p23f != v); }

// Whether a DOUBLE is at least `low` and below `high`, which are above zero.
inline bool is_between(double v, double low, double high) {
  const uint64_t first = std::bit_cast<uint64_t>(low);
  return std::bit_cast<uint64_t>(v) - first < std::bit_cast<uint64_t>(high) - first;
}

// The sine of x + shift * pi. What x exceeds a multiple of pi by is formed with pi in two parts. The first has so few
// bits that its product with n, which may end in a half, is exact for every angle.
[[gnu::always_inline]] inline double sine(double x, double shift) {
  const double turns = x * M_1_PI + shift + rounder;
  const double n = turns - rounder - shift;
  const double r = (x - n * 0x1.921fb54p+1) - n * 0x1.10b4611a62633p-29, square = r * r;
  const double s = r * polynomial(square, 1, -0x1.55555555549c8p-3, 0x1.1111110fbff38p-7, -0x1.a01a00116c309p-13,
                                  0x1.71dd8dc8b3d86p-19, -0x1.ae20be07c2483p-26, 0x1.54e6c056fb189p-33);
  return from_bits(bits(s) ^ bits(turns) << 63);
}

[[gnu::always_inline]] inline double exponential(double x) {
  const double powers = x * M_LOG2E + rounder;  // of two
  const double r = x - (powers - rounder) * M_LN2;
  const double e = polynomial(r, 1, 1, 0x1.fffffffffe062p-2, 0x1.5555555554f96p-3, 0x1.55555565c7e0ep-5,
                              0x1.111111170bc08p-7, 0x1.6c166bde96885p-10, 0x1.a019c36bc053cp-13, 0x1.a136bf03ec612p-16,
                              0x1.72ad458027fbcp-19);
  return from_bits(bits(e) + (bits(powers) << 52));
}

// Sine and cosine of the hyperbola, from those of a power of two and of the rest.
struct s_hyperbolic { double sine, cosine; };
[[gnu::always_inline]] inline s_hyperbolic hyperbolic(double x) {
  const double powers = x * M_LOG2E + rounder;
  const double r = x - (powers - rounder) * M_LN2, square = r * r;
  const double s = r * polynomial(square, 1, 1 / 6., 1 / 120., 1 / 5040., 1 / 362880., 1 / 39916800.);
  const double c = polynomial(square, 1, 1 / 2., 1 / 24., 1 / 720., 1 / 40320., 1 / 3628800.);
  const double up = from_bits(bits(0.5) + (bits(powers) << 52)), down = from_bits(bits(0.5) - (bits(powers) << 52));
  return {(up + down) * s - (down - up) * c, (up + down) * c + (up - down) * s};  // the difference keeps a zero's sign
}

// From the power of two and a factor between the roots of 1/2 and 2.
[[gnu::always_inline]] inline double logarithm(double x) {
  constexpr int64_t bias = 1024;
  const int64_t power = uint64_t(bits(x) - bits(M_SQRT1_2) + (bias << 52)) >> 52;
  const double factor = from_bits(bits(x) - ((power - bias) << 52));
  const double s = (factor - 1) / (factor + 1), square = s * s;
  const double l = s * polynomial(square, 2, 0x1.55555555553b8p-1, 0x1.9999999b86f7ep-2, 0x1.2492462a593e1p-2,
                                  0x1.c71fcd608be90p-3, 0x1.7382c4e35c8aep-3, 0x1.546b8e26e265ep-3);
  return (from_bits(power | bits(0x1p52)) - (0x1p52 + bias)) * M_LN2 + l;
}

// The first number where the mask is set, else zero; and a number that is negated there.
inline double where(int64_t mask, double v) { return from_bits(bits(v) & mask); }
inline double negate(int64_t mask, double v) { return from_bits(bits(v) ^ (mask & INT64_MIN)); }

// The angle of the point (x, y), which is not the origin. Choices are made with masks, which vectors have. Numbers that
// are not negative compare as their bits do.
[[gnu::always_inline]] inline double arctangent(double y, double x) {
  const double width = std::fabs(x), height = std::fabs(y);
  const int64_t flat = bits(height) < bits(width) ? -1 : 0, left = bits(x) < 0 ? -1 : 0;
  const double low = where(flat, height) + where(~flat, width), high = where(~flat, height) + where(flat, width);
  // Within an eighth of a turn: from the axis, or from the diagonal where that is nearer.
  const double diagonal = where(bits(low) > bits(high * 0.41421356) ? -1 : 0, 1);
  const double t = (low - diagonal * high) / (high + diagonal * low), square = t * t;
  const double part = t * polynomial(square, 1, -0x1.5555555550687p-2, 0x1.999999922b9c0p-3, -0x1.249246f634ea7p-3,
                                     0x1.c71bca91633a8p-4, -0x1.744e9f942507ep-4, 0x1.3a4ec8d3a6dbap-4,
                                     -0x1.0a7bc4dc65f3bp-4, 0x1.9b9e37b2f1638p-5, -0x1.9ec1ac1391c13p-6);
  const double quarter = where(~flat, M_PI_2) + negate(~flat, diagonal * M_PI_4 + part);
  return negate(bits(y), where(left, M_PI) + negate(left, quarter));
}

// Applies a function f(float), for which f.value(double) serves wherever f.holds(float). The other elements, which are
// few, are left out at first and then computed alone.
template <class F>
[[gnu::always_inline]] inline void apply(const F& f, const float* a, float* d, int32_t n) {
  constexpr int32_t tile = 256;
  float operands[tile], valid[tile];
  for (; n > 0; a += tile, d += tile, n -= tile) {
    const int32_t count = std::min(n, tile);
    int outside = 0;
    for (int32_t i = 0; i < count; ++i) outside |= !f.holds(a[i]);
    const float* from = a;
    if (outside) {
      std::copy_n(a, count, operands);
      for (int32_t i = 0; i < count; ++i) valid[i] = f.holds(a[i]) ? a[i] : 0.5f;
      from = valid;
    }
#pragma GCC ivdep
    for (int32_t i = 0; i < count; ++i) d[i] = float(f.value(from[i]));
    for (int32_t i = 0; i < count && outside; ++i)
      if (!f.holds(operands[i])) d[i] = f(operands[i]);
  }
}

// The same for f(float, float). Where one pair of a tile is left out, each of them is computed alone.
template <class F>
[[gnu::always_inline]] inline void apply(const F& f, const float* a, const float* b, float* d, int32_t n) {
  constexpr int32_t tile = 256;
  for (; n > 0; a += tile, b += tile, d += tile, n -= tile) {
    const int32_t count = std::min(n, tile);
    int outside = 0;
    for (int32_t i = 0; i < count; ++i) outside |= !f.holds(a[i], b[i]);
    if (outside) {
      for (int32_t i = 0; i < count; ++i) d[i] = f(a[i], b[i]);
    } else {
#pragma GCC ivdep
      for (int32_t i = 0; i < count; ++i) d[i] = float(f.value(a[i], b[i]));
    }
  }
}

}  // namespace tq::alu::formula
