// ON_ERROR, mode: where execution stays after an error that nobody catches.
#include "builtins/tq_args.h"

namespace tq {

void sp_on_error(const s_arg& a) { a.machine->set_on_error(int_arg(a, 0)); }

}  // namespace tq
