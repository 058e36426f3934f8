// Calls of built-in routines. They may run code that calls others: each level of nesting has its own argument area
// and its own temporary for the result, which is stored when the routine has succeeded.
#include "core/tq_clock.h"
#include "io/tq_io.h"
#include "machine/tq_fast.h"
#include "machine/tq_state.h"

namespace tq {

using arch::t_rcode;

namespace {

// Holds a level for the time of a call.
class c_level_use {
public:
  c_level_use(int& depth, s_level& level) : m_depth(depth), m_level(level) { ++m_depth; }
  ~c_level_use() {
    --m_depth;
    if (m_level.result.flags != c_data::UNDEF) m_level.result.reset();
  }

private:
  int& m_depth;
  s_level& m_level;
};

}  // namespace

// Whether a call gives no keywords and as many arguments as the routine wants.
static bool is_simple(const s_call_block& b, const c_sys_call* routine) {
  const int n = b.n_args();
  return !b.n_keys() && n >= routine->min_args && (n <= routine->max_args || routine->max_args < 0);
}

void c_machine::s_state::call_builtin(const t_rcode* pc, const t_rcode* block, c_sys_call* routine, uint32_t self) {
  const s_call_block b{block};
  c_data* const result = opcode::ms_ops[pc->word0].has_trailing ? cell(pc[pc->length - 1]) : nullptr;
  if (!self && is_simple(b, routine)) {
    const int n = b.n_args();
    return run_builtin(routine, block, result, [&](s_level& level, s_arg& arg) {
      arg.args = level.room(n);
      for (int i = 0; i < n; ++i) arg.args[i] = argument(routine, cell(b.arg(i)), i);
      arg.count = n;
    });
  }
  s_call call;
  call.block = block;
  call.self = self;
  call.n_args = b.n_args();
  call.n_keys = b.n_keys();
  c_few<c_data*> args(call.n_args);
  c_few<c_data*> keys(call.n_keys);
  c_few<const std::string*> names(call.n_keys);
  for (int i = 0; i < call.n_args; ++i) args[i] = cell(b.arg(i));
  for (int i = 0; i < call.n_keys; ++i) {
    keys[i] = cell(b.key_value(i));
    names[i] = b.key(i).name;
  }
  call.args = args.data();
  if (call.n_keys) {
    call.keys = keys.data();
    call.key_names = names.data();
    call.extra = b.extra();
    call.strict_extra = b.strict_extra();
  }
  call_builtin(routine, call, result);
}

void c_machine::s_state::call_builtin(c_sys_call* routine, s_call& call, c_data* result) {
  run_builtin(routine, call.block, result, [&](s_level& level, s_arg& arg) {
    int n = call.n_args;
    if (routine->max_args >= 0 && n > routine->max_args) {
      n = routine->max_args;
      machine->err->write_nl("% Warning: " + routine->name + ": extra arguments ignored");
      for (int i = n; i < call.n_args; ++i) call.args[i]->reset_if_tmp();
    }
    if (n < routine->min_args) throw c_error(err_too_few_args);
    arg.args = level.room(n + std::max(routine->keywords.size(), size_t(call.n_keys)));
    int i = 0;
    if (call.self && n) {
      call.args[0]->reset();
      call.args[0]->set_ob(call.self);
      arg.args[i++] = call.args[0];
    }
    for (; i < n; ++i) arg.args[i] = argument(routine, call.args[i], i);
    arg.count = level.n_cells = n;
    if (!call.n_keys) return;
    arg.keys = arg.args + n;
    fill_keywords(routine, call, level, arg.keys);
  });
}

c_data* c_machine::s_state::argument(c_sys_call* routine, c_data* from, int i) {
  if (!from->is_meta()) return from;
  if (routine->form_only && from->flags & c_data::SEL) machine->sel_form(from);
  return routine->file_views ? machine->un_ref_ptr_sel(from, i + 1) : read(from, i + 1);
}

// Those who read data and image files tell what went wrong, but not with which file, variable or attribute.
static void add_names(c_error& error, const c_sys_call* routine, const s_arg& arg) {
  if (error.text.ends_with(" id")) return;  // the file itself is refused
  const int n = std::min(routine->value_last ? arg.count - 1 : arg.count, routine->n_names);
  for (int i = 0; i < n; ++i) {
    const c_data* const v = arg.args[i];
    if (v->type != c_data::STRING || !v->is_scalar() || v->value.sg->empty()) continue;
    error.names += (error.names.empty() ? ": " : ", ") + *v->value.sg;
    if (!i) return;  // behind a file's name come data
  }
}

// How many arguments would do: what the routine says, else one more or less than it has got. An object is none.
static void add_count(c_error& error, const c_sys_call* routine, int count) {
  if (!error.text.empty()) return;
  const int self = routine->is_method;
  if (error.code == err_too_few_args)
    error.text = "at least " + std::to_string(std::max({count + 1, routine->min_args, error.number}) - self);
  if (error.code == err_too_many_args)
    error.text = "at most " + std::to_string((error.number ? error.number : count - 1) - self);
}

// Calls the routine with what `take_arguments` puts into the level's cells. result: null for procedures.
template <class F>
void c_machine::s_state::run_builtin(c_sys_call* routine, const t_rcode* block, c_data* result, F&& take_arguments) {
  if (levels.size() == size_t(depth)) levels.emplace_back();
  s_level& level = levels[depth];
  c_level_use use(depth, level);
  level.routine = routine;
  level.block = block;
  level.n_cells = 0;
  s_arg arg;
  const auto fail = [&] {
    failed = routine;
    if (routine->form_only)  // values without elements are for nobody else
      for (int i = 0; i < level.n_cells; ++i)
        if (level.cells[i]) level.cells[i]->reset_if_tmp();
  };
  try {
    arg.result = &level.result;
    arg.session = session;
    arg.machine = machine;
    arg.call = block;
    arg.key_names = &routine->keywords;
    arg.n_keys = int(routine->keywords.size());
    if (routine->any_keyword) {
      level.names.clear();
      arg.key_names = &level.names;
    }
    take_arguments(level, arg);
    if (routine->any_keyword) arg.n_keys = int(level.names.size());
    level.n_cells = arg.count + (arg.keys ? arg.n_keys : 0);

    const t_builtin entry = routine->entry ? routine->entry : routine->get_func();
    if (profile & profile_system) {
      const int64_t start = c_clock::ticks();
      entry(arg);
      const uint64_t time = c_clock::ticks() - start;
      ++routine->prof_calls;
      routine->prof_total += time;
      routine->prof_self += time;
    } else {
      entry(arg);
    }

    // The result may be the cell of an argument: release these first.
    for (int i = 0; i < arg.count; ++i) arg.args[i]->reset_if_tmp();
    if (arg.keys)
      for (int i = 0; i < arg.n_keys; ++i)
        if (arg.keys[i]) arg.keys[i]->reset_if_tmp();
  } catch (const s_travel& t) {
    if (t.kind == s_travel::stop && result && level.result.is_defined()) store(&level.result, result);
    throw;
  } catch (c_error& error) {
    add_names(error, routine, arg);
    add_count(error, routine, arg.count);
    fail();
    throw;
  } catch (...) {
    fail();
    throw;
  }
  if (result) store(&level.result, result);
}

}  // namespace tq
