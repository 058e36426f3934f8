// The functions of one number that the machine has as operators: ABS, ALOG, EXP, SQRT, SIN and their kin. Compiled
// calls run the operators directly; these entries serve calls by name and other built-ins.
#include "builtins/tq_args.h"

namespace tq {

#define OPERATOR(name) \
  void sf_##name(const s_arg& a) { a.machine->una_minor_##name(a.args[0], a.result); }

OPERATOR(abs)
OPERATOR(alog)
OPERATOR(alog10)
OPERATOR(cos)
OPERATOR(exp)
OPERATOR(sin)
OPERATOR(sqrt)
OPERATOR(tan)
OPERATOR(conj)
OPERATOR(imaginary)
OPERATOR(real_part)

}  // namespace tq
