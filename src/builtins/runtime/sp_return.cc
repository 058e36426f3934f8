// RETURN is a statement. Its entry exists so that the name is taken.
#include "builtins/tq_args.h"

namespace tq {

void sp_return(const s_arg&) { throw c_error(err_never_happens, ""); }

}  // namespace tq
