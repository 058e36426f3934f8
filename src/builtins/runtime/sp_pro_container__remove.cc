// PRO_CONTAINER::REMOVE [, objects]: takes out these objects, the first one, the one at a place, or all.
#include "builtins/runtime/tq_container.h"
#include "builtins/tq_excluded.h"

namespace tq {

TQ_KEYWORDS(sp_pro_container__remove, all, position);

void sp_pro_container__remove(const s_arg& a) {
  c_object_list& list = contents(a);
  t_objects objects = a.count > 1 ? objects_arg(a, 1) : t_objects();
  const c_data* position = a.key(k_position);
  const int key = s_arg::key_pos(k_position);
  if (a.key_set(k_all)) {
    if (position) throw excluded_keys(a, {k_all}, {k_position});
    list.clear();
    return;
  }
  if (position) {
    position->check_size_one(key);
    position->check_num(key);
  }
  if (a.count > 1) {
    std::sort(objects.begin(), objects.end());
    list.remove(objects);
  } else if (position) {
    list.erase(place_below(position, key, list.size()));
  } else if (!list.empty()) {
    list.erase(0);
  }
}

}  // namespace tq
