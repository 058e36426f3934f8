// The machine's own state and the functions that its files share: activations, argument areas of built-in calls,
// loops, CATCH points. Included by the files of this folder only.
#pragma once
#include <algorithm>
#include <deque>
#include <functional>
#include <memory>
#include <set>
#include "core/tq_storage.h"
#include "machine/tq_builtin.h"

namespace tq {

// The layout of calls. The block is an ordinary call instruction; the forms that find their routine at run time
// put an instruction of their own before it.
struct s_call_block {
  const arch::t_rcode* u;
  int n_args() const { return u[4].word0; }
  const arch::t_rcode& arg(int i) const { return u[5 + i]; }
  int n_keys() const { return u[5 + n_args()].word0; }
  // Whether argument or keyword i was written as an element or a field. Those from number 31 on are marked together.
  bool is_part(int i) const { return u[4].word1 >> std::min(i, 31) & 1; }
  bool is_part_key(int i) const { return u[5 + n_args()].word1 >> std::min(i, 31) & 1; }
  arch::t_rcode& cache() const { return const_cast<arch::t_rcode&>(u[6 + n_args()]); }
  int extra() const { return int(u[7 + n_args()].word0); }         // place among the keywords, -1: none
  int strict_extra() const { return int(u[8 + n_args()].word0); }
  // Name of keyword i. Its spare word holds the slot that the name was matched with.
  arch::t_rcode& key(int i) const { return const_cast<arch::t_rcode&>(u[9 + n_args() + 2 * i]); }
  const arch::t_rcode& key_value(int i) const { return u[10 + n_args() + 2 * i]; }
};

// An array for the time of a call, on the stack unless it is long.
template <class T, size_t N = 16>
class c_few {
public:
  explicit c_few(size_t n) : m_data(m_few) {
    if (n <= N) return;
    m_many.resize(n);
    m_data = m_many.data();
  }
  c_few(const c_few&) = delete;
  T& operator[](size_t i) { return m_data[i]; }
  T* data() { return m_data; }

private:
  T m_few[N];
  std::vector<T> m_many;
  T* m_data;
};

// Arguments on their way to a routine, from an instruction or from C++ code.
struct s_call {
  int n_args = 0;
  c_data** args = nullptr;
  int n_keys = 0;
  c_data** keys = nullptr;
  const std::string* const* key_names = nullptr;
  const arch::t_rcode* block = nullptr;  // null when C++ code calls
  int extra = -1, strict_extra = -1;
  uint32_t self = 0;        // object of a method
  bool keep_temporaries = false;  // they are passed again: copy them
};

// How keywords are to be bound: a slot, or one of these.
enum e_slot : int { slot_unknown = -1, slot_extra_source = -2 };

// What activations keep beside their variables, each stack with the innermost last. The stacks share a count, by which
// a return sees at once whether it has anything to drop.
template <class T>
class c_aside {
public:
  explicit c_aside(unsigned& total) : m_total(total) {}
  bool empty() const { return m_entries.empty(); }
  size_t size() const { return m_entries.size(); }
  T& operator[](size_t i) { return m_entries[i]; }
  T& back() { return m_entries.back(); }
  bool belongs_to(int frame) const { return !m_entries.empty() && m_entries.back().frame == frame; }
  T& push() {
    T& entry = m_entries.emplace_back();
    ++m_total;
    return entry;
  }
  void pop() {
    m_entries.pop_back();
    --m_total;
  }

private:
  std::deque<T> m_entries;  // which stay where they are
  unsigned& m_total;
};

// A keyword that a routine with _REF_EXTRA hands on: the caller's variable, or a value of its own.
struct s_ref_extra {
  int frame = 0;
  std::string name;
  s_data_ref ref;
  c_data own{c_data::seg_local};  // no temporary: it is handed out more than once
  bool has_own_value() const { return ref.kind == c_data::ref_cell && ref.cell == &own; }
};

// A running routine, command or string.
struct alignas(32) s_activation : c_machine::s_frame {
  enum e_purpose : uint8_t { ordinary, create_object, destroy_object, called_from_outside };

