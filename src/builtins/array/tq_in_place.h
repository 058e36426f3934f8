// Values that array functions change in place at the wish of the program: variables, and temporaries that become the
// result. Constants belong to the code and are copied.
#pragma once
#include "session/tq_system.h"

namespace tq {

inline bool is_variable(const c_data* v) { return c_data::ms_is_var_db[v->segment & 15]; }

// The value that a function changes and returns: a copy or the temporary itself in the result cell, or with /OVERWRITE
// (keyword 0) the variable, to which the result then refers. `shape` is what it will have.
inline c_data* value_to_change(const s_arg& a, const c_array_desc* shape) {
  c_data* const value = a.args[0];
  if (!a.key_set(0) || !is_variable(value)) {
    a.result->assign(value);
    return a.result;
  }
  value->check_misc(value->type, shape);
  a.machine->make_ref(a.result, value);
  return value;
}

}  // namespace tq
