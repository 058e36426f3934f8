// PRO_CONTAINER::MOVE, source, destination: gives the object at one place another one.
#include "builtins/runtime/tq_container.h"

namespace tq {

void sp_pro_container__move(const s_arg& a) {
  c_object_list& list = contents(a);
  const uint32_t from = place_below(a.args[1], s_arg::pos(1), list.size());
  list.move(from, place_below(a.args[2], s_arg::pos(2), list.size()));
}

}  // namespace tq
