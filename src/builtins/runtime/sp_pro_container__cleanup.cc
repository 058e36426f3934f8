// PRO_CONTAINER::CLEANUP: destroys the contained objects together with the container.
#include "builtins/runtime/tq_container.h"
#include "session/tq_session.h"

namespace tq {

// Their CLEANUP may use this container, or destroy it when it holds itself. So the list is taken out first.
void sp_pro_container__cleanup(const s_arg& a) {
  c_data* object = container_object(a);
  const c_object_list list = std::move(contents(a));
  a.session->containers.erase(a.args[0]->value.ob.id);
  show_list(a, object, 0);
  if (list.empty()) return;

  c_data objects(c_data::seg_temp), *argument = &objects;
  objects.create_vector(c_data::OBJREF, int32_t(list.size()), c_data::no_zero);
  std::copy(list.begin(), list.end(), objects.elems<uint32_t>());
  s_arg call;
  call.count = 1;
  call.args = &argument;
  call.session = a.session;
  call.machine = a.machine;
  try {
    a.machine->obj_destroy(call);
  } catch (...) {  // the rest stays with the container, which can be destroyed again
    c_object_list& rest = contents(a);
    for (const uint32_t id : list)
      if (a.machine->heap_valid(id, c_data::seg_obj)) rest.push_back(id);
    show_list(a, object, a.args[0]->value.ob.id);
    throw;
  }
}

}  // namespace tq
