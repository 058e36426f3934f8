// RESOLVE_ROUTINE and RESOLVE_ALL: find and compile user routines before they are called.
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

// Both routines only translate keywords and leave the work to the session.
TQ_KEYWORDS(sp_resolve_routine, compile_full_file, is_function, no_recompile);
TQ_KEYWORDS(sp_resolve_all, continue_on_error, quiet);

void sp_resolve_routine(const s_arg& a) {
  a.args[0]->check_sg(s_arg::pos(0));
  // One kind holds for all the names of a call, so functions and procedures need separate calls.
  const int kind = a.key_set(k_is_function) ? arch::call_fun : arch::call_pro;
  for (const std::string& name : texts_of(a.args[0]))
    a.session->resolve_name(name, kind, a.key_set(k_compile_full_file), !a.key_set(k_no_recompile), c_session::fatal);
}

void sp_resolve_all(const s_arg& a) {
  // Either keyword is enough: QUIET alone also makes errors not fatal.
  const bool goes_on = a.key_set(k_continue_on_error) || a.key_set(k_quiet);
  a.session->resolve_all(goes_on ? c_session::not_fatal : c_session::fatal);
}

}  // namespace tq
