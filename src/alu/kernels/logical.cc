// LOGICAL_AND and LOGICAL_OR. Both operands count by their own value: numbers unless they are 0, texts unless they are
// empty, pointers and objects unless they are null.
#include "alu/kernels/kernel.h"

namespace tq::alu {

// Saves kernels for most pairs. No number becomes 0 by it.
constexpr e_type widened(e_type t) {
  if (is_integer(t)) return rank(t) > rank(c_data::LONG) ? c_data::LONG64 : c_data::LONG;
  return t == c_data::FLOAT ? c_data::DOUBLE : t == c_data::COMPLEX ? c_data::DCOMPLEX : t;
}

constexpr s_rule logical_rule(e_type l, e_type r) {
  if (l == c_data::STRUCT || l == c_data::UNDEFINED || r == c_data::STRUCT || r == c_data::UNDEFINED) return refused;
  return {c_data::BYTE, widened(l), widened(r)};
}

template <class T>
bool is_true(const T& v) {
  if constexpr (requires { v.id; }) return v.id != 0;
  else if constexpr (std::is_same_v<T, std::string>) return !v.empty();
  else return v != T(0);
}

struct c_log_and {
  static constexpr bool exact = false;
  static constexpr s_rule rule(e_type l, e_type r) { return logical_rule(l, r); }
  template <class L, class R> bool operator()(const L& l, const R& r) const { return is_true(l) & is_true(r); }
};

struct c_log_or {
  static constexpr bool exact = false;
  static constexpr s_rule rule(e_type l, e_type r) { return logical_rule(l, r); }
  template <class L, class R> bool operator()(const L& l, const R& r) const { return is_true(l) | is_true(r); }
};

const s_bin_op bin_log_and{&bin_table<c_log_and>, &pair_table<c_log_and>};
const s_bin_op bin_log_or{&bin_table<c_log_or>, &pair_table<c_log_or>};

}  // namespace tq::alu
