// TEMPORARY: hands over the value of a variable, which is undefined afterwards.
#include "builtins/array/tq_in_place.h"

namespace tq {

void sf_temporary(const s_arg& a) {
  c_data* const value = a.args[0];
  if (!value->is_variable()) return a.result->assign(value);
  value->check_misc(c_data::UNDEFINED, nullptr);
  a.result->free_and_move(value);
}

}  // namespace tq
