// OBJ_HASMETHOD(objects, names): whether the objects have all of these methods, as functions or procedures.
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

// Checks both arguments, then shapes the result like the objects and fills it through `elems` in
// one loop, where a scalar is simply one element. Each object leads to its structure, whose `kind`
// is the class id that is tested against the names.
void sf_obj_hasmethod(const s_arg& a) {
  const c_data* objects = a.args[0];
  objects->check_def(s_arg::pos(0));
  objects->check_ob(s_arg::pos(0));
  a.args[1]->check_def(s_arg::pos(1));
  a.args[1]->check_sg(s_arg::pos(1));
  const std::vector<std::string> names = texts_of(a.args[1]);
  if (objects->is_array()) a.result->create_array(c_data::BYTE, objects->desc, c_data::zero);
  else a.result->set_u1(0);
  for (int i = 0; i < objects->nelem(); ++i) {
    const c_data* object = a.machine->obj_addr(objects->elems<t_ob>()[i].id, 0);
    object->check_st();
    const unsigned class_id = object->kind;
    // Stops at the first method that is missing, which makes the element 0.
    a.result->elems<uint8_t>()[i] = std::all_of(names.begin(), names.end(), [&](const std::string& name) {
      return a.machine->has_method(class_id, name);
    });
  }
}

}  // namespace tq
