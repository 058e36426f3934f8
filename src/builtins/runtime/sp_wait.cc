// WAIT, seconds: does nothing for this long, or until Ctrl-C is typed.
#include "builtins/tq_args.h"
#include "core/tq_channel.h"
#include "core/tq_signal.h"

namespace tq {

void sp_wait(const s_arg& a) {
  const double seconds = double_arg(a, 0);
  if (seconds < 0) throw c_error(err_positive_required, s_arg::pos(0));
  const c_channel timer(open_timer(seconds));
  while (!c_signal::sigint && !c_signal::wait_for_input(timer.fd)) {}
}

}  // namespace tq
