// The elementary functions that have opcodes. Integers and texts are computed in FLOAT.
#include <bit>
#include <cfloat>
#include <cmath>
#include "alu/kernels/kernel.h"

namespace tq::alu {

struct c_math {
  static constexpr s_una_rule rule(e_type t) {
    if (is_integer(t) || t == c_data::STRING) t = c_data::FLOAT;
    return is_numeric(t) ? s_una_rule{t, t} : una_refused;
  }
};

// ---- formulas for FLOAT ----

// Functions of FLOAT are computed in DOUBLE, where short polynomials give a result that is rounded right but for one
// argument in a million, and where the loops run on vectors.

template <class... C>
constexpr double polynomial(double x, double c, C... higher) {
  if constexpr (sizeof...(C) == 0) return c;
  else return c + x * polynomial(x, higher...);
}

static int64_t bits(double v) { return std::bit_cast<int64_t>(v); }
static double from_bits(int64_t v) { return std::bit_cast<double>(v); }

// Added to a small number, it leaves the nearest integer in the lowest bits.
constexpr double rounder = 0x1.8p52;

// The sine of x + shift * pi. What x exceeds a multiple of pi by is formed with pi in two parts.
[[gnu::always_inline]] static inline double sine(double x, double shift) {
  const double turns = x * M_1_PI + shift + rounder;
  const double n = turns - rounder - shift;
  const double r = (x - n * 0x1.921fb544p+1) - n * 0x1.0b4611a626331p-33, square = r * r;
  const double s = r * polynomial(square, 1, -0x1.55555555549c8p-3, 0x1.1111110fbff38p-7, -0x1.a01a00116c309p-13,
                                  0x1.71dd8dc8b3d86p-19, -0x1.ae20be07c2483p-26, 0x1.54e6c056fb189p-33);
  return from_bits(bits(s) ^ bits(turns) << 63);
}

[[gnu::always_inline]] static inline double exponential(double x) {
  const double powers = x * M_LOG2E + rounder;  // of two
  const double r = x - (powers - rounder) * M_LN2;
  const double e = polynomial(r, 1, 1, 0.5, 0x1.55555567532adp-3, 0x1.5555555c87148p-5, 0x1.1110c632a3088p-7,
                              0x1.6c16858b7acb9p-10, 0x1.a15179d80ae96p-13, 0x1.a1132015ba37ep-16);
  return from_bits(bits(e) + (bits(powers) << 52));
}

// From the power of two and a factor between the roots of 1/2 and 2.
[[gnu::always_inline]] static inline double logarithm(double x) {
  constexpr int64_t bias = 1024;
  const int64_t power = uint64_t(bits(x) - bits(M_SQRT1_2) + (bias << 52)) >> 52;
  const double factor = from_bits(bits(x) - ((power - bias) << 52));
  const double s = (factor - 1) / (factor + 1), square = s * s;
  const double l = s * polynomial(square, 2, 0x1.5555555564ed7p-1, 0x1.999998cad0ef1p-2, 0x1.2493240725728p-2,
                                  0x1.c67ac8fe30812p-3, 0x1.8c8d5c6b0f53p-3);
  return (from_bits(power | bits(0x1p52)) - (0x1p52 + bias)) * M_LN2 + l;
}

// ---- functions ----

// The library computes the other types, and what lies outside the limits of the formula.
template <class F>
struct c_formula : c_math {
  template <class T>
  T operator()(const T& v) const {
    if constexpr (std::is_same_v<T, float>) return float(F::holds(v) ? F::formula(v) : F::library(double(v)));
    else return F::library(v);
  }

  [[gnu::always_inline]] void array(const float* a, float* d, int32_t n) const {
    constexpr int32_t tile = 256;
    for (; n > 0; a += tile, d += tile, n -= tile) {
      const int32_t count = std::min(n, tile);
      int outside = 0;
      for (int32_t i = 0; i < count; ++i) outside |= !F::holds(a[i]);
      if (outside) {
        for (int32_t i = 0; i < count; ++i) d[i] = (*this)(a[i]);
        continue;
      }
#pragma GCC ivdep
      for (int32_t i = 0; i < count; ++i) d[i] = float(F::formula(a[i]));
    }
  }
};

static bool is_angle(float v) { return std::fabs(v) < 200000; }
static bool is_above_zero(float v) { return v > 0 && v <= FLT_MAX; }

#define TQ_MATH(name, function, is_valid, value)                                     \
  struct c_##name : c_formula<c_##name> {                                            \
    static bool holds(float x) { return is_valid; }                                  \
    static double formula(double x) { return value; }                                \
    template <class T> static T library(const T& v) { return std::function(v); }     \
  };                                                                                 \
  const t_una_table una_##name = una_table<c_##name>

TQ_MATH(alog, log, is_above_zero(x), logarithm(x));
TQ_MATH(cos, cos, is_angle(x), sine(x, 0.5));
TQ_MATH(exp, exp, std::fabs(x) < 700, exponential(x));
TQ_MATH(sin, sin, is_angle(x), sine(x, 0));
TQ_MATH(tan, tan, is_angle(x), sine(x, 0) / sine(x, 0.5));

struct c_alog10 : c_formula<c_alog10> {
  static bool holds(float x) { return is_above_zero(x); }
  static double formula(double x) { return logarithm(x) * M_LOG10E; }
  template <class T>
  static T library(const T& v) {
    if constexpr (is_cplx<T>) return std::log(v) / typename T::value_type(M_LN10);
    else return std::log10(v);
  }
};
const t_una_table una_alog10 = una_table<c_alog10>;

struct c_sqrt : c_math {
  template <class T> T operator()(const T& v) const { return std::sqrt(v); }
};
const t_una_table una_sqrt = una_table<c_sqrt>;

}  // namespace tq::alu
