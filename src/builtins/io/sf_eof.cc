// EOF(unit): whether the unit's input is at its end.
#include "builtins/io/tq_unit_args.h"

namespace tq {

void sf_eof(const s_arg& a) { a.result->set_i4(unit_arg(a, 0)->eof()); }

}  // namespace tq
