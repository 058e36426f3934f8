// CHECK_MATH: which arithmetic errors have happened since the last clearing. Its arguments have no meaning.
#include "builtins/tq_args.h"

namespace tq {

TQ_KEYWORDS(sf_check_math, mask, noclear, print);

void sf_check_math(const s_arg& a) {
  int mask = -1;
  if (const c_data* key = a.key(0)) {
    key->check_scalar(s_arg::key_pos(0));
    mask = key->cvt_i4();
  }
  a.result->set_i4(a.machine->check_math("", mask, !a.key_set(1), a.key_set(2)));
}

}  // namespace tq
