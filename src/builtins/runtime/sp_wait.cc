// WAIT, seconds: does nothing for this long.
#include "core/tq_clock.h"
#include "session/tq_system.h"

namespace tq {

void sp_wait(const s_arg& a) {
  const c_data* v = a.args[0];
  v->check_scalar(s_arg::pos(0));
  double seconds;
  c_data::cvt(v->type, int(v->kind), v->data(), c_data::DOUBLE, 0, &seconds);
  if (seconds < 0) throw c_error(err_positive_required);
  c_clock::sleep(seconds);
}

}  // namespace tq
