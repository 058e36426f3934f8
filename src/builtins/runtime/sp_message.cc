// MESSAGE, text: raises an error with this text, or only prints it.
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

TQ_KEYWORDS(sp_message, continue, informational, noname, noprint);

void sp_message(const s_arg& a) {
  const std::string text = a.count ? text_arg(a, 0) : std::string();
  if (!a.key_set(k_continue) && !a.key_set(k_informational)) throw c_error(err_raised, text);
  if (!a.session->get_sysvar("QUIET")->key_set()) a.machine->print_nl(text);
}

}  // namespace tq
