// REPLICATE: an array of any shape that holds one value, which may be a structure.
#include "builtins/tq_args.h"
#include "subscript/tq_subscript.h"

namespace tq {

void sf_replicate(const s_arg& a) {
  check_args(a);
  const c_data* value = a.args[0];
  value->check_scalar(s_arg::pos(0));
  const c_array_desc shape = shape_arg(a, 1);
  const c_struct_desc* layout = value->type == c_data::STRUCT ? c_data::ms_strucs->values[value->kind] : nullptr;
  a.result->create_array(value->type, value->kind, layout, &shape, c_data::no_zero);
  c_view(a.result).fill(value->data());
}

}  // namespace tq
