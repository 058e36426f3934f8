// EQ and NE, which also compare texts, pointers and object references.
#include "alu/kernels/kernel.h"

namespace tq::alu {

// Compares two elements and answers with a BYTE, whatever type they were compared in. c_ne
// inherits the rule and negates the call, so both operators accept the same pairs.
struct c_eq {
  static constexpr bool exact = true;
  static constexpr s_rule rule(e_type l, e_type r) {
    if (l == r && (l == c_data::POINTER || l == c_data::OBJREF)) return {c_data::BYTE, l, r};
    return to_byte(text_rule(l, r));
  }
  template <class L, class R>
  bool operator()(const L& l, const R& r) const {
    // Operands with an id are equal when their ids are.
    if constexpr (requires { l.id; }) return l.id == r.id;
    else return l == r;
  }
};

struct c_ne : c_eq {
  template <class L, class R> bool operator()(const L& l, const R& r) const { return !c_eq::operator()(l, r); }
};

const s_bin_op bin_eq{&bin_table<c_eq>, &pair_table<c_eq>, 0};
const s_bin_op bin_ne{&bin_table<c_ne>, &pair_table<c_ne>, 1};

}  // namespace tq::alu
