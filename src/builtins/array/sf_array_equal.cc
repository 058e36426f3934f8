// ARRAY_EQUAL: whether a relation, EQ unless another is named, holds for all elements of two values.
#include <cstring>
#include "builtins/tq_args.h"

namespace tq {

TQ_KEYWORDS(sf_array_equal, eq, ge, gt, le, lt, ne);

void sf_array_equal(const s_arg& a) {
  using t_relation = void (c_machine::*)(c_data*, c_data*, c_data*);
  static const t_relation relations[] = {&c_machine::bin_minor_eq, &c_machine::bin_minor_ge, &c_machine::bin_minor_gt,
                                         &c_machine::bin_minor_le, &c_machine::bin_minor_lt, &c_machine::bin_minor_ne};
  const int chosen = chosen_key(a, {k_eq, k_ge, k_gt, k_le, k_lt, k_ne});  // in the order of the relations
  c_data holds;
  (a.machine->*relations[std::max(chosen, 0)])(a.args[0], a.args[1], &holds);
  a.result->set_u1(!std::memchr(holds.data(), 0, holds.nelem()));
}

}  // namespace tq
