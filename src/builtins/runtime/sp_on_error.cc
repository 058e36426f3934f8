// ON_ERROR, mode: where execution stays after an error that nobody catches.
#include "builtins/tq_args.h"

namespace tq {

void sp_on_error(const s_arg& a) {
  a.args[0]->check_scalar(s_arg::pos(0));
  a.machine->set_on_error(a.args[0]->cvt_i4());
}

}  // namespace tq
