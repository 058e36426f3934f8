// Activations of code: what a routine gets when it is entered, and its orderly end.
#include "machine/tq_fast.h"
#include "machine/tq_state.h"

namespace tq {

using arch::t_rcode;

void c_machine::s_state::set_top(s_activation* a) {
  top = a;
  machine->m_exec = a ? a->exec : nullptr;
  if (!a) return;
  shift[0] = a->shift[0];
  shift[1] = a->shift[1];
}

namespace {

inline void make_reference(c_data* to, uint32_t kind) {
  to->set_form(c_data::UNDEFINED, c_data::UNDEF | c_data::REF);
  to->kind = kind;
}

// The cell `to` owns nothing.
inline void bind_argument(c_data* to, c_data* from, bool keep_temporary) {
  constexpr uint8_t stands = c_data::REF | c_data::PTR;
  if (from->flags == c_data::SCALAR && (from->segment == c_data::seg_temp || !from->is_variable())) {
    put(to, from);
  } else if (from->flags & stands) {
    make_reference(to, from->flags & c_data::PTR ? uint32_t(c_data::ref_heap) : from->kind);
    if (to->kind == c_data::ref_heap) to->heap_id = from->heap_id;
    else to->target = from->target;
    if (!keep_temporary) from->reset_if_tmp();
  } else if (from->is_variable()) {
    make_reference(to, c_data::ref_cell);
    to->target = from;
  } else if (from->segment == c_data::seg_temp && !keep_temporary) {
    to->move(from);
  } else {
    to->clone(from);
  }
}

}  // namespace

void c_machine::s_state::bind(c_data* to, c_data* from, bool keep_temporary) { bind_argument(to, from, keep_temporary); }

// Of the n levels, `n_stopped` belong to routines that have stopped.
[[noreturn]] static void too_many_calls(int n_stopped, int n) {
  const char* const advice = 2 * n_stopped > n ? ", RETALL ends the stopped ones" : "";
  throw c_error(err_operation_failed, std::string("too many nested calls") + advice);
}

__attribute__((always_inline)) inline s_activation* c_machine::s_state::push(c_exec* exec) {
  const size_t n = count();
  if (n >= size_t(max_frames) && exec->cls == c_prog::routine && int(n) >= std::min(start + more_frames, all_frames))
    too_many_calls(start, int(n));
  while (frames.size() < n + 2) frames.emplace_back();
  s_activation* a = &frames[n];
  a[1].exec = nullptr;  // cells that it had may get another use: see begin_again
  a->exec = exec;
  a->pc = exec->run->code.data();
  a->line = a->n_params = 0;
  a->level = 1;
  a->variables = exec->variables.data();
  a->temporaries = exec->temporaries.data();
  a->shift[0] = a->shift[1] = 0;
  a->stack = stack_top;
  a->twin_variables = nullptr;
  a->n_aside = n_aside;
  a->compile_count = exec->compile_count;
  a->error_mode = top ? top->error_mode : 0;
  a->error_frame = top ? top->error_frame : 0;
  a->io_label = -1;
  a->options = 0;
  a->object = 0;
  a->purpose = s_activation::ordinary;
  a->is_command = exec->cls != c_prog::routine;
  a->failed = false;
  return a;
}

void c_machine::s_state::push_command(c_exec* exec) {
  s_activation* a = push(exec);
  a->options = exec->options & c_exec::logical_predicate;
  if (exec->cls == c_prog::command) a->variables = variables_of(exec, count() - 1);
  else a->level = ++exec->level;  // the main program
  set_top(a);
  if (profile) profile_enter();
}

// Fresh cells for an inner activation, its temporaries behind its variables.
__attribute__((always_inline)) inline c_data* c_machine::s_state::take_cells(size_t variables, size_t temporaries) {
  const size_t used = stack_top - stack.data();
  const size_t wanted = used + variables + temporaries;
  if (wanted > max_stack) too_many_calls(start, count());
  while (stack.size() < wanted) stack.emplace_back();
  c_data* first = stack_top;
  stack_top += variables + temporaries;
  c_data* c = first;
  for (; c != first + variables; ++c) new (c) c_data(c_data::seg_var);
  for (; c != stack_top; ++c) new (c) c_data(c_data::seg_temp);
  return first;
}

// The arguments are bound before the activation exists: an error leaves the caller as it was.
void c_machine::s_state::enter(c_module* routine, const s_call& call) {
  c_exec* const exec = routine;
  const bool inner = exec->level > 0;
  const size_t n_variables = exec->variables.size();
  c_data* const before = stack_top;
  const unsigned n_before = n_aside;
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
    drop_aside(count());
    stack_top = before;
    if (top) top[1].exec = nullptr;
    throw;
  }
  a->n_aside = n_before;
  a->n_params = call.n_args - (call.self != 0);
  begin(a, variables, before);
}

