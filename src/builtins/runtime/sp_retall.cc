// RETALL: leaves all routines and returns to the main level.
#include "builtins/tq_args.h"

namespace tq {

void sp_retall(const s_arg&) { throw s_stop{s_stop::all_returned}; }

}  // namespace tq
