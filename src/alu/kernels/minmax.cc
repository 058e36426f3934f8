// The operators < and >, which give the smaller and the larger operand: the right one when both are equal or one is no
// number.
#include "alu/kernels/kernel.h"

namespace tq::alu {

struct c_min {
  static constexpr bool exact = false;
  static constexpr s_rule rule(e_type l, e_type r) { return real_rule(l, r); }
  template <class T> T operator()(T l, T r) const { return l < r ? l : r; }
};

struct c_max {
  static constexpr bool exact = false;
  static constexpr s_rule rule(e_type l, e_type r) { return real_rule(l, r); }
  template <class T> T operator()(T l, T r) const { return l > r ? l : r; }
};

const s_bin_op bin_min{&bin_table<c_min>, &pair_table<c_min>};
const s_bin_op bin_max{&bin_table<c_max>, &pair_table<c_max>};

}  // namespace tq::alu