// The last step of entering a routine, after which nothing can fail.
inline void c_machine::s_state::begin(s_activation* a, c_data* variables, c_data* stack_before) {
  c_exec* const exec = a->exec;
  a->stack = stack_before;
  a->stack_end = stack_top;
  a->level = ++exec->level;
  if (a->level > 1) {
    a->variables = variables;
    a->temporaries = variables + exec->variables.size();
    a->shift[0] = reinterpret_cast<char*>(a->variables) - reinterpret_cast<char*>(exec->variables.data());
    a->shift[1] = reinterpret_cast<char*>(a->temporaries) - reinterpret_cast<char*>(exec->temporaries.data());
  }
  set_top(a);
  if (profile) profile_enter();
}

// Recursion enters the same routine at the same depth again and again. When nothing else has used the place since, the
// record and the cells are still as they are needed; only the variables must be cleared. Null when they are not.
inline s_activation* c_machine::s_state::begin_again(c_exec* exec, int n_args) {
  s_activation* const a = top + 1;
  if (a->exec != exec || a->stack != stack_top || a->level != exec->level + 1 || a->level == 1 ||
      a->compile_count != exec->compile_count || profile)
    return nullptr;
  for (c_data* c = a->variables + n_args; c != a->temporaries; ++c) c->set_undef();
  ++exec->level;
  stack_top = a->stack_end;
  a->pc = exec->run->code.data();
  a->n_params = n_args;
  a->n_aside = n_aside;
  a->error_mode = top->error_mode;
  a->error_frame = top->error_frame;
  a->io_label = -1;
  a->options = 0;
  a->purpose = s_activation::ordinary;
  a->failed = false;
  return a;
}

const t_rcode* c_machine::s_state::call_simply(const t_rcode* pc) {
  c_module* const routine = static_cast<c_module*>(pc[2].routine);
  const s_call_block b{pc};
  constexpr int max_simple_args = 8;
  const int n = b.n_args();
  if (n > max_simple_args || b.n_keys() || routine->alias || routine->pcode.empty() || n > routine->max_args) return nullptr;
  c_exec* const exec = routine;
  // References, moves and copies of plain scalars cannot fail once there is room; constant arrays and texts are copied.
  c_data* args[max_simple_args];
  for (int i = 0; i < n; ++i) {
    c_data* const c = args[i] = cell(b.arg(i));
    if (c->flags & c_data::SEL || (c->flags & c_data::ALLOC && c->segment == c_data::seg_const)) return nullptr;
  }
  if (s_activation* const a = begin_again(exec, n)) {
    for (int i = 0; i < n; ++i) bind_argument(&a->variables[i], args[i], false);
    set_top(a);
    return a->pc;
  }
  s_activation* const a = push(exec);
  c_data* const before = stack_top;
  c_data* const variables = exec->level > 0 ? take_cells(exec->variables.size(), exec->temporaries.size())
                                            : exec->variables.data();
  for (int i = 0; i < n; ++i) bind_argument(&variables[i], args[i], false);
  a->n_params = n;
  begin(a, variables, before);
  return a->pc;
}

namespace {

// The cells stay for the next activation.
void reset_cells(c_data* first, size_t n) {
  for (c_data* c = first; c != first + n; ++c) c->reset();
}
// Plain scalars may stay where cells are cleared when they are taken again.
inline void drop_cells(c_data* first, const c_data* end) {
  for (c_data* c = first; c != end; ++c)
    if (!is_free(c)) c->reset();
}

}  // namespace

void c_machine::s_state::drop_aside(int frame) {
  while (loops.belongs_to(frame)) end_loop();
  while (left_loops.belongs_to(frame)) left_loops.pop();
  while (catches.belongs_to(frame)) catches.pop();
  while (refs.belongs_to(frame)) refs.pop();
  drop_destroys(frame);
}

inline void c_machine::s_state::end() {
  s_activation& a = *top;
  const int at = index();
  if (profile) profile_leave();
  if (n_aside != a.n_aside) drop_aside(at);
  if (a.exec->cls == c_prog::routine) {
    c_exec* const exec = a.exec;
    --exec->level;
    if (a.level > 1) {
      drop_cells(a.variables, a.stack_end);
      if (a.twin_variables) {
        delete a.twin_variables;
        a.twin_variables = nullptr;
      }
    } else {
      // A main program that is stopped may have been replaced by now, so the record's own pointers may be old.
      reset_cells(exec->variables.data(), exec->variables.size());
      reset_cells(exec->temporaries.data(), exec->temporaries.size());
      // The main program's twin is the main level, whose variables live on.
      if (exec->twin && exec->kind == c_exec::kind_routine) reset_cells(exec->twin->variables.data(), exec->twin->variables.size());
    }
  }
  stack_top = a.stack;
  set_top(at ? top - 1 : nullptr);
}

void c_machine::s_state::leave() { end(); }

const t_rcode* c_machine::s_state::return_simply(const c_data* value) {
  if (value->flags != c_data::SCALAR || top->purpose != s_activation::ordinary || top->is_command || !index() ||
      top[-1].is_command)
    return nullptr;
  const t_rcode* const call = top[-1].pc;  // of a function, since a value is returned
  c_data* const result = cell(top[-1].shift, call[call->length - 1]);
  if (!is_free(result)) return nullptr;
  // The value may lie in a cell that ends with the routine.
  put(result, value);
  end();
  return call + call->length;
}

void c_machine::s_state::unwind(int n) {
  while (count() > n) leave();
}

}  // namespace tq
