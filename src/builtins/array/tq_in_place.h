// Values that array functions change in place at the wish of the program: variables, and temporaries that become the
// result. Constants belong to the code and are copied.
#pragma once
#include "builtins/tq_args.h"

namespace tq {

// The value that a function changes and returns: a copy or the temporary itself in the result cell, or with /OVERWRITE
// the variable, to which the result then refers. `shape` is what it will have.
inline c_data* value_to_change(const s_arg& a, bool overwrite, const c_array_desc* shape) {
  c_data* const value = a.args[0];
  if (!overwrite || !value->is_variable()) {
    a.result->assign(value);
    return a.result;
  }
  value->check_misc(value->type, shape);
  a.machine->make_ref(a.result, value);
  return value;
}

}  // namespace tq
