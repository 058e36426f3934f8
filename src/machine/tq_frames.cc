// Activations of code: what a routine gets when it is entered, and its orderly end.
#include "compiler/tq_compile.h"
#include "machine/tq_state.h"

namespace tq {

void c_machine::s_state::set_top(s_activation* a) {
  top = a;
  machine->m_exec = a ? a->exec : nullptr;
  if (!a) return;
  shifts[arch::kind_variable] = a->shift[0];
  shifts[arch::kind_temporary] = a->shift[1];
}

s_activation* c_machine::s_state::push(c_exec* exec) {
  const size_t n = count();
  if (n >= size_t(max_frames) && exec->cls == c_prog::routine) throw c_error(err_operation_failed, "too many nested calls");
  if (frames.size() == n) frames.emplace_back();
  s_activation* a = &frames[n];
  a->exec = exec;
  a->pc = exec->run->code.data();
  a->line = 0;
  a->n_params = 0;
  a->level = 1;
  a->variables = exec->variables.data();
  a->temporaries = exec->temporaries.data();
  a->shift[0] = a->shift[1] = 0;
  a->stack = stack_top;
  a->twin_variables = nullptr;
  a->n_loops = unsigned(loops.size());
  a->n_refs = unsigned(refs.size());
  a->n_destroys = unsigned(destroys.size());
  a->compile_count = exec->compile_count;
  a->io_label = -1;
  a->options = 0;
  a->error_mode = top ? top->error_mode : 0;
  a->error_frame = top ? top->error_frame : 0;
  a->object = 0;
  a->purpose = s_activation::ordinary;
  a->is_command = exec->cls != c_prog::routine;
  a->failed = false;
  return a;
}

void c_machine::s_state::push_command(c_exec* exec) {
  s_activation* a = push(exec);
  a->options = exec->options & c_compiler::logical_predicate;
  if (exec->cls == c_prog::command) a->variables = variables_of(exec);
  else a->level = ++exec->level;  // the main program
  set_top(a);
}

// Fresh cells for an inner activation, its temporaries behind its variables.
c_data* c_machine::s_state::take_cells(size_t variables, size_t temporaries) {
  const size_t used = stack_top - stack.data();
  const size_t wanted = used + variables + temporaries;
  if (wanted > max_stack) throw c_error(err_operation_failed, "too many nested calls");
  while (stack.size() < wanted) stack.emplace_back();
  c_data* first = stack_top;
  stack_top += variables + temporaries;
  for (size_t i = 0; i < variables; ++i) new (first + i) c_data(c_data::seg_var);
  for (size_t i = 0; i < temporaries; ++i) new (first + variables + i) c_data(c_data::seg_temp);
  return first;
}

// The arguments are bound before the activation exists: an error leaves the caller as it was.
void c_machine::s_state::enter(c_module* routine, const s_call& call) {
  c_exec* const exec = routine;
  const bool inner = exec->level > 0;
  const size_t n_variables = exec->variables.size();
  c_data* const before = stack_top;
  const size_t n_refs = refs.size();
  c_data* const variables = inner ? take_cells(n_variables, exec->temporaries.size()) : exec->variables.data();
  s_activation* a;
  try {
    int i = 0;
    if (call.self) {
      variables[0].set_ob(call.self);
      variables[0].access = c_data::FIXED_TYPE | c_data::FIXED_SIZE | c_data::READ_ONLY;
      ++i;
    }
    for (; i < call.n_args; ++i) bind(&variables[i], call.args[i], call.keep_temporaries);
    if (call.n_keys) bind_keywords(routine, call, variables);
    a = push(exec);
  } catch (...) {
    for (size_t i = 0; i < n_variables; ++i) variables[i].reset();
    while (refs.size() > n_refs) refs.pop_back();
    stack_top = before;
    throw;
  }
  a->n_refs = unsigned(n_refs);
  a->stack = before;
  a->level = ++exec->level;
  a->n_params = call.n_args - (call.self != 0);
  if (inner) {
    a->variables = variables;
    a->temporaries = variables + n_variables;
    a->shift[0] = reinterpret_cast<char*>(a->variables) - reinterpret_cast<char*>(exec->variables.data());
    a->shift[1] = reinterpret_cast<char*>(a->temporaries) - reinterpret_cast<char*>(exec->temporaries.data());
  }
  set_top(a);
  if (profile) profile_enter();
}

namespace {

// The cells stay for the next activation.
void reset_cells(c_data* first, size_t n) {
  for (c_data* c = first; c != first + n; ++c) c->reset();
}
// The cells are made anew when they are taken again.
void drop_cells(c_data* first, size_t n) {
  for (c_data* c = first; c != first + n; ++c)
    if (c->flags & (c_data::ALLOC | c_data::ASSOC)) c->reset();
}

}  // namespace

void c_machine::s_state::leave() {
  s_activation& a = *top;
  const int at = index();
  if (profile) profile_leave();
  if (loops.size() > a.n_loops) trim_loops(a.n_loops);
  while (!catches.empty() && catches.back().frame >= at) catches.pop_back();
  while (refs.size() > a.n_refs) refs.pop_back();
  while (destroys.size() > a.n_destroys) destroys.pop_back();
  if (a.exec->cls == c_prog::routine) {
    c_exec* const exec = a.exec;
    --exec->level;
    if (a.level > 1) {
      drop_cells(a.variables, exec->variables.size() + exec->temporaries.size());
      delete a.twin_variables;
    } else {
      reset_cells(a.variables, exec->variables.size());
      reset_cells(a.temporaries, exec->temporaries.size());
      // The main program's twin is the main level, whose variables live on.
      if (exec->twin && exec->kind == c_exec::kind_routine) reset_cells(exec->twin->variables.data(), exec->twin->variables.size());
    }
  }
  stack_top = a.stack;
  set_top(at ? top - 1 : nullptr);
}

void c_machine::s_state::unwind(int n) {
  while (count() > n) leave();
}

}  // namespace tq
