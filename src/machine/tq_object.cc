// Objects: their creation with INIT, destruction with CLEANUP, and methods through superclasses.
#include "machine/tq_state.h"
#include "session/tq_session.h"

namespace tq {

using arch::t_rcode;

namespace {

// The class and its ancestors, depth first, each once.
void add_classes(unsigned id, std::vector<unsigned>& classes) {
  if (std::find(classes.begin(), classes.end(), id) != classes.end()) return;
  classes.push_back(id);
  for (const auto& super : (*c_data::ms_strucs).values[id]->supers) add_classes(super.id, classes);
}

std::vector<unsigned> classes_of(unsigned id) {
  std::vector<unsigned> classes;
  add_classes(id, classes);
  return classes;
}

const std::string& class_name(unsigned id) { return (*c_data::ms_strucs).values[id]->name; }

}  // namespace

// A number that was made a reference may be that of a pointer's variable.
unsigned c_machine::s_state::class_of(uint32_t id, int position) {
  const c_data* object = machine->obj_addr(id, position);
  object->check_st();
  return object->kind;
}

int c_machine::obj_isa(unsigned id, const std::string& name) {
  for (const unsigned c : classes_of(m->class_of(id, 0)))
    if (class_name(c) == name) return 1;
  return 0;
}

// Data of an object are open to the methods of its class and of its ancestors.
int c_machine::obj_access(unsigned sid) {
  c_module* routine = nullptr;
  c_exec *command = nullptr, *execute = nullptr;
  if (m_exec) get_execs(m_exec, &routine, &command, &execute);
  if (!routine || static_cast<c_exec*>(routine)->kind == c_exec::kind_main_program) throw c_error(err_object_access, 1);
  const size_t colon = routine->name.find("::");
  if (colon == std::string::npos) return 0;
  const std::string owner = routine->name.substr(0, colon);
  for (const unsigned c : classes_of(sid))
    if (class_name(c) == owner) return 1;
  return 0;
}

// Looks in the class and its ancestors, among the known routines and in files. 0 when there is none. Programs make many
// objects without INIT or CLEANUP: what no file holds is not searched for again in the same run.
unsigned c_machine::obj_function(unsigned sid, const std::string& method, int kind, int* inherited, bool must) {
  const auto& table = kind == arch::call_fun ? session->functions : session->procedures;
  unsigned id;
  // A method that has been compiled since may take the place of an inherited one.
  const auto is_known = [&](const std::string& name) {
    if (!table.has(name, &id)) return false;
    const c_prog* entry = table.values[id];
    if (entry->cls != c_prog::routine) return true;
    const auto* routine = static_cast<const c_module*>(entry);
    return !routine->alias || routine->alias_age == session->n_methods;
  };
  for (const unsigned c : classes_of(sid)) {
    const std::string name = upper(class_name(c) + "::" + method);
    if (!is_known(name)) {
      if (!must && m->absent_methods.contains({kind, name})) continue;
      session->resolve_name(name, kind, 0, 0, c_session::not_fatal);
      if (!is_known(name)) {
        m->absent_methods.insert({kind, name});
        continue;
      }
    }
    if (inherited) *inherited = c != sid;
    return id;
  }
  if (must) {
    const char* word = kind == arch::call_fun ? ", a function of " : ", a procedure of ";
    throw c_error(err_can_not_resolve, method + word + class_name(sid));
  }
  return 0;
}

// What is known already must not be compiled again: a method may ask for itself.
bool c_machine::has_method(unsigned sid, const std::string& method) {
  for (const unsigned c : classes_of(sid)) {
    const std::string name = upper(class_name(c) + "::" + method);
    if (session->has_fun_code(name) || session->has_pro_code(name)) return true;
  }
  return obj_function(sid, method, arch::call_fun, nullptr, false) ||
         obj_function(sid, method, arch::call_pro, nullptr, false);
}

// An inherited method gets an entry under the name of the object's own class, so that it is found at once later.
// "CLASS::METHOD" starts the search at that class.
c_prog* c_machine::s_state::method(unsigned class_id, const std::string& name, int kind, bool must) {
  std::string own_name = name;
  const size_t colon = name.find("::");
  if (colon != std::string::npos) {
    class_id = session->get_struct(name.substr(0, colon));
    own_name = name.substr(colon + 2);
  }
  int inherited = 0;
  const unsigned id = machine->obj_function(class_id, own_name, kind, &inherited, must);
  if (!id) return nullptr;
  c_prog* found = kind == arch::call_fun ? session->get_fun(id) : session->get_pro(id);
  if (!inherited || found->cls != c_prog::routine) return found;
  const std::string alias = upper(class_name(class_id) + "::" + own_name);
  const unsigned alias_id = kind == arch::call_fun ? session->add_usr_fun(alias) : session->add_usr_pro(alias);
  c_prog* entry = kind == arch::call_fun ? session->get_fun(alias_id) : session->get_pro(alias_id);
  static_cast<c_module*>(entry)->set_alias(static_cast<c_module*>(found));
  static_cast<c_module*>(entry)->alias_age = session->n_methods;
  return entry;
}

// Of a call that no routine may have taken. A temporary that went on standing for a variable would have the next value
// stored there.
void c_machine::s_state::release_arguments(const t_rcode* block) {
  const s_call_block b{block};
  for (int i = 0; i < b.n_args(); ++i) cell(b.arg(i))->reset_if_tmp();
  for (int i = 0; i < b.n_keys(); ++i) cell(b.key_value(i))->reset_if_tmp();
}

// ---- creation ----

unsigned c_machine::find_struct(const std::string& name, bool must) {
  const auto find = [&] {
    unsigned id;
    return session->structures.has(name, &id) && session->structures.values[id]->defined ? id : 0;
  };
  if (const unsigned id = find()) return id;
  if (!c_util::is_validname(name)) return 0;  // it becomes part of a file name
  const std::string definition = name + "__DEFINE";
  // The procedure holds the constructor with the tags, which must not call it again.
  for (int i = 0; i < n_frames(); ++i)
    if (frame(i).exec->name == definition) return 0;
  session->resolve_name(definition, arch::call_pro, 1, 0, must ? c_session::fatal : c_session::not_fatal);
  if (!session->has_pro_code(definition)) return 0;
  s_call call;
  m->call_routine(m->named_routine(definition, arch::call_pro), call, nullptr);
  return find();
}

// A new object of the class, without INIT.
uint32_t c_machine::s_state::new_object(c_data* name) {
  name->check_scalar(1);
  name->check_sg(1);
  const std::string wanted = upper(*name->value.sg);
  const unsigned class_id = machine->find_struct(wanted, true);
  if (!class_id) throw c_error(err_struct_not_defined, wanted);
  const uint32_t id = machine->heap_new(c_data::seg_obj);
  machine->obj_addr(id, 0)->create_struct(class_id);
  return id;
}

const t_rcode* c_machine::s_state::create_object(const t_rcode* pc) {
  const t_rcode* const block = pc + 4;
  uint32_t id = 0;
  if (s_call_block{block}.n_args()) {
    c_data* name = read(cell(pc[2]), 1);
    id = new_object(name);
    name->reset_if_tmp();
    try {
      if (c_prog* init = method(machine->obj_addr(id, 0)->kind, "INIT", arch::call_fun, false)) {
        if (init->cls == c_prog::builtin) {
          call_builtin(pc, block, static_cast<c_sys_call*>(init), id);
          c_data* accepted = target(cell(pc[pc->length - 1]), 0);
          if (!accepted->is_array() && accepted->is_false(0)) id = 0;
        } else {
          const t_rcode* const next = call_user(pc, block, static_cast<c_module*>(init), id);
          top->purpose = s_activation::create_object;
          top->object = id;
          return next;
        }
      }
    } catch (...) {
      machine->heap_free(id);
      throw;
    }
  }
  release_arguments(block);
  returned.reset();
  returned.set_ob(id);
  store(&returned, cell(pc[pc->length - 1]));
  return pc + pc->length;
}

// OBJ_NEW as a function that is called by name.
void c_machine::obj_new(const s_arg& a) {
  if (!a.count) {
    a.result->set_ob(0);
    return;
  }
  uint32_t id = m->new_object(a.args[0]);
  if (c_prog* init = m->method(obj_addr(id, 0)->kind, "INIT", arch::call_fun, false)) {
    c_data self(c_data::seg_temp), accepted(c_data::seg_temp);
    std::vector<c_data*> args(a.args, a.args + a.count);
    args[0] = &self;
    std::vector<const std::string*> names;
    for (int i = 0; i < a.n_keys; ++i) names.push_back(&(*a.key_names)[i]);
    s_call call;
    call.n_args = a.count;
    call.args = args.data();
    call.n_keys = a.n_keys;
    call.keys = a.keys;
    call.key_names = names.data();
    call.self = id;
    if (!m->call_routine(init, call, &accepted) || (!accepted.is_array() && accepted.is_false(0))) id = 0;
  }
  a.result->set_ob(id);
}

// ---- destruction ----

// The ids are copied, since CLEANUP may change the variable that holds them.
const t_rcode* c_machine::s_state::destroy_objects(const t_rcode* pc) {
  c_data* objects = read(cell(pc[2]), 1);
  objects->check_ob(1);
  const t_ob* first = objects->elems<t_ob>();
  std::vector<uint32_t> ids;
  for (int i = 0; i < objects->nelem(); ++i) ids.push_back(first[i].id);
  objects->reset_if_tmp();
  destroys.push() = {index(), std::move(ids), 0, 0};
  return destroy_next(pc);
}

// Frees the object whose CLEANUP has returned and goes on with the next one that has a CLEANUP.
const t_rcode* c_machine::s_state::destroy_next(const t_rcode* pc) {
  for (;;) {
    s_destroy& list = destroys.back();
    machine->heap_free(std::exchange(list.current, 0));
    if (list.next == list.ids.size()) break;
    const uint32_t id = list.ids[list.next++];
    const bool is_last = list.next == list.ids.size();
    if (!begin_destruction(id)) continue;
    list.current = id;
    c_prog* cleanup = method(class_of(id, 1), "CLEANUP", arch::call_pro, false);
    if (!cleanup) continue;
    if (cleanup->cls == c_prog::builtin) {
      call_builtin(pc, pc + 4, static_cast<c_sys_call*>(cleanup), id);
      continue;
    }
    const t_rcode* const next = call_user(pc, pc + 4, static_cast<c_module*>(cleanup), id, !is_last);
    top->purpose = s_activation::destroy_object;
    return next;
  }
  destroys.pop();
  release_arguments(pc + 4);
  return pc + pc->length;
}

// Objects whose destruction does not come to its end stay, and can be destroyed again.
void c_machine::s_state::drop_destroys(int frame) {
  for (; destroys.belongs_to(frame); destroys.pop()) break_off_destruction(destroys.back().current);
}

// False when an error has ended CLEANUP, which has been reported.
bool c_machine::s_state::destroy(uint32_t id, s_call& call) {
  if (!begin_destruction(id)) return true;
  bool ok = true;
  try {
    if (c_prog* cleanup = method(class_of(id, 1), "CLEANUP", arch::call_pro, false)) {
      c_data self(c_data::seg_temp), *only_self = &self;
      if (!call.n_args) {
        call.n_args = 1;
        call.args = &only_self;
      }
      call.self = id;
      ok = call_routine(cleanup, call, nullptr);
    }
  } catch (...) {
    break_off_destruction(id);
    throw;
  }
  if (ok) machine->heap_free(id);
  else break_off_destruction(id);
  return ok;
}

// OBJ_DESTROY as a procedure that is called by name, and for what a container holds. An error in CLEANUP ends it there,
// and with it the program, as one does that OBJ_DESTROY itself meets.
void c_machine::obj_destroy(const s_arg& a) {
  c_data* objects = a.args[0];
  objects->check_ob(1);
  const t_ob* first = objects->elems<t_ob>();
  const std::vector<t_ob> ids(first, first + objects->nelem());
  std::vector<const std::string*> names;
  for (int i = 0; i < a.n_keys; ++i) names.push_back(&(*a.key_names)[i]);
  c_data self(c_data::seg_temp);
  std::vector<c_data*> args(a.args, a.args + a.count);
  args[0] = &self;
  for (const t_ob& o : ids) {
    s_call call;
    call.n_args = a.count;
    call.args = args.data();
    call.n_keys = a.n_keys;
    call.keys = a.keys;
    call.key_names = names.data();
    call.keep_temporaries = true;
    if (!m->destroy(o.id, call)) throw s_travel{s_travel::stop};
  }
}

}  // namespace tq
