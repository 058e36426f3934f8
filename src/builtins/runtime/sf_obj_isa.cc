// OBJ_ISA(objects, class): whether the objects are of the class or of one that inherits it.
#include "builtins/tq_args.h"

namespace tq {

void sf_obj_isa(const s_arg& a) {
  const c_data* objects = a.args[0];
  objects->check_def(s_arg::pos(0));
  objects->check_ob(s_arg::pos(0));
  const std::string name = upper(text_arg(a, 1));
  if (objects->is_array()) a.result->create_array(c_data::BYTE, objects->desc, c_data::zero);
  else a.result->set_u1(0);
  for (int i = 0; i < objects->nelem(); ++i)
    a.result->elems<uint8_t>()[i] = uint8_t(a.machine->obj_isa(objects->elems<t_ob>()[i].id, name));
}

}  // namespace tq
