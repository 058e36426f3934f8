// OBJ_CLASS([object or name]): the class of an object, the direct ancestors of a class, or all classes with ancestors.
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

// Collects class names into one vector in each of its three modes, so that COUNT and the result
// are set in one place. Class ids index the session's table of structures, and id 0 stands for no
// class.
TQ_KEYWORDS(sf_obj_class, count, superclass);

namespace {

// A string is looked up as a class name in upper case, and an object reference is followed to its
// structure, whose `kind` is the class id. A null reference gives 0.
unsigned class_of(const s_arg& a) {
  const c_data* v = a.args[0];
  v->check_scalar(s_arg::pos(0));
  if (v->type == c_data::STRING) return a.session->get_struct(upper(*v->value.sg));
  if (v->type != c_data::OBJREF) throw c_error(err_invalid_type, s_arg::pos(0));
  if (!v->value.ob.id) return 0;
  const c_data* object = a.machine->obj_addr(v->value.ob.id, s_arg::pos(0));
  object->check_st();
  return object->kind;
}

}  // namespace

void sf_obj_class(const s_arg& a) {
  const auto& structures = a.session->structures.values;
  std::vector<std::string> names;
  bool is_list = true;
  if (!a.count) {
    // Starts at 1 because id 0 is no class.
    for (size_t i = 1; i < structures.size(); ++i)
      if (structures[i]->has_super) names.push_back(structures[i]->name);
  } else if (const unsigned id = class_of(a); a.key_set(k_superclass)) {
    for (const auto& super : structures[id]->supers) names.push_back(structures[super.id]->name);
  } else {
    names.push_back(id ? structures[id]->name : "");
    is_list = false;
  }
  c_data count;
  count.set_i4(int32_t(names.size()));
  s_arg::put(a.key(k_count), std::move(count));
  if (names.empty()) a.result->set_sg("");
  else if (is_list) set_texts(a.result, names);
  else a.result->set_sg(names[0]);
}

}  // namespace tq
