// The machine object: its cells, what operands stand for, messages, the mathematical errors and the view of the
// frames that built-in routines have.
#include "machine/tq_machine.h"
#include <sched.h>
#include <sys/resource.h>
#include <cfenv>
#include "alu/tq_blas.h"
#include "core/tq_osdep.h"
#include "core/tq_random.h"
#include "core/tq_signal.h"
#include "io/tq_io.h"
#include "machine/tq_state.h"
#include "session/tq_session.h"

namespace tq {

c_machine::c_machine(c_session* session)
    : session(session), out(session->get_file_unit(-1)), err(session->get_file_unit(-2)),
      random(new c_random), m(new s_state(this)) {
  alu_vector(1);
}

c_machine::~c_machine() {
  delete m;
  delete random;
}

c_machine::s_state::s_state(c_machine* machine)
    : machine(machine), session(machine->session), except(session->get_sysvar("EXCEPT")) {
  for (c_data& c : constants) c.segment = c_data::seg_const;
  for (c_data& c : temporaries) c.segment = c_data::seg_temp_block;
  for (c_data& c : registers) c.segment = c_data::seg_register;
  constants[1].set_i4(0);
  const int32_t one = 1;
  for (int t = c_data::BYTE; t <= c_data::DCOMPLEX; ++t) {
    constants[2 + t].create_scalar(c_data::e_type(t));
    c_data::cvt(c_data::LONG, 0, &one, c_data::e_type(t), 0, &constants[2 + t].value);
  }
  stack.emplace_back();  // maps the storage
  stack_top = stack.data();
  levels.resize(8);
  stack_origin = static_cast<const char*>(__builtin_frame_address(0));
  rlimit limit{};
  getrlimit(RLIMIT_STACK, &limit);
  constexpr size_t usual = 8 << 20, spare = 2 << 20;
  const size_t size = limit.rlim_cur == RLIM_INFINITY ? usual : limit.rlim_cur;
  stack_limit = size - std::min(spare, size / 2);
  loop<false>(handlers[0]);
  loop<true>(handlers[1]);
}

c_machine::s_state::~s_state() {
  if (top) unwind(0);
}

// ---- what operands stand for ----

c_data* c_machine::operand(const arch::t_rcode& unit) const { return m->cell(unit); }

void c_machine::refuse_part() {
  throw c_error(err_named_variable, "an element or a field can't take the result, a variable of its own can");
}

void c_machine::check_output(const c_data* output) {
  s_state* const m = g_session->machine->m;
  const arch::t_rcode* const block = m->depth ? m->levels[m->depth - 1].block : nullptr;
  if (!block || output->segment != c_data::seg_temp) return;
  const s_call_block b{block};
  for (int i = 0; i < b.n_args(); ++i)
    if (b.is_part(i) && m->cell(b.arg(i)) == output) refuse_part();
  for (int i = 0; i < b.n_keys(); ++i)
    if (b.is_part_key(i) && m->cell(b.key_value(i)) == output) refuse_part();
}

c_data* c_machine::un_ref(const s_data_ref& r) {
  if (r.kind == c_data::ref_cell) return r.cell;
  if (r.kind == c_data::ref_heap) return ptr_addr(r.heap_id, 0);
  throw c_error(err_never_happens);
}

c_data* c_machine::un_ref(c_data* v) {
  if (!(v->flags & c_data::REF)) throw c_error(err_never_happens);
  c_data* stands_for = v->kind == c_data::ref_heap ? ptr_addr(v->heap_id, 0) : v->target;
  v->reset_if_tmp();
  return stands_for;
}

c_data* c_machine::un_ptr(c_data* v, int position) {
  c_data* heap_variable = ptr_addr(v->heap_id, position);
  v->reset_if_tmp();
  return heap_variable;
}

c_data* c_machine::un_ref_ptr(c_data* v, int position) {
  if (v->flags & c_data::REF) v = un_ref(v);
  if (v->flags & c_data::PTR) v = un_ptr(v, position);
  return v;
}

c_data* c_machine::un_ref_ptr_sel(c_data* v, int position) {
  v = un_ref_ptr(v, position);
  if (v->flags & c_data::SEL) rhs_sel(v);
  return v;
}

c_data* c_machine::un_meta(c_data* v, int position) {
  v = un_ref_ptr_sel(v, position);
  if (v->flags & c_data::ASSOC) throw c_error(err_assoc_not_allowed, position);
  return v;
}

void c_machine::make_ref(s_data_ref& r, c_data* v) {
  if (v->flags & (c_data::REF | c_data::PTR)) {
    r.kind = v->flags & c_data::PTR ? uint32_t(c_data::ref_heap) : v->kind;
    if (r.kind == c_data::ref_heap) r.heap_id = v->heap_id;
    else r.cell = v->target;
    v->reset_if_tmp();
  } else {
    r.kind = c_data::ref_cell;
    r.cell = v;
  }
}

void c_machine::make_ref(c_data* dst, c_data* v) {
  s_data_ref r;
  make_ref(r, v);
  dst->free();
  dst->set_undef();
  dst->flags |= c_data::REF;
  dst->kind = r.kind;
  if (r.kind == c_data::ref_heap) dst->heap_id = r.heap_id;
  else dst->target = r.cell;
}

// ---- messages ----

void c_machine::print(const std::string& s) { out->write(s, 1); }
void c_machine::print_nl(const std::string& s) { out->write_nl(s); }

void c_machine::warning(const std::string& message) {
  if (m->top && !m->warnings.emplace(m->top->pc, message).second) return;  // a loop has one report
  std::string text = "% Warning: ";
  if (m->depth) text += m->levels[m->depth - 1].routine->name + ": ";
  err->write_nl(text + message);
}

int c_machine::check_math(const std::string& text, int mask, int clear, int print) {
  static const struct { int bit; const char* name; } conditions[] = {
      {1, "integer division by zero"}, {16, "floating point division by zero"}, {64, "floating point overflow"},
      {128, "floating point invalid operation"}};
  int status = c_signal::intdiv ? 1 : 0;
  if (fetestexcept(FE_DIVBYZERO)) status |= 16;
  if (fetestexcept(FE_OVERFLOW)) status |= 64;
  if (fetestexcept(FE_INVALID)) status |= 128;
  status &= mask;
  if (!status) return 0;
  if (clear) c_signal::clear_math();
  if (print)
    for (auto& c : conditions)
      if (status & c.bit) err->write_nl(std::string("% Warning: ") + c.name + text);
  return status;
}

// Those that the session may use, which may be less than the machine has.
static int usable_processors() {
  cpu_set_t usable;
  const bool is_known = sched_getaffinity(0, sizeof usable, &usable) == 0;
  return c_osdep::granted_processors(is_known ? CPU_COUNT(&usable) : c_session::ms_host_info.ncpu);
}

// Applies !CPU to the worker threads and the SIMD kernels. Programs may have stored anything there.
void c_machine::thread_pool_reconfig() {
  const auto field = [&](const char* name) { return *static_cast<int32_t*>(session->get_sysvar_field("CPU", name)); };
  const auto limited = [](int threads) { return std::clamp(threads, 1, 64); };
  int threads = limited(field("TPOOL_NTHREADS"));
  const bool is_default = threads == limited(c_session::ms_host_info.ncpu);
  if (is_default) threads = std::min(threads, usable_processors());  // more would take them from each other
  pool_reconfig(threads, std::clamp(field("CACHE_SIZE"), 8, 4096), std::max(field("TPOOL_MIN_ELTS"), 0),
                std::max(field("TPOOL_MAX_ELTS"), 0));
  // Slaves, each of which does a part of the work, take one thread for BLAS unless the program has said how many.
  set_blas_threads(c_session::ms_slave && is_default ? 1 : threads);
  if (field("HW_VECTOR")) alu_vector(field("VECTOR_ENABLE"));
}

// ---- frames ----

int c_machine::n_frames() const { return m->count(); }
const c_machine::s_frame& c_machine::frame(int i) const { return m->frames[i]; }

int c_machine::module_level(int* main_at_bottom) {
  const int n = m->count();
  *main_at_bottom = n > 0 && m->frames[0].exec->kind == c_exec::kind_main_level;
  int levels = 0;
  for (int i = 0; i < n; ++i) levels += m->frames[i].exec->cls == c_prog::routine;
  return levels;
}

// Level 0 is the running code. From 1 on they count from the bottom: the main level when it is there, then the
// routines.
c_exec* c_machine::get_scope(int level, int* frame_index) {
  const int n = m->count();
  int at = -1;
  if (level == 0) at = n - 1;
  else if (level > 0) {
    int found = 0;
    for (int i = 0; i < n && at < 0; ++i) {
      const c_exec* exec = m->frames[i].exec;
      const bool counts = exec->cls == c_prog::routine || (i == 0 && exec->kind == c_exec::kind_main_level);
      if (counts && ++found == level) at = i;
    }
  }
  if (at < 0) throw c_error(err_range);
  if (frame_index) *frame_index = at;
  return m->frames[at].exec;
}

void c_machine::get_execs(c_exec* exec, c_module** routine, c_exec** command, c_exec** execute) {
  const auto as_module = [](c_exec* e) { return e && e->cls == c_prog::routine ? static_cast<c_module*>(e) : nullptr; };
  switch (exec->kind) {
    case c_exec::kind_command:
    case c_exec::kind_main_level:
      *routine = as_module(exec->twin);
      *command = exec;
      break;
    case c_exec::kind_routine:
    case c_exec::kind_main_program:
      *routine = as_module(exec);
      *command = exec->twin;
      break;
    case c_exec::kind_execute:
      *routine = as_module(exec->link1);
      *command = exec->link2;
      *execute = exec;
      break;
  }
}

void c_machine::set_on_error(int mode) {
  if (unsigned(mode) > 3) throw c_error(err_range, "the modes are 0 to 3");
  m->top->error_mode = mode;
  m->top->error_frame = m->index();
}

// Called by CATCH: errors lead to the instruction after this call and set its variable.
void c_machine::set_catch() {
  s_data_ref variable;
  variable.kind = c_data::ref_cell;
  variable.cell = m->levels[m->depth - 1].cells[0];
  if (const uint32_t id = m->heap_id(variable.cell)) {  // which may be gone by then
    variable.kind = c_data::ref_heap;
    variable.heap_id = id;
  }
  // Where a loop comes here again it is the same handler, and those that were set after it are to be set anew.
  const arch::t_rcode* const resume = m->top->pc + m->top->pc->length;
  for (size_t i = m->catches.size(); i-- > 0 && m->catches[i].frame == m->index();)
    if (m->catches[i].resume == resume)
      while (m->catches.size() > i) m->catches.pop();
  m->catches.push() = {m->index(), resume, variable};
}

void c_machine::cancel_catch() {
  if (m->catches.empty()) return;
  // It may be a caller's. What was called since then knows how many entries there were before.
  for (int i = m->catches.back().frame + 1; i < m->count(); ++i) --m->frames[i].n_aside;
  m->catches.pop();
}

}  // namespace tq