  c_data* temporaries;
  int64_t shift[2];  // bytes from the cells that the run code names to those of this activation: variables, temporaries
  c_data *stack, *stack_end;  // top of the value stack before this activation took its cells, and after
  c_fixed_vector<c_data>* twin_variables;  // made by EXECUTE and the prompt in an inner activation
  unsigned n_aside;  // entries of outer activations in the stacks below
  int compile_count;
  int error_mode, error_frame;  // ON_ERROR and the activation that asked for it
  int io_label;      // where file errors lead, -1: nowhere
  int options;       // c_exec::logical_predicate
  uint32_t object;   // being created or destroyed
  e_purpose purpose;
  bool is_command;
  bool failed;       // stopped by an error: .CONTINUE goes on with the next line

  // Lines that were typed while a routine was stopped may have taken the place of the command that had called it.
  bool has_lost_its_code() const { return is_command && exec->compile_count != compile_count; }
};

// Argument area of one level of built-in calls.
struct s_level {
  std::vector<c_data*> cells;        // arguments, then keywords
  int n_cells = 0;                   // in use
  std::vector<c_data> extra;         // values from an _EXTRA structure, by keyword
  std::vector<std::string> names;    // keywords given to a routine that takes any
  c_data result{c_data::seg_temp};
  c_sys_call* routine = nullptr;
  const arch::t_rcode* block = nullptr;

  c_data** room(size_t n) {
    if (cells.size() < n) cells.resize(2 * n);
    return cells.data();
  }
};

// Leaves a nested run for the run that owns an outer activation. The error or stop has been reported.
struct s_travel {
  enum e_kind { to_catch, after_error, stop, retall } kind;
  int frame = 0;  // where an error leads
};

// Hidden from other libraries, so that its members call each other directly.
struct __attribute__((visibility("hidden"))) c_machine::s_state {
  struct s_loop { int frame; c_data* variable; const arch::t_rcode* init; uint8_t access; };  // access: before the loop
  struct s_catch { int frame; const arch::t_rcode* resume; s_data_ref variable; };
  struct s_destroy { int frame; std::vector<uint32_t> ids; size_t next; uint32_t current; };  // current: 0 when none
  struct s_times { uint64_t start = 0, callees = 0, line_start = 0, line_callees = 0; int line = 0; };

  // A line that is typed when the first number is reached may call routines all the same, up to the last one.
  static constexpr int max_frames = 100000, more_frames = 1000, all_frames = 120000;
  static constexpr size_t max_stack = size_t(1) << 25;

  explicit s_state(c_machine* machine);
  ~s_state();

  c_machine* machine;
  c_session* session;
  c_data constants[arch::n_const_block];   // operand kind 1
  c_data temporaries[arch::n_temp_block];  // operand kind 2
  c_data registers[arch::n_registers];     // operand kind 3
  const c_data* except;    // !EXCEPT

  c_fixed_vector<s_activation> frames{all_frames + 1000};
  s_activation* top = nullptr;  // null when nothing runs
  c_fixed_vector<c_data> stack{max_stack};  // cells of inner activations
  c_data* stack_top;
  unsigned n_aside = 0;
  c_aside<s_loop> loops{n_aside};        // running FOR loops
  c_aside<s_loop> left_loops{n_aside};   // those that were left before their end, to which a jump may lead back
  c_aside<s_catch> catches{n_aside};     // CATCH points
  c_aside<s_ref_extra> refs{n_aside};    // keywords to hand on
  c_aside<s_destroy> destroys{n_aside};  // objects that OBJ_DESTROY has still to destroy
  c_fixed_vector<s_level> levels;
  int depth = 0;             // levels in use
  c_sys_call* failed = nullptr;  // the built-in routine that the error comes from
  int n_runs = 0;            // runs on the C++ stack
  int start = 0;             // first activation of the run that the prompt started
  const char* stack_origin;  // of the C++ stack
  size_t stack_limit;
  int64_t shift[2] = {};     // of the top activation
  c_data returned{c_data::seg_temp};  // value of the routine that has just returned, and why it had been called
  s_activation::e_purpose left_purpose = s_activation::ordinary;
  uint32_t left_object = 0;
  std::vector<int> key_slots;  // of the call being made
  std::set<std::pair<const void*, std::string>> warnings;  // that this run has given, by the places in its code
  std::set<std::pair<int, std::string>> absent_methods;  // by kind and full name: no file has them in this run

  int profile = 0;  // bits of these kinds
  enum { profile_system = 1, profile_modules = 2, profile_lines = 4 };
  std::vector<s_times> times;  // by activation

