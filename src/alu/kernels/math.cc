// The elementary functions that have opcodes. Integers and texts are computed in FLOAT.
#include <cmath>
#include "alu/kernels/angle.h"
#include "alu/kernels/formula.h"
#include "alu/kernels/kernel.h"
#include "alu/kernels/vectors.h"

namespace tq::alu {

using namespace formula;

// LONG and STRING both get FLOAT as argument and result type. A numeric type that is no integer
// keeps its own, so DCOMPLEX stays DCOMPLEX, and a type that is not numeric is refused.
struct c_math {
  static constexpr s_una_rule rule(e_type t) {
    if (is_integer(t) || t == c_data::STRING) t = c_data::FLOAT;
    return is_numeric(t) ? s_una_rule{t, t} : una_refused;
  }
};

// The formula computes FLOAT within its limits. DOUBLE has functions of its own, and the library computes the rest.
template <class F>
struct c_formula : c_math {
  template <class T>
  T operator()(const T& v) const {
    // Both ways compute in double and round once to float. Limits are tested first, since the
    // formula holds only within them.
    if constexpr (std::is_same_v<T, float>) return float(F::holds(v) ? F::value(v) : F::library(double(v)));
    else if constexpr (std::is_same_v<T, double>) return F::in_double(v);
    else return F::library(v);
  }
  // The cast hands on the derived type, because holds and value are members of F and not of this
  // base.
  [[gnu::always_inline]] void array(const float* a, float* d, int32_t n) const {
    apply(static_cast<const F&>(*this), a, d, n);
  }
  void array(const double* a, double* d, int32_t n) const { F::in_double(a, d, n); }
};

// The last parameter is an expression in x. in_double takes any number of arguments, so that one
// definition passes on a single number as well as two pointers and a count.
#define TQ_MATH(name, function, limits, formula)                                 \
  struct c_##name : c_formula<c_##name> {                                        \
    static bool holds(float x) { return limits(x); }                             \
    static double value(double x) { return formula; }                            \
    template <class T> static T library(const T& v) { return function(v); }      \
    static auto in_double(auto... v) { return vectors::name(v...); }             \
  };                                                                             \
  const t_una_table una_##name = una_table<c_##name>

TQ_MATH(alog, std::log, is_above_zero, logarithm(x));
// The second argument shifts the phase in half turns: cos(x) is sin(x + pi/2), hence 0.5.
TQ_MATH(cos, angle::cos, is_angle, sine(x, 0.5));
TQ_MATH(exp, std::exp, is_power, exponential(x));
TQ_MATH(sin, angle::sin, is_angle, sine(x, 0));
TQ_MATH(tan, angle::tan, is_angle, sine(x, 0) / sine(x, 0.5));

struct c_alog10 : c_formula<c_alog10> {
  static bool holds(float x) { return is_above_zero(x); }
  static double value(double x) { return logarithm(x) * M_LOG10E; }
  static auto in_double(auto... v) { return vectors::alog10(v...); }
  template <class T>
  static T library(const T& v) {
    // The logarithm to base 10 is the natural one over ln 10: for 100, 4.605 / 2.303 = 2.
    if constexpr (is_cplx<T>) return std::log(v) / typename T::value_type(M_LN10);
    else return std::log10(v);
  }
};
const t_una_table una_alog10 = una_table<c_alog10>;

// Without an array member, every element goes through this operator. A real -4 gives NaN, a
// complex one 2i.
struct c_sqrt : c_math {
  template <class T> T operator()(const T& v) const { return std::sqrt(v); }
};
const t_una_table una_sqrt = una_table<c_sqrt>;

}  // namespace tq::alu
