// The operator *.
#include "alu/kernels/kernel.h"

namespace tq::alu {

struct c_mul {
  static constexpr bool exact = true;
  static constexpr s_rule rule(e_type l, e_type r) { return arithmetic_rule(l, r); }
  template <class L, class R>
  auto operator()(const L& l, const R& r) const {
    // Integers are multiplied as wrap_t and cut back to L, so overflow wraps: with 16 unsigned
    // bits, 300 * 300 = 90000 gives 24464.
    if constexpr (std::is_integral_v<L> && std::is_integral_v<R>) return L(wrap_t<L>(l) * wrap_t<L>(r));
    else return l * r;
  }
};

const s_bin_op bin_mul{&bin_table<c_mul>, &pair_table<c_mul>};

}  // namespace tq::alu
