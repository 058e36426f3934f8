// CHECK_MATH: which arithmetic errors have happened since the last clearing. Its arguments have no meaning.
#include "builtins/tq_args.h"

namespace tq {

TQ_KEYWORDS(sf_check_math, mask, noclear, print);

void sf_check_math(const s_arg& a) {
  const int mask = int_key(a, k_mask, -1);
  a.result->set_i4(a.machine->check_math("", mask, !a.key_set(k_noclear), a.key_set(k_print)));
}

}  // namespace tq
