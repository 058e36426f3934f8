// ARG_PRESENT(parameter): whether the caller has passed a variable for this parameter, through which values return.
#include "builtins/tq_args.h"

namespace tq {

void sf_arg_present(const s_arg& a) {
  const c_data* parameter = a.operand(0);
  a.result->set_u1(parameter && parameter->flags & c_data::REF && parameter->segment != c_data::seg_temp);
}

}  // namespace tq
