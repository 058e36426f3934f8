// LOGICAL_AND and LOGICAL_OR. The left operand counts by its own value, the right one by its value as a LONG; a text is
// true when it is not empty. Pointers and objects are false, and spare the other operand the conversion.
#include "alu/kernels/kernel.h"

namespace tq::alu {

constexpr bool is_heap(e_type t) { return t == c_data::POINTER || t == c_data::OBJREF; }

constexpr s_rule logical_rule(e_type l, e_type r) {
  if (l == c_data::STRUCT || l == c_data::UNDEFINED || r == c_data::STRUCT || r == c_data::UNDEFINED) return refused;
  return {c_data::BYTE, l, is_heap(l) || is_heap(r) ? r : c_data::LONG};
}

template <class T>
bool is_true(const T& v) {
  if constexpr (requires { v.id; }) return false;
  else if constexpr (std::is_same_v<T, std::string>) return !v.empty();
  else return v != T(0);
}

struct c_log_and {
  static constexpr bool exact = false;
  static constexpr s_rule rule(e_type l, e_type r) { return logical_rule(l, r); }
  template <class L, class R>
  bool operator()(const L& l, const R& r) const {
    if constexpr (is_cplx<L>) return is_true(l.real()) & is_true(l.imag()) & is_true(r);
    else return is_true(l) & is_true(r);
  }
};

struct c_log_or {
  static constexpr bool exact = false;
  static constexpr s_rule rule(e_type l, e_type r) { return logical_rule(l, r); }
  template <class L, class R> bool operator()(const L& l, const R& r) const { return is_true(l) | is_true(r); }
};

const s_bin_op bin_log_and{&bin_table<c_log_and>, &pair_table<c_log_and>};
const s_bin_op bin_log_or{&bin_table<c_log_or>, &pair_table<c_log_or>};

}  // namespace tq::alu
