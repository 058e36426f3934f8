// PRO_CONTAINER::GET: the first object, those at some places, all of them, or all of some classes. -1: there is none.
#include "builtins/runtime/tq_container.h"
#include "builtins/tq_excluded.h"

namespace tq {

// Picks ids from the container's list by place, by class or from the front, and reports their
// number in COUNT. ISA is checked whenever it is given but filters only together with ALL.
TQ_KEYWORDS(sf_pro_container__get, all, count, isa, position);

namespace {

// Keeps the order of the list. An object that matches several of the classes is still added once.
t_objects of_classes(const s_arg& a, const c_object_list& list, const std::vector<std::string>& classes) {
  t_objects found;
  for (const uint32_t id : list) {
    const auto is_one = [&](const std::string& name) { return a.machine->obj_isa(id, upper(name)) != 0; };
    if (std::any_of(classes.begin(), classes.end(), is_one)) found.push_back(id);
  }
  return found;
}

void set_objects(c_data* result, const t_objects& objects) {
  if (objects.empty()) return result->set_i4(-1);
  result->create_vector(c_data::OBJREF, int32_t(objects.size()), c_data::no_zero);
  std::copy(objects.begin(), objects.end(), result->elems<uint32_t>());
}

}  // namespace

void sf_pro_container__get(const s_arg& a) {
  const c_object_list& list = contents(a);
  const c_data *classes = a.key(k_isa), *position = a.key(k_position);
  const bool all = a.key_set(k_all);
  // Stays the size of the whole list when neither POSITION nor ALL is given, though only the first
  // object is returned.
  size_t count = list.size();
  if (classes) {
    classes->check_def(s_arg::key_pos(k_isa));
    classes->check_sg(s_arg::key_pos(k_isa));
  }
  if (position) {
    if (all) throw excluded_keys(a, {k_all}, {k_position});
    t_objects found = places(position, s_arg::key_pos(k_position));
    // Each place is overwritten by the id found there: in a list of ids 7 and 9, place 1 becomes 9
    // and place 2 throws.
    for (uint32_t& place : found) {
      if (place >= list.size()) throw c_error(err_range, s_arg::key_pos(k_position));
      place = list[place];
    }
    count = found.size();
    // One place gives a scalar reference, while ALL gives a vector even for one object.
    if (count == 1) a.result->set_ob(found[0]);
    else set_objects(a.result, found);
  } else if (all) {
    const t_objects found = classes ? of_classes(a, list, texts_of(classes)) : t_objects(list.begin(), list.end());
    count = found.size();
    set_objects(a.result, found);
  } else if (list.empty()) {
    a.result->set_i4(-1);
  } else {
    a.result->set_ob(list[0]);
  }
  c_data number;
  number.set_i4(int32_t(count));
  s_arg::put(a.key(k_count), std::move(number));
}

}  // namespace tq
