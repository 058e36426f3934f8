// The operator +, which joins two texts.
#include "alu/kernels/kernel.h"

namespace tq::alu {

// Adds a pair of elements: two texts are joined, other accepted pairs are added as numbers, and
// bin_add offers the functor to array loops and scalar pairs alike.
struct c_add {
  static constexpr bool exact = true;
  static constexpr s_rule rule(e_type l, e_type r) { return text_rule(l, r); }
  std::string operator()(const std::string& l, const std::string& r) const {
    if (l.size() + r.size() > c_data::max_text) throw c_error(err_string_too_long);
    return l + r;
  }
  template <class L, class R>
  auto operator()(const L& l, const R& r) const {
    // Sums wrap: 200 + 100 in BYTE gives 44.
    if constexpr (std::is_integral_v<L> && std::is_integral_v<R>) return L(wrap_t<L>(l) + wrap_t<L>(r));
    else return l + r;
  }
};

const s_bin_op bin_add{&bin_table<c_add>, &pair_table<c_add>};

}  // namespace tq::alu
