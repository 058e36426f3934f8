// LT, LE, GT and GE of real numbers and of texts, which are compared byte by byte.
#include <functional>
#include "alu/kernels/kernel.h"

namespace tq::alu {

template <class Relation>
struct c_order {
  static constexpr bool exact = true;
  static constexpr s_rule rule(e_type l, e_type r) {
    return l == c_data::STRING && r == l ? s_rule{c_data::BYTE, l, r} : to_byte(real_rule(l, r));
  }
  template <class T> bool operator()(const T& l, const T& r) const { return Relation()(l, r); }
};

using c_lt = c_order<std::less<>>;
using c_le = c_order<std::less_equal<>>;
using c_gt = c_order<std::greater<>>;
using c_ge = c_order<std::greater_equal<>>;

const s_bin_op bin_lt{&bin_table<c_lt>, &pair_table<c_lt>};
const s_bin_op bin_le{&bin_table<c_le>, &pair_table<c_le>};
const s_bin_op bin_gt{&bin_table<c_gt>, &pair_table<c_gt>};
const s_bin_op bin_ge{&bin_table<c_ge>, &pair_table<c_ge>};

}  // namespace tq::alu
