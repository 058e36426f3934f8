// PRO_CONTAINER::ISCONTAINED(objects): whether the container holds them, and where first.
#include "builtins/runtime/tq_container.h"
#include "builtins/runtime/tq_runtime.h"

namespace tq {

// Searches the container's list for each given id and gathers two parallel vectors, one of places
// and one of 1 or 0. Both go through the same lambda, so the result and POSITION are alike scalar
// for one object.
TQ_KEYWORDS(sf_pro_container__iscontained, position);

void sf_pro_container__iscontained(const s_arg& a) {
  const c_object_list& list = contents(a);
  const t_objects objects = objects_arg(a, 1);
  check_count(objects);
  std::vector<int64_t> where, is_contained;
  for (const uint32_t id : objects) {
    // In a list of ids 4, 8, 8 the id 8 gives place 1, and an absent id gives -1.
    const auto at = std::find(list.begin(), list.end(), id);
    where.push_back(at == list.end() ? -1 : at - list.begin());
    is_contained.push_back(at != list.end());
  }
  const auto set = [](c_data* v, const std::vector<int64_t>& numbers) {
    if (numbers.size() == 1) set_integer(v, numbers[0], false);
    else set_integers(v, numbers, false);
  };
  c_data position;
  set(&position, where);
  s_arg::put(a.key(k_position), std::move(position));
  set(a.result, is_contained);
}

}  // namespace tq
