// Calls of compiled routines, methods and routines found by name, and their returns.
#include "machine/tq_state.h"
#include "session/tq_session.h"

namespace tq {

using arch::t_rcode;

// The routine with its code, compiled from its file when that has not happened yet.
c_module* c_machine::s_state::resolved(c_module* routine) {
  while (routine->alias) routine = routine->alias;
  if (!routine->pcode.empty()) return routine;
  session->resolve_name(routine->name, routine->c_call::kind, 1, 0, c_session::fatal);
  while (routine->alias) routine = routine->alias;
  if (routine->pcode.empty()) throw c_error(err_no_main);
  return routine;
}

// A loadable module that a running command registers may take the name of a routine that the command calls later.
c_prog* c_machine::s_state::current(c_module* routine) {
  if (routine->alias || !routine->pcode.empty()) return routine;
  c_prog* named = named_routine(routine->name, routine->c_call::kind);
  return named && named->cls == c_prog::builtin ? named : routine;
}

const t_rcode* c_machine::s_state::call_user(const t_rcode* pc, const t_rcode* block, c_module* routine, uint32_t self,
                                             bool keep_temporaries) {
  routine = resolved(routine);
  const s_call_block b{block};
  s_call call;
  call.block = block;
  call.self = self;
  call.keep_temporaries = keep_temporaries;
  call.n_args = b.n_args();
  if (call.n_args > routine->max_args) throw c_error(err_too_many_args, routine->name);
  c_few<c_data*> args(call.n_args);
  for (int i = 0; i < call.n_args; ++i) {
    args[i] = cell(b.arg(i));
    if (args[i]->flags & c_data::SEL) machine->rhs_sel(args[i]);
  }
  call.args = args.data();
  call.n_keys = b.n_keys();
  if (!call.n_keys) {
    enter(routine, call);
    return top->pc;
  }
  c_few<c_data*> keys(call.n_keys);
  c_few<const std::string*> names(call.n_keys);
  for (int i = 0; i < call.n_keys; ++i) {
    keys[i] = cell(b.key_value(i));
    names[i] = b.key(i).name;
    if (keys[i]->flags & c_data::SEL) machine->rhs_sel(keys[i]);
    const c_data* v = keys[i]->flags & c_data::REF && keys[i]->kind == c_data::ref_cell ? keys[i]->target : keys[i];
    if (v->flags & c_data::ASSOC) throw c_error(err_assoc_not_allowed);
  }
  call.keys = keys.data();
  call.key_names = names.data();
  call.extra = b.extra();
  call.strict_extra = b.strict_extra();
  enter(routine, call);
  return top->pc;
}

const t_rcode* c_machine::s_state::call_any(const t_rcode* pc, const t_rcode* block, c_prog* routine, uint32_t self) {
  if (routine->cls != c_prog::builtin) return call_user(pc, block, static_cast<c_module*>(routine), self);
  call_builtin(pc, block, static_cast<c_sys_call*>(routine), self);
  return pc + pc->length;
}

c_prog* c_machine::s_state::named_routine(const std::string& name, int kind) {
  const auto& table = kind == arch::call_fun ? session->functions : session->procedures;
  unsigned id;
  return table.has(name, &id) ? table.values[id] : nullptr;
}

// The instruction names an object and a method, or a routine by a text; an ordinary call follows.
const t_rcode* c_machine::s_state::call_found(const t_rcode* pc) {
  const int op = int(pc->word0);
  const int kind = op == op_call_meth_fun || op == op_call_fun_name || op == op_call_class_fun ? arch::call_fun
                                                                                              : arch::call_pro;
  const bool has_text = op != op_call_meth_fun && op != op_call_meth_pro;
  std::string name;
  if (has_text) {
    c_data* text = read(cell(pc[2]), 1);
    text->check_scalar();  // position 1 means the first argument of the call
    text->check_sg();
    name = upper(*text->value.sg);
    text->reset_if_tmp();
  }
  if (op == op_call_fun_name || op == op_call_pro_name) {
    if (name.find(':') != std::string::npos) throw c_error(err_can_not_be_called, "class method");
    c_prog* routine = named_routine(name, kind);
    if (!routine) {
      session->resolve_name(name, kind, 0, 0, c_session::fatal);
      routine = named_routine(name, kind);
    }
    if (!routine) throw c_error(err_invalid_type);
    return call_any(pc, pc + 3, routine, 0);
  }

  c_data* object = read(cell(pc[has_text ? 3 : 2]), 1);
  object->check_scalar(1);
  object->check_ob(1);
  const uint32_t id = object->value.ob.id;
  const uint32_t class_id = class_of(id, 1);
  t_rcode& cache = const_cast<t_rcode&>(pc[4]);
  if (has_text) return call_any(pc, pc + 5, method(class_id, name, kind, true), id);
  if (!cache.routine || cache.word1 != class_id || cache.word0 != session->n_methods) {
    cache.routine = method(class_id, *pc[3].name, kind, true);
    cache.word1 = class_id;
    cache.word0 = session->n_methods;
  }
  return call_any(pc, pc + 5, cache.routine, id);
}

// ---- returns ----

// Puts the value that a routine returns where it outlives the routine's cells.
void c_machine::s_state::take_value(c_data* v) {
  returned.reset();  // of a value that could not be stored
  if (v->flags == c_data::SCALAR) {
    returned.header = (returned.header & 0x00ff0000u) | (v->header & 0xffffu);
    returned.kind = 0;
    returned.value = v->value;
    return;
  }
  const c_data* const own = top->variables;
  const c_data* const end = own + top->exec->variables.size();
  // A parameter that stands for the caller's variable gives its value: the variable may change before that is used.
  // Whoever uses an undefined one reports its name.
  if (v->flags & c_data::REF && v->segment != c_data::seg_temp && !machine->un_ref_ptr(v, 1)->is_defined()) {
    machine->make_ref(&returned, v);
    return;
  }
  if (v->is_meta()) v = machine->un_meta(v, 1);
  v->check_def(1);
  if (v->segment == c_data::seg_temp || (v >= own && v < end)) returned.move(v);
  else returned.clone(v);
  returned.access = 0;
}

// Ends the routine. Gives the call instruction that it had been called by, or null when the run is over.
const t_rcode* c_machine::s_state::leave_routine(const t_rcode* pc, c_data* value) {
  top->pc = pc;
  if (value) take_value(value);
  if (top->is_command) throw s_stop{s_stop::returned};  // typed at the prompt
  const bool is_over = top->exec->kind == c_exec::kind_main_program || top->purpose == s_activation::called_from_outside;
  left_purpose = top->purpose;
  left_object = top->object;
  leave();
  if (is_over) return nullptr;
  if (top->has_lost_its_code()) {
    leave();
    return nullptr;
  }
  return top->pc;
}

const t_rcode* c_machine::s_state::after_return(const t_rcode* call) {
  if (left_purpose == s_activation::destroy_object) return destroy_next(call);
  if (left_purpose == s_activation::create_object) {
    const bool accepted = returned.is_array() || !returned.is_false(0);
    returned.reset();
    returned.set_ob(accepted ? left_object : 0);
  }
  if (opcode::ms_ops[call->word0].has_trailing) store(&returned, cell(call[call->length - 1]));
  else if (returned.flags != c_data::UNDEF) returned.reset();
  return call + call->length;
}

// References pass on only into temporaries; anything else receives the value. Built-in functions may return none, as
// TEMPORARY does for an undefined variable.
void c_machine::s_state::store(c_data* value, c_data* result) {
  c_data* from = value;
  if (value->flags & c_data::REF) {
    if (result->segment == c_data::seg_temp && !result->is_meta()) {
      result->reset();
      machine->make_ref(result, value);
      return;
    }
    from = machine->un_ref_ptr_sel(value, 0);
    if (!(from->flags & c_data::ASSOC)) from->check_def();
  }
  result = target(result, 0);
  if (result->flags & c_data::SEL) machine->lhs_sel(result, from);
  else if (result != from) result->assign(from);
  value->reset();
}

}  // namespace tq
