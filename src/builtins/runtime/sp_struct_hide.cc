// STRUCT_HIDE, values...: hides the definitions of structures and classes in listings.
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

void sp_struct_hide(const s_arg& a) {
  const auto& structures = a.session->structures.values;
  for (int i = 0; i < a.count; ++i) {
    const c_data* v = a.args[i];
    if (v->type == c_data::STRUCT) structures[v->kind]->hidden = 1;
    if (v->type != c_data::OBJREF) continue;
    for (int k = 0; k < v->nelem(); ++k) {
      const c_data* object = a.machine->obj_addr(v->elems<t_ob>()[k].id, 0);
      object->check_st();
      structures[object->kind]->hidden = 1;
    }
  }
}

}  // namespace tq
