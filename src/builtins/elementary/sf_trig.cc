// The inverse trigonometric functions ACOS, ASIN and ATAN, and the hyperbolic ones.
#include "alu/kernels/formula.h"
#include "alu/kernels/vectors.h"
#include "builtins/tq_args.h"

namespace tq {

using t_c4 = std::complex<float>;
using t_c8 = std::complex<double>;

// COMPLEX values are computed in double precision, except by ATAN of two numbers.
template <t_c8 (*f)(t_c8)>
static t_c4 in_double(t_c4 z) { return t_c4(f(t_c8(z))); }

// On the branch cuts a negative zero counts as positive, which adding zero makes it.
static t_c8 above_cut(t_c8 z) { return {z.real(), z.imag() + 0.0}; }
// The addition in above_cut turns (2, -0.0) into (2, +0.0) and leaves every nonzero imaginary part
// as it is. It works only while the compiler honours signed zeros; under options that ignore them
// the sum may be dropped.
static t_c8 acos_c8(t_c8 z) { return std::acos(above_cut(z)); }
static t_c8 asin_c8(t_c8 z) { return std::asin(above_cut(z)); }
// The cuts of the arctangent lie on the imaginary axis, where the sign of a zero real part picks
// the side. above_cut changes only the imaginary part, so it would not settle anything here.
static t_c8 atan_c8(t_c8 z) { return std::atan(z); }

// The angle of the point (x, y) continued to complex coordinates.
template <class T>
static std::complex<T> atan2_complex(std::complex<T> y, std::complex<T> x) {
  // The angle is -i * log((x + i*y) / sqrt(x*x + y*y)). For y = 1 and x = 0 the radius is 1, the
  // point is i, its logarithm is i*pi/2, and the angle comes out as pi/2.
  const std::complex<T> radius = std::sqrt(y * y + x * x);
  // This is x + i*y written out. As y is complex itself, its imaginary part goes into the real
  // part with a minus sign.
  const std::complex<T> point(x.real() - y.imag(), x.imag() + y.real());
  const std::complex<T> l = std::log(point / radius);
  // Multiplying by -i swaps the parts of the logarithm and negates the new imaginary one.
  return {l.imag(), -l.real()};
}

// FLOAT functions over their formulas. Outside of these the library knows the rules.
namespace formula = alu::formula;

struct s_acos {
  // The bound is 1 + 2^-23, the next FLOAT after 1, so no FLOAT lies between the two. Arguments
  // beyond it, whose root would be that of a negative number, go to std::acos.
  static bool holds(float v) { return formula::is_within(v, 0x1.000002p0f); }  // up to 1
  // The root is the sine that belongs to the cosine x, with 1 - x*x in factored form. For x = 0.5
  // it is 0.866, and the angle of the point (0.5, 0.866) is 1.0472.
  static double value(double x) { return formula::arctangent(std::sqrt((1 - x) * (1 + x)), x); }
  static float library(float v) { return std::acos(v); }
};
struct s_asin {
  static bool holds(float v) { return s_acos::holds(v); }
  // The same two numbers as for s_acos with their places exchanged: 0.5 gives 0.5236. They are
  // passed separately and not as a quotient, so the zero root at x = 1 needs no division here.
  static double value(double x) { return formula::arctangent(x, std::sqrt((1 - x) * (1 + x))); }
  static float library(float v) { return std::asin(v); }
};
struct s_atan {
  static bool holds(float v) { return formula::is_finite(v); }
  static double value(double x) { return formula::arctangent(x, 1); }
  static float library(float v) { return std::atan(v); }
};
struct s_cosh {
  // The hyperbolic functions share this test because all three are built on formula::hyperbolic;
  // what it refuses is left to the library.
  static bool holds(float v) { return formula::is_power(v); }
  static double value(double x) { return formula::hyperbolic(x).cosine; }
  static float library(float v) { return std::cosh(v); }
};
struct s_sinh {
  static bool holds(float v) { return formula::is_power(v); }
  static double value(double x) { return formula::hyperbolic(x).sine; }
  static float library(float v) { return std::sinh(v); }
};
struct s_tanh {
  static bool holds(float v) { return formula::is_power(v); }
  // Infinity over infinity would be NaN, so the quotient is good only for arguments whose sine and
  // cosine both stay finite.
  static double value(double x) { return formula::hyperbolic(x).sine / formula::hyperbolic(x).cosine; }
  static float library(float v) { return std::tanh(v); }
};

// Joins the three parts of a function struct into one callable. F needs static holds, value and
// library; holds is asked first, so value never sees an argument outside its range.
template <class F>
struct s_single : F {
  // The formula runs in double and is rounded to FLOAT once, at the end.
  float operator()(float v) const { return F::holds(v) ? float(F::value(v)) : F::library(v); }
};

// Defines name_many for arrays and name_f4 for one value over the same functor, so both choose
// between formula and library by the same test. The array loop is compiled twice, and the variant
// that fits the processor is picked when the program is loaded.
#define SINGLE(name)                                                      \
  [[gnu::target_clones("avx2", "default")]]                               \
  static void name##_many(const float* x, float* result, int32_t n) {     \
    formula::apply(s_single<s_##name>(), x, result, n);                   \
  }                                                                       \
  static float name##_f4(float v) { return s_single<s_##name>()(v); }
SINGLE(acos)
SINGLE(asin)
SINGLE(atan)
SINGLE(cosh)
SINGLE(sinh)
SINGLE(tanh)

struct s_atan2 {
  static bool holds(float y, float x) {
    // Masking with INT32_MAX drops the sign bits, so that -0.0 counts as zero too; the OR is then
    // 0 only if both numbers are zeros. At the origin std::atan2 decides by the signs: y = 0.0
    // with x = -0.0 gives pi.
    const bool is_origin = ((formula::float_bits(y) | formula::float_bits(x)) & INT32_MAX) == 0;
    // The single & evaluates all three tests without a branch, which suits the loop in atan2_many.
    return formula::is_finite(y) & formula::is_finite(x) & !is_origin;
  }
  static double value(double y, double x) { return formula::arctangent(y, x); }
  float operator()(float y, float x) const { return holds(y, x) ? float(value(y, x)) : std::atan2(y, x); }
};
static float atan2_f4(float y, float x) { return s_atan2()(y, x); }
[[gnu::target_clones("avx2", "default")]]
static void atan2_many(const float* y, const float* x, float* angle, int32_t n) {
  formula::apply(s_atan2(), y, x, angle, n);
}

// One generic lambda fills both complex places of the table. It computes in the type it is given;
// unlike the inverse functions, it does not widen a COMPLEX first.
static constexpr auto cosh_any = [](auto z) { return std::cosh(z); };
static constexpr auto sinh_any = [](auto z) { return std::sinh(z); };
static constexpr auto tanh_any = [](auto z) { return std::tanh(z); };

namespace vectors = alu::vectors;

// Defines the entry sf_name with its table of implementations, one for each kind of operand. The
// table is static and constexpr, so it is ready before the first call and outlives the reference
// handed to the machine.
#define APPLY(name, f4, c4, c8, many4)                                                \
  void sf_##name(const s_arg& a) {                                                    \
    static constexpr s_fun1 fun{f4, vectors::name, c4, c8, many4, vectors::name};     \
    a.machine->una_minor_fun(fun, a.args[0], a.result);                               \
  }
APPLY(acos, acos_f4, in_double<acos_c8>, acos_c8, acos_many)
APPLY(asin, asin_f4, in_double<asin_c8>, asin_c8, asin_many)
APPLY(cosh, cosh_f4, cosh_any, cosh_any, cosh_many)
APPLY(sinh, sinh_f4, sinh_any, sinh_any, sinh_many)
APPLY(tanh, tanh_f4, tanh_any, tanh_any, tanh_many)

void sf_atan(const s_arg& a) {
  if (a.count == 1) {
    static constexpr s_fun1 fun{atan_f4, vectors::atan, in_double<atan_c8>, atan_c8, atan_many, vectors::atan};
    return a.machine->una_minor_fun(fun, a.args[0], a.result);
  }
  // With two arguments the first is y and the second x, as in std::atan2. atan2_complex is
  // instantiated for each precision, so COMPLEX pairs are computed in single precision.
  static constexpr s_fun2 fun{atan2_f4, vectors::atan2, atan2_complex<float>, atan2_complex<double>, 30000, atan2_many,
                              vectors::atan2};
  a.machine->bin_minor_fun(fun, a.args[0], a.args[1], a.result);
}

}  // namespace tq
