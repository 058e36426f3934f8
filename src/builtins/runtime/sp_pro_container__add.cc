// PRO_CONTAINER::ADD, objects: puts them at the end, or each at its place.
#include "builtins/runtime/tq_container.h"

namespace tq {

// Without POSITION the objects go to the end in their order. With it they are inserted one by one,
// so each place counts in the list as the earlier insertions have left it.
TQ_KEYWORDS(sp_pro_container__add, position);

void sp_pro_container__add(const s_arg& a) {
  c_object_list& list = contents(a);
  const t_objects objects = objects_arg(a, 1);
  const c_data* position = a.key(k_position);
  if (!position) {
    for (const uint32_t id : objects) list.push_back(id);
    return;
  }
  const int key = s_arg::key_pos(k_position);
  const std::vector<uint32_t> at = places(position, key);
  position->check_array(key);
  if (at.size() != objects.size()) throw c_error(err_size_mismatch, key);
  check_count(objects);
  for (size_t i = 0; i < at.size(); ++i) {
    // A place equal to the current size appends. An error here leaves the objects before it
    // inserted.
    if (at[i] > list.size()) throw c_error(err_range, key);
    list.insert(at[i], objects[i]);
  }
}

}  // namespace tq