  const void* handlers[2][op_count] = {};  // of the loop with computed and with fixed addresses

  // ---- loops (tq_loop.cc) ----
  enum e_loop { ended, other_loop };
  template <bool fixed> e_loop loop(const void** handlers_out);

  // ---- operands ----
  // The cell of an operand in an activation.
  static c_data* cell(const int64_t* shift, const arch::t_rcode& u) {
    if (u.word1 == arch::kind_variable) return shifted(u.cell, shift[0]);
    if (u.word1 == arch::kind_temporary) return shifted(u.cell, shift[1]);
    return u.cell;
  }
  c_data* cell(const arch::t_rcode& u) const { return cell(shift, u); }
  static c_data* shifted(c_data* c, int64_t bytes) {
    return reinterpret_cast<c_data*>(reinterpret_cast<char*>(c) + bytes);
  }
  c_data* read(c_data* c, int position) { return c->is_meta() ? machine->un_meta(c, position) : c; }
  c_data* target(c_data* c, int position) {
    return c->flags & (c_data::REF | c_data::PTR) ? machine->un_ref_ptr(c, position) : c;
  }

  // The cell behind *pointer and behind an object, from which fields and elements are taken. What is gone, and what
  // belongs to a temporary, is left to those who tell errors and release it.
  c_data* holder(c_data* base) const {
    const bool is_object = base->type == c_data::OBJREF && base->flags == c_data::SCALAR &&
                           base->segment != c_data::seg_temp;
    if (!is_object && !(base->flags & c_data::PTR)) return base;
    c_data* const v = heap_variable(is_object ? base->value.ob.id : base->heap_id);
    return v ? v : base;
  }

  // ---- slow parts of instructions (tq_ops.cc) ----
  void assign(c_data* from, c_data* to);
  void assign_read(c_data* from, c_data* to);
  void deref(c_data* pointer, c_data* result);
  void move(c_data* from, c_data* to);
  void copy(c_data* from, c_data* to);
  void copy_selection(c_data* from, c_data* to);
  void name_variable(c_data* name, c_data* result);
  void number_variable(c_data* number, c_data* result);
  void name_common(const arch::t_rcode* pc);
  void name_sysvar(const std::string& name, c_data* result);
  void step(c_data* variable, c_data* result, int opcode);
  void fused(const arch::t_rcode* pc, int first);  // the operations of a block from number `first` on
  bool condition(c_data* c, int opcode);
  bool compared(int opcode, c_data* left, c_data* right);
  bool case_differs(c_data* selector, c_data* value);
  void assign_if(c_data* from, c_data* to);
  void access(const arch::t_rcode* pc);
  bool construct_again(const arch::t_rcode* pc);
  void report_math();
  void at_line(arch::t_rcode* pc);
  [[noreturn]] void interrupt();

  // ---- FOR loops ----
  bool for_init(const arch::t_rcode* pc);  // whether the body runs
  bool for_next(const arch::t_rcode* pc);
  void leave_loops(const arch::t_rcode* target);  // those of the top activation that do not surround the target
  void leave_loop();
  void end_loop();

  // ---- activations (tq_frames.cc) ----
  s_activation* push(c_exec* exec);  // registers a new one; its cells are the caller's business
  void push_command(c_exec* exec);
  void enter(c_module* routine, const s_call& call);
  // Calls without keywords, and returns of scalars, on the shortest way. Null: the general way has to be taken.
  const arch::t_rcode* call_simply(const arch::t_rcode* pc);
  const arch::t_rcode* return_simply(const c_data* value);
  void begin(s_activation* a, c_data* variables, c_data* stack_before);
  s_activation* begin_again(c_exec* exec, int n_args);
  void end();
  void drop_aside(int frame);
  void leave();        // ends the top activation
  void unwind(int n);  // until n are left
  void set_top(s_activation* a);
  c_data* take_cells(size_t variables, size_t temporaries);
  int index() const { return int(top - frames.data()); }
  int count() const { return top ? index() + 1 : 0; }

