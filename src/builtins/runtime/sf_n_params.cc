// N_PARAMS(): the number of positional arguments that the running routine was called with.
#include "builtins/tq_args.h"

namespace tq {

void sf_n_params(const s_arg& a) {
  int n = 0;
  for (int i = a.machine->n_frames() - 1; i >= 0; --i) {
    const c_machine::s_frame& frame = a.machine->frame(i);
    if (frame.exec->kind != c_exec::kind_routine) continue;
    n = frame.n_params;
    break;
  }
  a.result->set_i4(n);
}

}  // namespace tq
