// CATCH, variable: errors of this routine and of what it calls lead to the next statement, with the variable set to 1.
#include "builtins/tq_args.h"

namespace tq {

TQ_KEYWORDS(sp_catch, cancel);

void sp_catch(const s_arg& a) {
  if (a.key(k_cancel)) {
    if (a.count) throw c_error(err_too_many_args);
    if (a.key_set(k_cancel)) a.machine->cancel_catch();
    return;
  }
  if (!a.count) throw c_error(err_too_few_args);
  a.args[0]->check_var(s_arg::pos(0));
  a.args[0]->set_i4(0);
  a.machine->set_catch();
}

}  // namespace tq