  // ---- calls of compiled routines (tq_call.cc) ----
  // These return the instruction with which execution goes on; null when the run is over.
  const arch::t_rcode* call_user(const arch::t_rcode* pc, const arch::t_rcode* block, c_module* routine, uint32_t self,
                                 bool keep_temporaries = false);
  const arch::t_rcode* call_found(const arch::t_rcode* pc);  // methods, and routines by name
  const arch::t_rcode* call_any(const arch::t_rcode* pc, const arch::t_rcode* block, c_prog* routine, uint32_t self);
  const arch::t_rcode* leave_routine(const arch::t_rcode* pc, c_data* value);
  const arch::t_rcode* after_return(const arch::t_rcode* call);
  void take_value(c_data* v);
  void store(c_data* value, c_data* result);  // a temporary into the result operand of a call
  c_module* resolved(c_module* routine);
  c_prog* current(c_module* routine);
  c_prog* named_routine(const std::string& name, int kind);

  // ---- arguments (tq_args.cc) ----
  void bind(c_data* to, c_data* from, bool keep_temporary);
  class c_extras;
  void bind_keywords(c_module* routine, const s_call& call, c_data* variables);
  void fill_keywords(c_sys_call* routine, const s_call& call, s_level& level, c_data** slots);
  void fill_from_extra(c_sys_call* routine, c_data* source, bool strict, s_level& level, c_data** slots);
  c_data* extra_source(const s_call& call, bool* strict, e_errno missing);
  void match_keywords(const s_call& call, const std::vector<std::string>& keywords, bool takes_more, const void* id,
                      int stamp);
  const s_ref_extra& forwarded(const c_data* names, int i, e_errno missing);

  // ---- calls of built-in routines (tq_builtin.cc) ----
  void call_builtin(const arch::t_rcode* pc, const arch::t_rcode* block, c_sys_call* routine, uint32_t self);
  void call_builtin(c_sys_call* routine, s_call& call, c_data* result);
  template <class F>
  void run_builtin(c_sys_call* routine, const arch::t_rcode* block, c_data* result, F&& take_arguments);
  c_data* argument(c_sys_call* routine, c_data* from, int i);  // what the routine gets as argument i

  // ---- calls from C++ code (tq_nested.cc) ----
  int call_routine(c_prog* routine, s_call& call, c_data* result);

  // ---- runs and errors (tq_run.cc) ----
  enum e_outcome { go_on, go_on_after_error, stop, stop_after_error };
  enum e_end { broken_off, undisturbed, repaired };  // repaired: the code has caught an error and gone on
  e_end drive(int base);
  int catching_frame();  // -1: nobody catches
  e_outcome recover(std::exception_ptr exception, int base, bool nested);
  e_outcome arrive(const s_travel& t, int base, bool nested);
  e_outcome handle_error(c_error error, int base, bool nested);
  e_outcome handle_stop(s_stop::e_reason reason, int base, bool nested);
  e_outcome return_typed();
  void resume(const arch::t_rcode* pc);
  void test_stack();
  c_exec* scope_of(const s_activation& a);  // where lines typed in a stopped activation run
  void stay_stopped();
  std::string traceback(const std::string& prefix, bool is_report = true);

  // ---- storage of code, breakpoints (tq_recode.cc) ----
  void plant_breakpoints();
  c_data* variables_of(c_exec* exec, int from);
  c_data* twin_variables(s_activation& a);
  c_data* storage(const s_activation& a, unsigned kind);

  // ---- objects and heap (tq_object.cc, tq_heap.cc) ----
  void visit_roots(const std::function<void(const c_data&)>& visit);
  const arch::t_rcode* create_object(const arch::t_rcode* pc);
  const arch::t_rcode* destroy_objects(const arch::t_rcode* pc);
  const arch::t_rcode* destroy_next(const arch::t_rcode* pc);
  uint32_t new_object(c_data* class_name);
  void release_arguments(const arch::t_rcode* block);
  bool destroy(uint32_t id, s_call& call);  // at once, with CLEANUP
  uint32_t heap_id(const c_data* cell) const;  // 0: no heap variable
  c_data* heap_variable(uint32_t id) const;    // null: there is none
  bool is_argument(const c_data* cell) const;
  bool begin_destruction(uint32_t id);
  void break_off_destruction(uint32_t id);
  void drop_destroys(int frame);
  unsigned class_of(uint32_t id, int position);
  c_prog* method(unsigned class_id, const std::string& name, int kind, bool must);

  // ---- profiler (tq_profile.cc) ----
  static uint64_t now();
  void profile_enter();
  void profile_leave();
  void profile_line(int line);
};

}  // namespace tq
