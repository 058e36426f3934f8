// BREAKPOINT: sets, clears, enables and disables breakpoints, named by file and line or by their number.
#include "core/tq_osdep.h"
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

// Collects a place or a number from the arguments, then enables, disables, clears or adds. Two
// arguments are file and line, a single one is the breakpoint's number. DISABLE wins over ENABLE,
// both win over CLEAR and SET, and SET wins over CLEAR.
TQ_KEYWORDS(sp_breakpoint, after, clear, disable, enable, on_recompile, once, set);

static int at_least(const c_data* v, int position, int least) {
  v->check_scalar(position);
  const int n = v->cvt_i4();
  if (n < least) throw c_error(err_range, position);
  return n;
}

// A breakpoint in a file that is not found stays without effect.
static std::string source_path(const s_arg& a) {
  const std::string& name = text_arg(a, 0);
  const std::string found = a.session->file_find(name, c_session::not_fatal, "");
  // Only a warning, so the command still goes on to its action.
  if (found.empty()) a.machine->warning("file not found: " + name);
  return c_osdep::get_abs_path(found);
}

void sp_breakpoint(const s_arg& a) {
  c_session* const session = a.session;
  c_breakpoint b;
  // Means no place was given. A line from the caller is at least 0, so it can't be mistaken for
  // this.
  b.line = -1;
  // AFTER=0 is an error, and leaving it out is the same as AFTER=1.
  b.after = a.key(k_after) ? at_least(a.key(k_after), s_arg::key_pos(k_after), 1) : 1;
  b.once = a.key_set(k_once);
  const bool by_place = a.count == 2;
  unsigned index = 0;
  if (by_place) {
    a.args[1]->check_scalar(s_arg::pos(1));
    b.file = source_path(a);
    b.line = at_least(a.args[1], s_arg::pos(1), 0);
  } else {
    a.args[0]->check_scalar(s_arg::pos(0));
    index = a.args[0]->cvt_u4_conv();
  }

  if (a.key_set(k_disable) || a.key_set(k_enable)) {
    const int enabled = !a.key_set(k_disable);
    if (by_place) session->enable_breakpoint(b.file, b.line, enabled);
    else session->enable_breakpoint(index, enabled);
  } else if (a.key_set(k_clear) && !a.key_set(k_set)) {
    if (by_place) session->del_breakpoint(b.file, b.line);
    else session->del_breakpoint(index);
  } else {
    session->add_breakpoint(b, a.key_set(k_on_recompile));
  }
}

}  // namespace tq
