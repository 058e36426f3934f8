// EMPTY: output to the screen is never held back, so nothing is to be done.
#include "builtins/tq_args.h"

namespace tq {

void sp_empty(const s_arg&) {}

}  // namespace tq
