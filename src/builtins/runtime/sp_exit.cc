// EXIT: ends the session and the process.
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

void sp_exit(const s_arg&) { c_session::exit(); }

}  // namespace tq
