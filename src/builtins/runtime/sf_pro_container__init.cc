// PRO_CONTAINER::INIT: an empty container.
#include "builtins/runtime/tq_container.h"

namespace tq {

void sf_pro_container__init(const s_arg& a) {
  c_data* object = container_object(a);
  contents(a).clear();
  show_list(a, object, a.args[0]->value.ob.id);
  a.result->set_i4(1);
}

}  // namespace tq
