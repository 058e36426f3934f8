// Runs code objects and takes what ends them early: errors with ON_IOERROR, CATCH and ON_ERROR, stops, breakpoints and
// Ctrl-C. A run that a built-in routine starts is closed: it leaves the activations as it found them. What belongs to
// an activation further out travels there as an exception; only the outermost run may stay stopped.
#include <optional>
#include "core/tq_failure.h"
#include "core/tq_signal.h"
#include "io/tq_io.h"
#include "machine/tq_state.h"
#include "session/tq_find_routine.h"
#include "session/tq_session.h"

namespace tq {

using arch::t_rcode;

namespace {

// Where code goes on after a statement that has failed at pc: with the next one, or the next turn of the loop that it
// is the body of. A condition in it counts as not met.
const t_rcode* after_failure(const c_exec* exec, const t_rcode* pc) {
  const auto begins_statement = [&](const t_rcode* at) {
    return std::binary_search(exec->statements.begin(), exec->statements.end(), uint32_t(at - exec->run->code.data()));
  };
  if (pc->word0 == op_for_next || pc->word0 == op_for_next_step) pc += pc->length;
  for (;;) {
    int label = 0;
    switch (pc->word0) {
      case op_line: case op_for_next: case op_for_next_step: case op_ret_fun: case op_ret_pro: case op_end: return pc;
      case op_jump: label = 2; break;
      case op_jump_false: case op_jump_zero: label = 3; break;
      case op_case_test: label = 5; break;
      case op_jump_eq: case op_jump_ne: case op_jump_ge: case op_jump_gt: case op_jump_le: case op_jump_lt:
      case op_for_init: label = 6; break;
      case op_for_init_step: label = 8; break;
    }
    const int distance = label ? int(pc[label].word0) : pc->length;
    pc += distance;
    if (distance < 0) return pc;  // a loop's next turn
    if (begins_statement(pc)) return pc;
  }
}

bool has_value_at_main_level(c_session* session, const std::string& variable) {
  uint64_t address;
  const c_exec* main = session->main_exec;
  return main->has_var(variable, address) && address >> 32 == arch::kind_variable &&
         main->variables[uint32_t(address)].flags != c_data::UNDEF;
}

// What else may be meant by the name of a variable that has no value. A call that was compiled before its function
// could be found reads a variable, and so does that of a procedure.
std::string namesake(c_session* session, const std::string& variable, const c_exec* running) {
  if (running && running->kind == c_exec::kind_command && has_value_at_main_level(session, variable))
    return " in the routine that has stopped. RETALL returns to the main level, which has it";
  if (session->has_pro_code(variable)) return ", though there is a procedure of this name";
  const bool in_routine = running && running->cls == c_prog::routine;
  const std::string compile_again = in_routine ? ". If it is new, compile " + running->name + " again" : "";
  const bool is_called = running && running->unfound.count(variable);
  if (session->has_fun_code(variable))
    return ", though there is a function of this name" + (is_called ? compile_again : ": " + variable + "(x)");
  if (!is_called) return "";
  const std::string file = file_like(lower(variable) + ".pro");
  if (file.empty()) return ", and there is no function of this name";
  if (file.ends_with("/" + lower(variable) + ".pro")) return ", though there is " + file + compile_again;
  return ", and there is no function of this name: " + file + " must be called " + lower(variable) + ".pro";
}

// The keyword or argument that a built-in routine refuses. The name of a variable tells an argument well enough.
// Methods have their object as the first one.
std::string refused(const c_sys_call* routine, const c_error& error, const std::string& name) {
  const bool is_variable = !name.empty() && name[0] != '(';
  const size_t key = size_t(-1 - int64_t(error.position));
  if (error.position < 0 && key < routine->keywords.size() && !(is_variable && error.code == err_undefined))
    return "keyword " + upper(routine->keywords[key]);
  const int n = error.position - (routine->name.find("::") != std::string::npos);
  return n > 0 && !is_variable ? "argument " + std::to_string(n) : "";
}

// Writes a text of whole lines.
void write_lines(c_file_unit* unit, const std::string& text) {
  for (size_t at = 0, end; (end = text.find('\n', at)) != std::string::npos; at = end + 1)
    unit->write_nl(text.substr(at, end - at));
}

}  // namespace

// Nested runs use the C++ stack; an error must come before its end does. The address of a variable wouldn't tell how
// much is used: the sanitizer may keep it elsewhere.
void c_machine::s_state::test_stack() {
  const size_t used = size_t(std::abs(stack_origin - static_cast<const char*>(__builtin_frame_address(0))));
  if (used > stack_limit) throw c_error(err_operation_failed, "too many nested calls");
}

void c_machine::test_stack() const { m->test_stack(); }

// The code object in whose scope lines run that are typed while the activation is stopped.
c_exec* c_machine::s_state::scope_of(const s_activation& a) {
  c_exec* exec = a.exec;
  if (exec->kind == c_exec::kind_main_program) return session->main_exec;
  if (exec->kind != c_exec::kind_routine) return exec;
  if (!exec->twin) exec->add_twin(new c_command(exec));
  return exec->twin;
}

int c_machine::run(c_exec* exec) {
  if (!exec->run || exec->run->code.empty()) throw c_error(err_no_main);
  if (exec->kind == c_exec::kind_routine) throw c_error(err_never_happens);
  m->test_stack();
  const int base = m->count();
  m->push_command(exec);
  if (!m->n_runs) {
    m->start = base;
    m->top->error_mode = 0;
    if (!base) m->plant_breakpoints();
  }
  return m->drive(base) == s_state::undisturbed;
}

// Runs the top activation and what it calls to its end. base: the first activation that belongs to a nested run.
c_machine::s_state::e_end c_machine::s_state::drive(int base) {
  struct s_count {
    int& n;
    explicit s_count(int& n) : n(n) { ++n; }
    ~s_count() { --n; }
  } running(n_runs);
  // The code object of an EXECUTE string does not outlive its run.
  const bool nested = n_runs > 1 || top->exec->kind == c_exec::kind_execute;
  if (!nested) {
    base = 0;
    c_signal::clear_math();
    c_signal::clear_interrupt();
    absent_methods.clear();
    warnings.clear();
  }
  bool ok = true;
  for (;;) {
    std::exception_ptr exception;
    try {
      if (c_signal::sigint) interrupt();  // an error that is caught may come again at once
      while ((top->level > 1 ? loop<false>(nullptr) : loop<true>(nullptr)) == other_loop) {}
      if (!nested) stay_stopped();
      return ok ? undisturbed : repaired;
    } catch (...) {
      exception = std::current_exception();
    }
    switch (recover(exception, base, nested)) {
      case go_on: break;
      case go_on_after_error: ok = false; break;
      case stop_after_error: ok = false; [[fallthrough]];
      case stop:
        if (nested) unwind(base);
        else stay_stopped();
        return ok ? undisturbed : broken_off;
    }
  }
}

// Decides how execution goes on. Throws on what an outer run must decide.
c_machine::s_state::e_outcome c_machine::s_state::recover(std::exception_ptr exception, int base, bool nested) {
  if (c_signal::ending) return arrive({s_travel::retall}, base, nested);
  try {
    std::rethrow_exception(exception);
  } catch (const s_travel& t) {
    return arrive(t, base, nested);
  } catch (const s_stop& s) {
    return handle_stop(s.reason, base, nested);
  } catch (...) {
    try {
      return handle_error(caught_error(), base, nested);
    } catch (const std::bad_alloc&) {
      return handle_error(caught_error(), base, nested);
    }
  }
}

// Sends an outcome on to the run that owns the activation, or lets it take effect here.
c_machine::s_state::e_outcome c_machine::s_state::arrive(const s_travel& t, int base, bool nested) {
  const bool is_mine = t.kind == s_travel::to_catch || t.kind == s_travel::after_error ? t.frame >= base : !nested;
  if (!is_mine) {
    const s_travel on = t;
    unwind(base);
    if (n_runs == 1) return stop;
    throw on;
  }
  switch (t.kind) {
    case s_travel::to_catch: {
      unwind(t.frame + 1);
      const s_catch c = catches.back();
      resume(c.resume);
      if (c.variable.kind == c_data::ref_heap && !machine->heap_valid(c.variable.heap_id, c_data::seg_ptr))
        return go_on_after_error;
      c_data* variable = machine->un_ref(c.variable);
      variable->access = 0;
      variable->set_i4(1);
      return go_on_after_error;
    }
    case s_travel::after_error:
      unwind(t.frame + 1);
      top->failed = true;
      // EXECUTE tells its caller.
      if (frames[base].exec->kind != c_exec::kind_execute) c_session::ms_has_failed = true;
      write_lines(machine->err, traceback("Execution halted at: "));
      return stop_after_error;
    case s_travel::retall:
      unwind(0);
      return stop;
    case s_travel::stop:
      // The call that has been broken off is not made again. An expression that needs its value cannot be finished.
      if (!top || !opcode::is(top->pc->word0, opcode::call)) break;
      top->failed = opcode::ms_ops[top->pc->word0].has_trailing && top->pc[top->pc->length - 1].word1 == arch::kind_temporary;
      top->pc += top->pc->length;
      break;
  }
  return stop;
}

// The activation with the newest CATCH that is still there. It stays in its stack, whose sizes the activations know.
// Code typed at the prompt is no business of the routine that is stopped there.
int c_machine::s_state::catching_frame() {
  for (size_t i = catches.size(); i-- > 0 && catches[i].frame >= start;)
    if (!frames[catches[i].frame].has_lost_its_code()) return catches[i].frame;
  return -1;
}

c_machine::s_state::e_outcome c_machine::s_state::handle_error(c_error error, int base, bool nested) {
  // Exhausted memory is reported with what is set aside. To take that again takes as long as all the rest.
  std::optional<c_spare_memory> spare;
  if (error.code == err_operation_failed) spare.emplace();
  std::string report = "% Error: ";
  const c_sys_call* const routine = std::exchange(failed, nullptr);
  if (routine) report += routine->name + ": ";
  std::string name;
  if (error.data) name = machine->get_data_name(error.data);
  else if (error.position) name = machine->get_arg_name(error.position);
  if (name == "<expr>") name = "(expr)";
  if (error.code == err_undefined && error.text.empty()) error.text = namesake(session, name, top ? top->exec : nullptr);
  std::string message = error.format(name);
  if (const std::string what = routine ? refused(routine, error, name) : ""; !what.empty()) {
    while (message.ends_with(' ')) message.pop_back();
    message += (message.ends_with(':') ? " " : message.find(": ") == std::string::npos ? ": " : ", ") + what;
  }
  session->keep_error(error.code, report, message);
  report += message + "\n";

  // Code that is replaced while it runs takes all activations with it.
  if (!top) {
    c_session::ms_has_failed = true;
    write_lines(machine->err, report);
    return stop_after_error;
  }
  const bool in_routine = top->exec->cls == c_prog::routine;
  if (error.code <= err_write_error && in_routine && top->io_label >= 0) {
    c_error::ms_last = report;
    resume(top->exec->run->code.data() + top->io_label);
    return go_on_after_error;
  }
  const int catching = catching_frame();
  if (catching >= 0 || top->error_mode > 0) report += traceback("Error occured at: ");
  c_error::ms_last = report;
  // Ctrl-C also ends a program that catches errors, or that goes on when EXECUTE has met one.
  if (error.code == err_control_c && (catching >= 0 || nested)) c_signal::sigint = 1;
  if (catching >= 0) return arrive({s_travel::to_catch, catching}, base, nested);

  write_lines(machine->err, report);
  int frame = index();
  switch (top->error_mode) {
    case 1: frame = 0; break;
    case 2: frame = std::max(top->error_frame - 1, 0); break;
    case 3: frame = top->error_frame; break;
  }
  return arrive({s_travel::after_error, frame}, base, nested);
}

c_machine::s_state::e_outcome c_machine::s_state::handle_stop(s_stop::e_reason reason, int base, bool nested) {
  failed = nullptr;
  switch (reason) {
    case s_stop::all_returned: return arrive({s_travel::retall}, base, nested);
    case s_stop::returned: return return_typed();
    case s_stop::stopped: write_lines(machine->err, traceback("STOP in ")); break;
    case s_stop::at_breakpoint: write_lines(machine->err, traceback("BREAKPOINT in ")); break;
    case s_stop::interrupted: write_lines(machine->err, traceback("User interrupt in ")); break;
    case s_stop::silently: break;
  }
  if (reason != s_stop::interrupted) top->pc += top->pc->length;
  if (!nested) return stop;
  return arrive({s_travel::stop}, base, nested);
}

// RETURN typed at the prompt ends the routine that is stopped there, and its caller goes on.
c_machine::s_state::e_outcome c_machine::s_state::return_typed() {
  machine->err->write_nl("RETURN");
  if (index() == 0) {
    machine->err->write_nl("% Error: " + c_error(err_illegal_return).print());
    return stop_after_error;
  }
  leave();
  if (top->exec->kind == c_exec::kind_main_program) return stop;
  left_purpose = top->purpose;
  left_object = top->object;
  leave();
  if (!top) return stop;
  if (top->has_lost_its_code()) return stop;
  start = 0;  // the routines that go on catch errors again
  try {
    top->pc = after_return(top->pc);
  } catch (...) {
    return recover(std::current_exception(), 0, false);
  }
  return top->exec->kind == c_exec::kind_main_program ? stop : go_on;
}

// Continues the top activation somewhere else: what the broken statement has left behind is dropped.
void c_machine::s_state::resume(const t_rcode* pc) {
  leave_loops(pc);
  drop_destroys(index());
  c_data* const cells = top->temporaries;
  for (size_t i = 0; i < top->exec->temporaries.size(); ++i)
    if (cells[i].is_meta()) cells[i].reset();
  top->pc = pc;
}

// After the end of the outermost run only a routine or the main program can be stopped, and the prompt is theirs.
void c_machine::s_state::stay_stopped() {
  while (top && top->is_command) leave();
  session->command = top ? scope_of(*top) : session->main_exec;
}

// ---- the stopped state ----

int c_machine::cont() {
  if (!m->top || m->top->is_command) throw c_error(err_illegal_continue);
  if (std::exchange(m->top->failed, false)) m->resume(after_failure(m->top->exec, m->top->pc));
  m->start = 0;
  return m->drive(0) == s_state::undisturbed;
}

// Moves on over n line markers, but never past the end of the routine.
void c_machine::skip(int n) {
  if (n <= 0) throw c_error(err_range);
  if (!m->top || m->top->is_command) throw c_error(err_nothing_to_skip);
  const t_rcode* pc = m->top->pc;
  for (; n && pc->word0 != op_ret_fun && pc->word0 != op_ret_pro && pc->word0 != op_end; pc += pc->length) {
    if (pc->word0 != op_line) continue;
    m->top->line = int(pc[2].word0);
    --n;
  }
  m->resume(pc);
  m->top->failed = false;
}

void c_machine::retall() {
  m->unwind(0);
  session->command = session->main_exec;
}

// ---- tracebacks ----

// The routines that run, innermost first, and the main level. Of very many only the ends are shown. Reports name the
// place in a batch file too; a line that has just been typed has none.
std::string c_machine::s_state::traceback(const std::string& prefix, bool is_report) {
  constexpr int inner = 10, outer = 5;
  size_t width = 6;
  const int n = count();
  for (int i = 0; i < n; ++i)
    if (frames[i].exec->cls == c_prog::routine) width = std::max(width, frames[i].exec->name.size());
  std::string text, start = "% " + prefix;
  for (int i = n; i-- > 0;) {
    if (i == n - inner && i > 2 * outer) {
      text += start + "... (" + std::to_string(i + 1 - outer) + " more)\n";
      i = outer - 1;
    }
    const c_exec* exec = frames[i].exec;
    const bool is_main_level = i == 0 && exec->kind == c_exec::kind_main_level;
    if (exec->cls != c_prog::routine && !is_main_level) continue;
    const std::string name = is_main_level ? "$MAIN$" : exec->name;
    text += start + name;
    if (!is_main_level || (is_report && !exec->file_name.empty())) {
      const std::string line = std::to_string(frames[i].line);
      text += std::string(width + 3 - name.size(), ' ') + std::string(line.size() < 8 ? 8 - line.size() : 0, ' ');
      text += line + "  " + exec->file_name;
    }
    text += "\n";
    start = "% " + std::string(prefix.size(), ' ');
  }
  return text;
}

void c_machine::print_traceback(c_file_unit* unit, const std::string& prefix) {
  write_lines(unit, m->traceback(prefix, false));
}

}  // namespace tq
