// ARRAY_EQUAL: whether a relation, EQ unless another is named, holds for all elements of two values. Arrays of
// different counts are not equal; the other relations keep to the shorter one.
#include <cstring>
#include "builtins/tq_args.h"

namespace tq {

TQ_KEYWORDS(sf_array_equal, eq, ge, gt, le, lt, ne);

void sf_array_equal(const s_arg& a) {
  using t_relation = void (c_machine::*)(c_data*, c_data*, c_data*);
  static const t_relation relations[] = {&c_machine::bin_minor_eq, &c_machine::bin_minor_ge, &c_machine::bin_minor_gt,
                                         &c_machine::bin_minor_le, &c_machine::bin_minor_lt, &c_machine::bin_minor_ne};
  const int chosen = std::max(chosen_key(a, {k_eq, k_ge, k_gt, k_le, k_lt, k_ne}), 0);  // in the order of the relations
  const c_data *const l = a.args[0], *const r = a.args[1];
  const bool fit = chosen != k_eq || !l->is_array() || !r->is_array() || l->nelem() == r->nelem();
  c_data holds;
  (a.machine->*relations[chosen])(a.args[0], a.args[1], &holds);
  a.result->set_u1(fit && !std::memchr(holds.data(), 0, holds.nelem()));
}

}  // namespace tq
