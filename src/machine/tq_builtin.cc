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

void c_machine::s_state::call_builtin(const t_rcode* pc, const t_rcode* block, c_sys_call* routine, uint32_t self) {
  const s_call_block b{block};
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
  call_builtin(routine, call, opcode::ms_ops[pc->word0].has_trailing ? cell(pc[pc->length - 1]) : nullptr);
}

// result: null for procedures.
void c_machine::s_state::call_builtin(c_sys_call* routine, s_call& call, c_data* result) {
  if (levels.size() == size_t(depth)) levels.emplace_back();
  s_level& level = levels[depth];
  c_level_use use(depth, level);
  level.routine = routine;
  level.block = call.block;
  try {
    int n = call.n_args;
    if (routine->max_args >= 0 && n > routine->max_args) {
      n = routine->max_args;
      machine->err->write_nl("% Warning: " + routine->name + ": extra arguments ignored");
      for (int i = n; i < call.n_args; ++i) call.args[i]->reset_if_tmp();
    }
    if (n < routine->min_args) throw c_error(err_too_few_args);
    const size_t n_slots = std::max(routine->keywords.size(), size_t(call.n_keys));
    if (level.cells.size() < n + n_slots) level.cells.resize(2 * (n + n_slots));
    c_data** const cells = level.cells.data();

    level.n_args = 0;
    int i = 0;
    if (call.self && n) {
      call.args[0]->reset();
      call.args[0]->set_ob(call.self);
      cells[i++] = call.args[0];
    }
    for (; i < n; ++i) {
      if (routine->form_only && call.args[i]->flags & c_data::SEL) machine->sel_form(call.args[i]);
      cells[i] = routine->file_views ? machine->un_ref_ptr_sel(call.args[i], i + 1) : read(call.args[i], i + 1);
    }
    level.n_args = n;

    s_arg arg;
    arg.count = n;
    arg.args = cells;
    arg.result = &level.result;
    arg.session = session;
    arg.machine = machine;
    arg.key_names = &routine->keywords;
    arg.call = call.block;
    arg.n_keys = int(routine->keywords.size());
    if (call.n_keys) {
      arg.keys = cells + n;
      fill_keywords(routine, call, level, arg.keys);
      if (routine->any_keyword) {
        arg.key_names = &level.names;
        arg.n_keys = call.n_keys;
      }
    } else if (routine->any_keyword) {
      level.names.clear();
      arg.key_names = &level.names;
      arg.n_keys = 0;
    }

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
    for (i = 0; i < n; ++i) cells[i]->reset_if_tmp();
    if (arg.keys)
      for (i = 0; i < arg.n_keys; ++i)
        if (arg.keys[i]) arg.keys[i]->reset_if_tmp();
  } catch (const s_travel& t) {
    if (t.kind == s_travel::stop && result && level.result.is_defined()) store(&level.result, result);
    throw;
  } catch (...) {
    failed = routine;
    throw;
  }
  if (result) store(&level.result, result);
}

}  // namespace tq
