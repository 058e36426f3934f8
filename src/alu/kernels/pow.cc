// The operator ^. An integral exponent is a matter of products, any other one of logarithm and exponential.
#include <algorithm>
#include <cmath>
#include "alu/kernels/formula.h"
#include "alu/kernels/kernel.h"

namespace tq::alu {

// Real powers are formed in a wider format and rounded once.
template <class T> struct s_work { using type = T; };
template <> struct s_work<float> { using type = double; };
template <> struct s_work<double> { using type = long double; };
template <class T> using work_t = typename s_work<T>::type;

template <class T>
T product(T a, T b) {
  if constexpr (std::is_integral_v<T>) return T(wrap_t<T>(a) * wrap_t<T>(b));
  else return a * b;
}

// A DOUBLE together with what rounding took from it, which a fused operation tells.
struct s_exact {
  double value, rest;
  s_exact() = default;
  s_exact(double value, double rest = 0) : value(value), rest(rest) {}
  explicit operator double() const { return value + rest; }
};
inline s_exact product(const s_exact& a, const s_exact& b) {
  const double v = a.value * b.value;
  return {v, __builtin_fma(a.value, b.rest, __builtin_fma(a.rest, b.value, __builtin_fma(a.value, b.value, -v)))};
}
inline s_exact reciprocal(const s_exact& a) {
  const double v = 1 / a.value;
  return {v, v * (__builtin_fma(-v, a.value, 1) - v * a.rest)};
}

// Whether these serve: neither the power nor its rest leaves the range of DOUBLE.
struct s_exact_range {
  double low, high;
  explicit s_exact_range(uint64_t n) : low(1), high(1) {
    if (n > 900 || !__builtin_cpu_supports("fma")) return;
    const int64_t size = 900 / uint32_t(n);
    low = formula::from_bits((1023 - size) << 52);
    high = formula::from_bits((1023 + size) << 52);
  }
  bool holds(double base) const { return formula::is_between(std::fabs(base), low, high); }
};

template <class W, class M>
W raise(W base, M n) {  // n is above 0
  for (; !(n & 1); n >>= 1) base = product(base, base);
  W result = base;
  while (n >>= 1) {
    base = product(base, base);
    if (n & 1) result = product(result, base);
  }
  return result;
}

template <class T>
T reciprocal(T v) {
  if constexpr (!std::is_integral_v<T>) return T(1) / v;
  // Zero takes the rule of integer division: the dividend.
  else return v == 0 || v == 1 ? 1 : v == T(-1) && std::is_signed_v<T> ? v : 0;
}

[[gnu::target("fma"), gnu::flatten]]
static double exact_power(double base, uint64_t n, bool inverse) {
  const s_exact power = raise(s_exact(base), n);
  return double(inverse ? reciprocal(power) : power);
}

template <class T, class E>
T integer_power(const T& base, E exponent) {
  using M = std::make_unsigned_t<E>;
  if (exponent == 0) return T(1);
  if (exponent == 2) return product(base, base);
  if constexpr (std::is_same_v<T, double>) {
    const M n = exponent < 0 ? -M(exponent) : exponent;
    if (s_exact_range(n).holds(base)) return exact_power(base, n, exponent < 0);
  }
  if (exponent > 0) return T(raise(work_t<T>(base), M(exponent)));
  // Of integers the reciprocals are taken first: powers that wrap can have one above 0.
  if constexpr (std::is_integral_v<T>) return raise(reciprocal(base), M(-M(exponent)));
  else return T(reciprocal(raise(work_t<T>(base), M(-M(exponent)))));
}

template <class T>
bool is_integral(T v) { return std::isfinite(v) && v >= T(-0x1p63) && v < T(0x1p63) && v == std::trunc(v); }
template <class T>
bool is_integral(const std::complex<T>& v) { return v.imag() == 0 && is_integral(v.real()); }

// A power of FLOAT that is no matter of products. Beyond the range of FLOAT the size does not matter.
[[gnu::always_inline]] static inline double float_power(double logarithm, double exponent) {
  const double power = exponent * logarithm, size = std::fabs(power);
  return formula::exponential(std::copysign(size < 699 ? size : 699, power));
}

static double double_power(double base, double exponent) {
  // The library's own power keeps the digits that a product with a logarithm loses, but has rules of its own for
  // operands that are infinite, negative or no numbers.
  if (std::isgreater(base, 0) && std::isfinite(exponent)) return std::pow(base, exponent);
  return std::exp(exponent * std::log(base));
}

// Zero has a power of zero only for these, without regard to what follows an imaginary unit.
template <class E>
bool keeps_zero(const E& exponent) {
  return std::isgreaterequal(exponent, E(0));
}
template <class E>
bool keeps_zero(const std::complex<E>& e) {
  return keeps_zero(e.real()) && !std::isnan(e.imag());
}

template <class T, class E>
auto real_power(const T& base, const E& exponent) {
  using D = std::conditional_t<is_cplx<T>, T, E>;
  if (is_integral(exponent)) return D(integer_power(base, number<int64_t>(exponent)));
  // Only this pair takes the library's word for the logarithm of zero.
  constexpr bool single = std::is_same_v<T, float> && is_cplx<E>;
  if (!single && base == T(0) && keeps_zero(exponent)) return D(base);
  if constexpr (is_cplx<D>) return std::exp(exponent * std::log(base));
  else if constexpr (std::is_same_v<D, double>) return double_power(base, exponent);
  else if (formula::is_above_zero(base) && std::isfinite(exponent))
    return float(float_power(formula::logarithm(base), exponent));
  else return float(double_power(base, exponent));
}

// For FLOAT arrays: powers of pairs, with one exponent, and of one base.
struct c_power {
  bool holds(float base, float exponent) const {
    return formula::is_above_zero(base) & formula::has_fraction(exponent);
  }
  [[gnu::always_inline]] double value(double base, double exponent) const {
    return float_power(formula::logarithm(base), exponent);
  }
  float operator()(float base, float exponent) const { return real_power(base, exponent); }
};
struct c_to_power {
  float exponent;
  bool holds(float base) const { return formula::is_above_zero(base); }
  [[gnu::always_inline]] double value(double base) const { return float_power(formula::logarithm(base), exponent); }
  float operator()(float base) const { return real_power(base, exponent); }
};
struct c_power_of {
  float base;
  double logarithm = formula::logarithm(base);
  bool holds(float exponent) const { return formula::has_fraction(exponent); }
  [[gnu::always_inline]] double value(double exponent) const { return float_power(logarithm, exponent); }
  float operator()(float exponent) const { return real_power(base, exponent); }
};

struct c_pow {
  static constexpr bool exact = false;
  static constexpr s_rule rule(e_type l, e_type r) {
    if (l > c_data::STRING || r > c_data::STRING) return refused;
    if (l == c_data::STRING) l = c_data::FLOAT;
    if (r == c_data::STRING) r = c_data::FLOAT;
    if (is_integer(r)) return {l, l, rank(r) > 2 ? r : r & 1 ? c_data::LONG : c_data::ULONG};
    const e_type res = promote(l, r);
    return {res, operand_type(l, res), operand_type(r, res)};
  }
  template <class T, class E>
  auto operator()(const T& base, const E& exponent) const {
    if constexpr (std::is_integral_v<E>) return integer_power(base, exponent);
    else return real_power(base, exponent);
  }

