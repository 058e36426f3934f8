// Special functions and distributions: the real ones through Boost.Math under one policy, the complex gamma function
// and the scaled error function, which it lacks, by their series.
#include "host/tq_special.h"
// The library would end the program where an assertion of its own fails.
#define BOOST_DISABLE_ASSERTS
// The library's inverse beta functions confuse the compiler's search for unset variables.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#include <math.h>
#include <xmmintrin.h>
#include <boost/math/distributions/chi_squared.hpp>
#include <boost/math/distributions/fisher_f.hpp>
#include <boost/math/distributions/normal.hpp>
#include <boost/math/distributions/students_t.hpp>
#include <boost/math/special_functions/bessel.hpp>
#include <boost/math/special_functions/beta.hpp>
#include <boost/math/special_functions/gamma.hpp>
#include <boost/math/special_functions/log1p.hpp>
#include <boost/math/special_functions/zeta.hpp>
#include <algorithm>
#include <cmath>
#include <exception>
#include <iterator>
#include <limits>

namespace tq::special {

namespace bm = boost::math;
namespace bp = boost::math::policies;

// Errors give values, and double stays double: the wider type is several times slower.
using t_policy = bp::policy<bp::domain_error<bp::ignore_error>, bp::pole_error<bp::ignore_error>,
                            bp::overflow_error<bp::ignore_error>, bp::underflow_error<bp::ignore_error>,
                            bp::denorm_error<bp::ignore_error>, bp::rounding_error<bp::ignore_error>,
                            bp::evaluation_error<bp::ignore_error>, bp::indeterminate_result_error<bp::ignore_error>,
                            bp::promote_double<false>>;
static constexpr t_policy policy;

static constexpr double pi = 3.14159265358979323846;
static constexpr double infinity = std::numeric_limits<double>::infinity();
static constexpr double no_number = std::numeric_limits<double>::quiet_NaN();

// A value that the library computes. `arguments` is their sum: with a NaN among them it would loop or call itself for
// ever. It throws in a few corners in spite of its policy, and raises floating-point flags on its way to good values.
template <class F>
static double compute(double arguments, F&& f) {
  if (std::isnan(arguments)) return no_number;
  const unsigned flags = _mm_getcsr();
  double value = no_number;
  try {
    value = f();
  } catch (const std::exception&) {
  }
  _mm_setcsr(flags | (std::isnan(value) ? _MM_EXCEPT_INVALID : std::isinf(value) ? _MM_EXCEPT_OVERFLOW : 0));
  return value;
}

// The product overflows or vanishes for large x, where the asymptotic series takes over.
double erfcx(double x) {
  if (!(x > 12)) return std::exp(x * x) * std::erfc(x);
  const double t = -0.5 / x / x;
  double sum = 1, term = 1;
  for (int k = 1; k < 20; k += 2) sum += term *= k * t;
  return sum / (x * std::sqrt(pi));
}

// ---- gamma and beta ----

// std::lgamma would write a global variable from every thread.
double lngamma(double x) {
  int sign;
  return lgamma_r(x, &sign);
}

// Stirling's series, for a large real part or modulus.
static std::complex<double> stirling(std::complex<double> z) {
  static constexpr double c[] = {1 / 12., -1 / 360., 1 / 1260., -1 / 1680., 1 / 1188.,
                                 -691 / 360360., 1 / 156., -3617 / 122400., 43867 / 244188., -174611 / 125400.};
  const std::complex<double> step = 1. / (z * z);
  std::complex<double> sum = 0;
  for (int i = std::size(c) - 1; i >= 0; --i) sum = sum * step + c[i];
  return (z - 0.5) * std::log(z) - z + 0.5 * std::log(2 * pi) + sum / z;
}

// The logarithm of sin(pi z) in the upper half plane, without jumps there.
static std::complex<double> log_sin_pi(std::complex<double> z) {
  const double y = z.imag(), f = z.real() - std::round(z.real());
  const double e = std::exp(-2 * pi * y), s = std::sin(pi * f);
  const std::complex<double> rest(-std::expm1(-2 * pi * y) + 2 * e * s * s, -e * std::sin(2 * pi * f));
  return std::complex<double>(pi * y - std::log(2.), pi * (0.5 - z.real())) + std::log(rest);
}

// The logarithm of gamma(1 + w) for a small w, where the other ways lose digits: the function vanishes at 1 and 2.
static std::complex<double> lngamma_near_1(std::complex<double> w) {
  std::complex<double> sum = 0;
  for (int k = 16; k >= 2; --k) sum = (sum + bm::zeta(double(k), policy) / k) * -w;
  return -w * (sum + bm::constants::euler<double>());
}

static std::complex<double> log_1_plus(std::complex<double> w) {
  return {0.5 * std::log1p(2 * w.real() + std::norm(w)), std::atan2(w.imag(), 1 + w.real())};
}

std::complex<double> lngamma(std::complex<double> z) {
  if (std::abs(z - 1.) < 0.1) return lngamma_near_1(z - 1.);
  if (std::abs(z - 2.) < 0.1) return lngamma_near_1(z - 2.) + log_1_plus(z - 2.);
  if (z.imag() < 0) return std::conj(lngamma(std::conj(z)));
  if (z.real() < 0.5) return std::log(pi) - log_sin_pi(z) - lngamma(1. - z);
  std::complex<double> shift = 0;
  for (; z.real() < 8 && std::abs(z) < 20; z += 1) shift += std::log(z);
  return stirling(z) - shift;
}

std::complex<double> gamma(std::complex<double> z) {
  if (z.imag() == 0) return {std::tgamma(z.real()), z.imag()};
  return std::exp(lngamma(z));
}

double beta(double a, double b) {
  // Arguments not far below 0 are led above it by the recurrence, which keeps the digits that logarithms lose.
  double factor = 1;
  if (a > -100 && b > -100) {
    for (; a < 0; ++a) factor *= (a + b) / a;
    for (; b < 0; ++b) factor *= (a + b) / b;
  }
  if (a > 0 && b > 0) return factor * compute(a + b, [=] { return bm::beta(a, b, policy); });
  int sign_a, sign_b, sign_ab;
  const double ln = lgamma_r(a, &sign_a) + lgamma_r(b, &sign_b) - lgamma_r(a + b, &sign_ab);
  return factor * sign_a * sign_b * sign_ab * std::exp(ln);
}

std::complex<double> beta(std::complex<double> a, std::complex<double> b) {
  return std::exp(lngamma(a) + lngamma(b) - lngamma(a + b));
}

// Of a large a the function is that of the normal distribution and a term for its skewness.
static double igamma_of_large(double a, double x) {
  const double d = (x - a) / a;
  if (std::abs(d) > 0.01) return d > 0;
  const double y = std::copysign(std::sqrt(-2 * bm::log1pmx(d, policy)), d);
  const double skewness = ((y / 864 - 2 / 135.) * y + 1 / 12.) * y - 1 / 3.;
  return 0.5 * std::erfc(-y * std::sqrt(a / 2)) - skewness * std::exp(-a * y * y / 2) / std::sqrt(2 * pi * a);
}

// The power series, with its factor x^a exp(-x) / gamma(a + 1) in a form that keeps its digits for a large a.
static double igamma_tail(double a, double x) {
  double sum = 1, term = 1;
  for (double n = a + 1; term > 1e-17 * sum; ++n) sum += term *= x / n;
  const double stirling = 1 / (12 * a) - 1 / (360 * a * a * a);
  return std::exp(a * bm::log1pmx((x - a) / a, policy) - stirling) / std::sqrt(2 * pi * a) * sum;
}

static constexpr double large_a = 1e8;

// The library is slow for a large a and loses digits there, first in the lower tail.
double igamma(double a, double x) {
  if (a > large_a) return igamma_of_large(a, x);
  if (a > 1e3 && x > a / 2 && x < a - 8 * std::sqrt(a)) return igamma_tail(a, x);
  return compute(a + x, [=] { return bm::gamma_p(a, x, policy); });
}

double ibeta(double a, double b, double x) {
  return compute(a + b + x, [=] { return bm::ibeta(a, b, x, policy); });
}

// ---- Bessel functions ----

// For x from 0 on. The library takes a time that grows with the order, up to seconds, and loops for infinities. A large
// order far above x has reached the value at 0; near x and below it nothing is computed. Where whole orders overflow,
// the library gives NaN.
template <class F>
static double bessel(F&& f, double x, double order, double at_infinity, double at_0) {
  static constexpr double largest_order = 1e6;
  return compute(x + order, [&] {
    const double size = std::abs(order);
    if (x < 0 || (size > largest_order && x >= size / 2)) return no_number;
    if (std::isinf(x)) return at_infinity;
    const double value = x == 0 || size > largest_order ? at_0 : f();
    return std::isnan(value) ? at_0 : value;
  });
}

// The functions of the first kind grow without limit towards 0 where their order is negative and not whole, those of
// the second kind but where Y is one of the first kind.
static double first_kind_at_0(double order) {
  const double part = order < 0 ? bm::sin_pi(std::fmod(-order, 2), policy) : 0;
  return order == 0 ? 1 : part > 0 ? infinity : part < 0 ? -infinity : part + 0.0;  // no negative zero
}
static double y_at_0(double order) {
  const double part = order < 0 ? bm::cos_pi(std::fmod(order, 2), policy) : 1;
  return part > 0 ? -infinity : part < 0 ? infinity : part;
}

// With a whole order the functions of the first kind are even or odd, with any other one they are not real below 0.
static double parity(double order) {
  return compute(order, [=] {
    const double rest = std::fmod(std::abs(order), 2);
    return rest == 0 ? 1 : rest == 1 ? -1 : no_number;
  });
}

double bessel_i(double x, double order) {
  if (x < 0) return parity(order) * bessel_i(-x, order) + 0.0;
  return bessel([=] { return bm::cyl_bessel_i(order, x, policy); }, x, order, infinity, first_kind_at_0(order));
}
double bessel_j(double x, double order) {
  if (x < 0) return parity(order) * bessel_j(-x, order) + 0.0;
  return bessel([=] { return bm::cyl_bessel_j(order, x, policy); }, x, order, 0, first_kind_at_0(order));
}
double bessel_k(double x, double order) {
  return bessel([=] { return bm::cyl_bessel_k(order, x, policy); }, x, order, 0, infinity);
}
double bessel_y(double x, double order) {
  return bessel([=] { return bm::cyl_neumann(order, x, policy); }, x, order, 0, y_at_0(order));
}

// ---- distributions ----
// Small probabilities keep their digits: nothing is computed as 1 - p. The ends of the ranges, which the library
// refuses, are given here.

template <class D>
static double probability(const D& distribution, double x) {
  if (std::isinf(x)) return x > 0;
  return compute(x, [&] { return bm::cdf(distribution, x); });
}

template <class D>
static double cutoff(const D& distribution, double p, double lowest) {
  if (p == 0) return infinity;
  if (p == 1) return lowest;
  return compute(p, [&] { return bm::quantile(bm::complement(distribution, p)); }) + 0.0;  // no negative zero
}

double normal_cdf(double x) { return 0.5 * std::erfc(-x / std::sqrt(2.)); }
double normal_cutoff(double p) { return cutoff(bm::normal_distribution<double, t_policy>(), p, -infinity); }

double t_cdf(double x, double df) {
  if (df == 1) return std::atan2(1, -x) / pi;  // the library loses digits near 0
  return probability(bm::students_t_distribution<double, t_policy>(df), x);
}
double t_cutoff(double p, double df) {
  return cutoff(bm::students_t_distribution<double, t_policy>(df), p, -infinity);
}

double chisqr_cdf(double x, double df) { return std::isinf(x) ? 1 : igamma(df / 2, x / 2); }
double chisqr_cutoff(double p, double df) {
  if (df <= 2 * large_a || p == 0 || p == 1)
    return cutoff(bm::chi_squared_distribution<double, t_policy>(df), p, 0);
  const double z = normal_cutoff(p), deviation = std::sqrt(2 * df);
  return df + deviation * z + 2 / 3. * (z * z - 1) + z * (z * z - 7) / (9 * deviation);
}

// More degrees of freedom than these change no digit, but the library can search for ever.
static auto f_distribution(double dfn, double dfd) {
  static constexpr double most = 1e15;
  return bm::fisher_f_distribution<double, t_policy>(std::min(dfn, most), std::min(dfd, most));
}
double f_cdf(double x, double dfn, double dfd) { return probability(f_distribution(dfn, dfd), x); }
double f_cutoff(double p, double dfn, double dfd) {
  const auto distribution = f_distribution(dfn, dfd);
  const double half = distribution.degrees_of_freedom2() / 2;
  // Here the library loses the digits of a small p. The sum leaves no negative zero.
  if (dfn == 2) return half * std::expm1(-std::log(p) / half) + 0.0;
  return cutoff(distribution, p, 0);
}

}  // namespace tq::special
