// CALL_FUNCTION is compiled to an instruction. This entry is reached only when it is itself called by name.
#include "builtins/tq_args.h"

namespace tq {

void sf_call_function(const s_arg&) { throw c_error(err_indirect_call); }

}  // namespace tq