  // A whole array with one exponent.
  template <class T, class E, class D>
  [[gnu::always_inline]] void array_scalar(const T* base, const E& exponent, D* result, int32_t n) const {
    if constexpr (!std::is_integral_v<E>) {
      if constexpr (std::is_same_v<T, D>)
        if (is_integral(exponent)) return array_scalar(base, number<int64_t>(exponent), result, n);
      if constexpr (std::is_same_v<E, float> && std::is_same_v<D, float>)
        if (formula::has_fraction(exponent)) return formula::apply(c_to_power{exponent}, base, result, n);
      for (int32_t i = 0; i < n; ++i) result[i] = real_power(base[i], exponent);
    } else if (exponent == 0) {
      std::fill_n(result, n, D(1));
    } else if (exponent == 2) {
      for (int32_t i = 0; i < n; ++i) result[i] = product(base[i], base[i]);
    } else {
      for (int32_t i = 0; i < n; i += tile) choose_tile(base + i, exponent, result + i, std::min(tile, n - i));
    }
  }

  [[gnu::always_inline]] void scalar_array(float base, const float* exponent, float* result, int32_t n) const {
    if (formula::is_above_zero(base)) return formula::apply(c_power_of{base}, exponent, result, n);
    for (int32_t i = 0; i < n; ++i) result[i] = real_power(base, exponent[i]);
  }

  [[gnu::always_inline]] void array_array(const float* base, const float* exponent, float* result, int32_t n) const {
    formula::apply(c_power(), base, exponent, result, n);
  }

private:
  static constexpr int32_t tile = 256;

  template <class T, class E>
  [[gnu::always_inline]] static void choose_tile(const T* base, E exponent, T* result, int32_t n) {
    if constexpr (std::is_same_v<T, double>) {
      const s_exact_range range(exponent < 0 ? -uint64_t(exponent) : exponent);
      if (std::all_of(base, base + n, [&](double v) { return range.holds(v); }))
        return exact_tile(base, exponent, result, n);
      for (int32_t i = 0; i < n; ++i) result[i] = integer_power(base[i], exponent);
    } else {
      power_tile<work_t<T>>(base, exponent, result, n);
    }
  }
  template <class E>
  [[gnu::target("fma"), gnu::flatten]]
  static void exact_tile(const double* base, E exponent, double* result, int32_t n) {
    power_tile<s_exact>(base, exponent, result, n);
  }

  // As integer_power, one step for all elements after the other, which goes much faster.
  template <class W, class T, class E>
  [[gnu::always_inline]] static void power_tile(const T* base, E exponent, T* result, int32_t n) {
    W square[tile], power[tile];
    auto m = std::make_unsigned_t<E>(exponent);
    if (exponent < 0) m = -m;
    const bool inverse = exponent < 0, inverse_first = inverse && std::is_integral_v<T>;
    for (int32_t i = 0; i < n; ++i) square[i] = inverse_first ? reciprocal(W(base[i])) : W(base[i]);
    const auto next = [&] {
      for (int32_t i = 0; i < n; ++i) square[i] = product(square[i], square[i]);
    };
    for (; !(m & 1); m >>= 1) next();
    std::copy_n(square, n, power);
    while (m >>= 1) {
      next();
      if (m & 1)
        for (int32_t i = 0; i < n; ++i) power[i] = product(power[i], square[i]);
    }
    if (inverse && !inverse_first)
      for (int32_t i = 0; i < n; ++i) result[i] = T(reciprocal(power[i]));
    else
      for (int32_t i = 0; i < n; ++i) result[i] = T(power[i]);
  }
};

const s_bin_op bin_pow{&bin_table<c_pow>, &pair_table<c_pow>};

}  // namespace tq::alu
