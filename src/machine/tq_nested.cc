// Code that built-in routines run: the strings of EXECUTE, calls of routines out of C++ code, structure values.
#include "compiler/tq_compile.h"
#include "machine/tq_state.h"
#include "session/tq_session.h"

namespace tq {

using arch::t_rcode;

// Compiles the whole text before anything of it runs. Its names mean the variables of the code that runs now.
int c_machine::execute(const std::string& text) {
  m->test_stack();
  c_exec* const scope = m_exec ? m_exec : session->main_exec;
  c_module* routine = nullptr;
  c_exec *command = nullptr, *execute = nullptr;
  if (scope->kind == c_exec::kind_routine && !scope->twin) scope->add_twin(new c_command(scope));
  get_execs(scope, &routine, &command, &execute);

  std::vector<std::unique_ptr<c_command>> units;
  struct s_input {
    c_compiler* compiler;
    ~s_input() { compiler->pop_input(); }
  };
  {
    session->compiler->push_input(text, c_input::string, c_compiler::main_level);
    s_input input{session->compiler};
    for (bool more = true; more;) {
      more = false;
      units.push_back(std::make_unique<c_command>(nullptr));
      c_command* unit = units.back().get();
      unit->kind = c_exec::kind_execute;
      unit->mode = c_exec::linked;
      unit->link1 = routine;
      unit->link2 = command;
      if (session->compiler->compile_into(unit, &more)) return 0;
    }
  }
  for (auto& unit : units)
    if (unit->run && !unit->run->code.empty() && !run(unit.get())) return 0;
  return 1;
}

// Calls a routine and waits for its return. A value that it returns goes to `result` unless that is null.
// 0 when an error has ended it.
int c_machine::s_state::call_routine(c_prog* routine, s_call& call, c_data* result) {
  if (routine->cls == c_prog::builtin) {
    try {
      call_builtin(static_cast<c_sys_call*>(routine), call, result);
    } catch (c_error& error) {
      error.position = 0;  // it would name arguments of the code that runs
      throw;
    }
    return 1;
  }
  test_stack();
  c_module* const callee = resolved(static_cast<c_module*>(routine));
  if (call.n_args > callee->max_args) throw c_error(err_too_many_args, callee->name);
  const int base = count();
  enter(callee, call);
  top->purpose = s_activation::called_from_outside;
  if (!n_runs) {
    start = base;
    top->error_mode = 0;
  }
  returned.reset();
  const bool ok = drive(base) != broken_off;
  if (ok && result) store(&returned, result);
  returned.reset();
  return ok;
}

// A module may need its temporaries again.
int c_machine::call_module(c_module* routine, int n_args, c_data** args, int n_keys, c_data** keys, c_data* result,
                           const std::vector<std::string>& key_names) {
  s_call call;
  call.n_args = n_args;
  call.args = args;
  call.n_keys = n_keys;
  call.keys = keys;
  std::vector<const std::string*> names;
  for (const std::string& name : key_names) names.push_back(&name);
  call.key_names = names.data();
  call.keep_temporaries = true;
  return m->call_routine(routine, call, result);
}

// Runs the instruction that braces compile to.
void c_machine::define_struct(const std::string& name, const std::vector<std::string>& tags,
                              const std::vector<c_data*>& values, c_data* result) {
  const size_t n = tags.size();
  std::vector<t_rcode> code(5 + 3 * n);
  code[0].word0 = name.empty() ? op_struct_anon : op_struct_named_tags;
  code[0].length = int32_t(code.size());
  if (!name.empty()) code[2].name = &name;
  code[3].word0 = uint32_t(3 * n);
  std::vector<c_data*> cells;
  for (size_t i = 0; i < n; ++i) {
    const bool has_value = i < values.size() && values[i];
    code[4 + 3 * i].word0 = has_value ? 1 : 2;
    code[5 + 3 * i].name = &tags[i];
    code[6 + 3 * i].cell = has_value ? values[i] : &m->constants[0];
    cells.push_back(code[6 + 3 * i].cell);
  }
  cells.push_back(result);
  access_op(code.data(), cells.data(), int(cells.size()));
}

}  // namespace tq
