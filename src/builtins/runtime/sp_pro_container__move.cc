// PRO_CONTAINER::MOVE, source, destination: gives the object at one place another one.
#include "builtins/runtime/tq_container.h"

namespace tq {

void sp_pro_container__move(const s_arg& a) {
  t_objects& list = contents(a);
  const auto from = list.begin() + place_below(a.args[1], s_arg::pos(1), list.size());
  const auto to = list.begin() + place_below(a.args[2], s_arg::pos(2), list.size());
  if (from < to) std::rotate(from, from + 1, to + 1);
  else std::rotate(to, from, from + 1);
}

}  // namespace tq
