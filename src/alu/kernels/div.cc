// The operators / and MOD. An integer divided by zero stays what it is, and leaves the remainder zero; both raise a
// flag that the machine reports.
#include <cmath>
#include "alu/kernels/kernel.h"
#include "core/tq_signal.h"

namespace tq::alu {

static void report_zero() { c_signal::intdiv.store(1, std::memory_order_relaxed); }

// Integers of up to 16 bits, and LONG, divide exactly as real numbers, which vectors can do. The divisor is neither 0
// nor -1.
template <class T>
concept c_short = std::is_integral_v<T> && (sizeof(T) < 4 || std::is_same_v<T, int32_t>);
template <class T>
[[gnu::always_inline]] inline int32_t quotient(T l, T r) {
  using real = std::conditional_t<(sizeof(T) < 4), float, double>;
  return int32_t(real(l) / real(r));
}
template <class T>
bool is_ordinary(T divisor) { return divisor != 0 && divisor != T(-1); }

struct c_div {
  static constexpr bool exact = true;
  static constexpr s_rule rule(e_type l, e_type r) { return arithmetic_rule(l, r); }
  template <class L, class R>
  auto operator()(const L& l, const R& r) const {
    if constexpr (std::is_integral_v<L> && std::is_integral_v<R>) {
      if (r == 0) {
        report_zero();
        return l;
      }
      // The processor refuses to divide the most negative number by -1.
      if constexpr (std::is_signed_v<L>)
        if (r == -1) return L(-wrap_t<L>(l));
      return L(l / r);
    } else {
      return l / r;
    }
  }
  template <c_short T>
  [[gnu::always_inline]] void array_scalar(const T* l, T r, T* d, int32_t n) const {
    if (is_ordinary(r)) {
#pragma GCC ivdep
      for (int32_t i = 0; i < n; ++i) d[i] = T(quotient(l[i], r));
    } else {
      for (int32_t i = 0; i < n; ++i) d[i] = (*this)(l[i], r);
    }
  }
};

// As std::fmod, which finds the quotient bit by bit. Below 2^52 one division gives it, or the next larger integer: both
// leave a rest without rounding.
static double remainder(double l, double r) {
  const double size = std::fabs(r);
  if (!std::isless(std::fabs(l) * 0x1p-52, size) || std::isinf(r)) return std::fmod(l, r);
  const double rest = std::fma(-double(int64_t(l / r)), r, l);
  return std::copysign(rest != 0 && std::signbit(rest) != std::signbit(l) ? size - std::fabs(rest) : rest, l);
}

struct c_mod {
  static constexpr bool exact = true;
  static constexpr s_rule rule(e_type l, e_type r) { return real_rule(l, r); }
  template <class T>
  T operator()(T l, T r) const {
    if constexpr (std::is_same_v<T, long double>)
      return l == double(l) && r == double(r) ? remainder(double(l), double(r)) : std::fmod(l, r);
    else if constexpr (std::is_floating_point_v<T>) return T(remainder(l, r));
    else if (r == 0) report_zero();
    else if (r != T(-1) || std::is_unsigned_v<T>) return T(l % r);
    return 0;
  }
  template <c_short T>
  [[gnu::always_inline]] void array_scalar(const T* l, T r, T* d, int32_t n) const {
    if (is_ordinary(r)) {
#pragma GCC ivdep
      for (int32_t i = 0; i < n; ++i) d[i] = T(l[i] - quotient(l[i], r) * r);
    } else {
      for (int32_t i = 0; i < n; ++i) d[i] = (*this)(l[i], r);
    }
  }
};

const s_bin_op bin_div{&bin_table<c_div>, &pair_table<c_div>};
const s_bin_op bin_mod{&bin_table<c_mod>, &pair_table<c_mod>};

}  // namespace tq::alu
