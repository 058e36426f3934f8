// The operators <<, && and || as functions: ISHFT, LOGICAL_AND, LOGICAL_OR; and LOGICAL_TRUE.
#include "builtins/tq_args.h"

namespace tq {

// Hands the arguments to the machine's operator routines; only ISHFT adds a check, that its first
// argument has an integer type.
void sf_ishft(const s_arg& a) {
  a.args[0]->check_def(1);
  if (!c_data::ms_types[a.args[0]->type].is_integer) throw c_error(err_integer_required, 1);
  a.machine->bin_minor_shift(a.args[0], a.args[1], a.result);
}

void sf_logical_and(const s_arg& a) { a.machine->bin_minor_log_and(a.args[0], a.args[1], a.result); }
void sf_logical_or(const s_arg& a) { a.machine->bin_minor_log_or(a.args[0], a.args[1], a.result); }

void sf_logical_true(const s_arg& a) {
  a.machine->una_minor_log_not(a.args[0], a.result);
  // Negating twice reduces a value to its truth: 5 gives 0, then 1. This call reads and overwrites
  // the same result.
  a.machine->una_minor_log_not(a.result, a.result);
}

}  // namespace tq
