// AND, OR, XOR and the shift of ISHFT. On integers they work on bits. AND and OR of other operands choose between their
// values by the truth of the left one, for complex numbers part by part.
#include "alu/kernels/kernel.h"

namespace tq::alu {

// Applies a choice between real numbers to both parts of complex ones.
template <class F, class L, class R>
auto by_parts(const F& choose, const L& l, const R& r) {
  if constexpr (is_cplx<L> || is_cplx<R>) {
    using C = std::conditional_t<is_cplx<L>, L, R>;
    const C a(l), b(r);
    return C(choose(a.real(), b.real()), choose(a.imag(), b.imag()));
  } else {
    return choose(l, r);
  }
}

struct c_bit_and {
  static constexpr bool exact = false;
  static constexpr s_rule rule(e_type l, e_type r) { return text_rule(l, r); }
  std::string operator()(const std::string& l, const std::string& r) const { return l.empty() ? std::string() : r; }
  template <class L, class R>
  auto operator()(const L& l, const R& r) const {
    if constexpr (std::is_integral_v<L>) return L(l & r);
    else return by_parts([](auto a, auto b) { return a == 0 ? decltype(a)(0) : b; }, l, r);
  }
};

struct c_bit_or {
  static constexpr bool exact = false;
  static constexpr s_rule rule(e_type l, e_type r) { return text_rule(l, r); }
  std::string operator()(const std::string& l, const std::string& r) const { return l.empty() ? r : l; }
  template <class L, class R>
  auto operator()(const L& l, const R& r) const {
    if constexpr (std::is_integral_v<L>) return L(l | r);
    else return by_parts([](auto a, auto b) { return a == 0 ? b : a; }, l, r);
  }
};

struct c_bit_xor {
  static constexpr bool exact = false;
  static constexpr s_rule rule(e_type l, e_type r) {
    if (!is_integer(l) || !is_integer(r)) return refused;
    const e_type t = promote(l, r);
    const bool mixed = l != r && rank(l) == rank(r);  // gives the unsigned type, whose code is the even one
    return {mixed ? e_type(t & ~1) : t, t, t};
  }
  template <class T> T operator()(T l, T r) const { return T(l ^ r); }
};

struct c_shift {
  static constexpr bool exact = false;
  static constexpr s_rule rule(e_type l, e_type r) {
    return is_integer(l) && (is_numeric(r) || r == c_data::STRING) ? s_rule{l, l, c_data::LONG} : refused;
  }
  // To the left by a positive count, to the right by a negative one. What leaves the value is lost.
  template <class T>
  T operator()(T v, int32_t count) const {
    constexpr int width = 8 * sizeof(T);
    if (count >= 0) return count < width ? T(wrap_t<T>(v) << count) : T(0);
    if (count > -width) return T(v >> -count);
    return v < 0 ? T(-1) : T(0);
  }
};

const s_bin_op bin_bit_and{&bin_table<c_bit_and>, &pair_table<c_bit_and>};
const s_bin_op bin_bit_or{&bin_table<c_bit_or>, &pair_table<c_bit_or>};
const s_bin_op bin_bit_xor{&bin_table<c_bit_xor>, &pair_table<c_bit_xor>};
const s_bin_op bin_shift{&bin_table<c_shift>, &pair_table<c_shift>};

}  // namespace tq::alu
