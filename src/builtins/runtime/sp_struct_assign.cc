// STRUCT_ASSIGN, source, destination: copies the fields that both structures have, by their names.
#include "builtins/tq_args.h"

namespace tq {

TQ_KEYWORDS(sp_struct_assign, nozero, verbose);

namespace {

// Objects stand for their data.
c_data* structure_arg(const s_arg& a, int i) {
  c_data* v = a.args[i];
  v->check_size_one(s_arg::pos(i));
  if (v->type == c_data::OBJREF) v = a.machine->obj_addr(v->elems<t_ob>()->id, s_arg::pos(i));
  if (v->type != c_data::STRUCT) throw c_error(err_struct_required, s_arg::pos(i));
  return v;
}

}  // namespace

void sp_struct_assign(const s_arg& a) {
  const c_data* source = structure_arg(a, 0);
  c_data* destination = structure_arg(a, 1);
  if (destination == a.args[1]) check_target(a, 1);  // an element that is an object stands for its data
  if (source == destination) return;
  destination->check_misc(c_data::STRUCT, destination->shape());
  c_data::struct_assign(source, destination, a.key_set(k_nozero), a.key_set(k_verbose));
}

}  // namespace tq
