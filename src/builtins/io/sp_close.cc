// CLOSE, units, or CLOSE, /ALL, which leaves a running journal. Units that are not open are passed over.
#include <optional>

#include "builtins/io/tq_unit_args.h"
#include "session/tq_session.h"

namespace tq {

TQ_KEYWORDS(sp_close, all, exit_status, file, force);

void sp_close(const s_arg& a) {
  std::vector<c_file_unit*> units;
  for (int i = 0; i < a.count; ++i) {
    a.args[i]->check_scalar(s_arg::pos(i));
    a.args[i]->check_pod(s_arg::pos(i));
  }
  if (a.key_set(k_all)) {
    for (int i = 0; i < 128; ++i) units.push_back(a.session->get_file_unit(i));
    std::erase(units, c_file_unit::ms_journal);
  } else {
    for (int i = 0; i < a.count; ++i) units.push_back(unit_arg(a, i));
  }
  // A file that cannot be completed keeps no other one open.
  std::optional<c_error> failure;
  for (c_file_unit* unit : units) try {
      close_unit(unit);
    } catch (const c_error& e) {
      if (!failure) failure = e;
    }
  if (failure) throw *failure;
}

}  // namespace tq
