// What the methods of the container class PRO_CONTAINER share. The lists of contained objects belong to the session,
// by the container's id: no program can forge or copy one, and objects of classes that inherit the container have theirs.
#pragma once
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

using t_objects = std::vector<uint32_t>;

inline c_data* container_object(const s_arg& a) {
  const c_data* self = a.args[0];
  self->check_scalar(s_arg::pos(0));
  self->check_ob(s_arg::pos(0));
  const uint32_t id = self->value.ob.id;
  c_data* object = a.machine->obj_addr(id, s_arg::pos(0));
  object->check_scalar(s_arg::pos(0));
  object->check_st();
  if (!a.machine->obj_isa(id, "PRO_CONTAINER")) throw c_error(err_struct_required, object);
  return object;
}

// REP shows the program whether the container has a list.
inline void show_list(const s_arg& a, c_data* object, uint64_t number) {
  c_data rep;
  rep.set_u8(number);
  object->set_field(a.session->structures.values[object->kind]->field_index.id("REP"), &rep);
}

// A container that has not been initialised, or is being destroyed, is empty.
inline c_object_list& contents(const s_arg& a) {
  container_object(a);
  return a.session->containers[a.args[0]->value.ob.id];
}

inline t_objects objects_arg(const s_arg& a, int i) {
  const c_data* v = a.args[i];
  v->check_def(s_arg::pos(i));
  v->check_ob(s_arg::pos(i));
  const uint32_t* first = v->elems<uint32_t>();
  return t_objects(first, first + v->nelem());
}

// Places in the list, given by argument or keyword `position`.
inline std::vector<uint32_t> places(const c_data* v, int position) {
  v->check_def(position);
  v->check_num(position);
  return numbers_of<uint32_t>(v);
}

inline uint32_t place_below(const c_data* v, int position, size_t size) {
  v->check_size_one(position);
  const uint32_t place = numbers_of<uint32_t>(v)[0];
  if (place >= size) throw c_error(err_range, position);
  return place;
}

// Lists of numbers that belong to objects have a limit of their own.
inline void check_count(const t_objects& objects) {
  if (objects.size() >= size_t(1) << 29) throw c_error(err_too_many_elements);
}

}  // namespace tq
