// SCOPE_LEVEL(): how many levels deep the running code is, the main level included.
#include "builtins/runtime/tq_scope.h"

namespace tq {

void sf_scope_level(const s_arg& a) { a.result->set_i4(number_of_levels(a.machine)); }

}  // namespace tq
