// GET_LUN, variable: the number of a free unit, which is not reserved.
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

void sp_get_lun(const s_arg& a) {
  check_target(a, 0);
  a.args[0]->set_i4(a.session->get_lun());
}

}  // namespace tq
