// Compiled code: its units, the table of opcodes, and the objects that hold code with the storage of its operands.
// Written by the compiler, run by the machine, listed by HELP and its kin.
#pragma once
#include <cstdint>
#include <set>
#include <string>
#include <vector>
#include "core/tq_data.h"
#include "core/tq_storage.h"

namespace tq {

enum e_opcode : int {
#define TQ_OP(name, ...) name,
#include "machine/tq_opcodes.def"
#undef TQ_OP
  op_count
};
static_assert(op_count == 142);

// Opcodes of one family stand in the same order, so that one leads to the other: comparisons with their jumps, and the
// forms of subscripts that select, read and store.
#define X(name)                                           \
  static_assert(op_jump_##name - op_jump_eq == op_##name - op_eq && \
                op_set_##name - op_set_eq == op_##name - op_eq);
X(ne) X(ge) X(gt) X(le) X(lt)
#undef X
#define X(select, read, store) \
  static_assert(op_##read - op_rsub == op_##select - op_sel_sub && op_##store - op_lsub == op_##select - op_sel_sub);
X(sel_level, rsub_all, lsub_all) X(sel_1, rsub_1, lsub_1) X(sel_lo, rsub_lo, lsub_lo) X(sel_lohi, rsub_lohi, lsub_lohi)
X(sel_lostep, rsub_lostep, lsub_lostep) X(sel_lohistep, rsub_lohistep, lsub_lohistep) X(sel_star_i, rsub_2as, lsub_2as)
X(sel_i_star, rsub_2sa, lsub_2sa) X(sel_2, rsub_2, lsub_2) X(sel_vals, rsub_vals, lsub_vals)
X(sel_tag_name, get_tag_name, set_tag_name) X(sel_tag_index, get_tag_index, set_tag_index)
#undef X

class opcode {
public:
  enum e_flag {
    result = 1,  // the trailing operand may be replaced by the target of an assignment
    fused = 2,   // may join a block of op_alu
    pure = 4,    // neither changes variables, unless its result is one, nor runs code that does
    call = 8     // calls a routine
  };
  struct s_op {
    int n_fixed, n_int, has_trailing;
    int count_place;
    int label1, label2;
    int flags;
    int base_length;  // without the variable part
  };
  static bool is(unsigned op, e_flag flag) { return ms_ops[op].flags & flag; }
  static const s_op ms_ops[op_count];
};

namespace arch {

enum e_call { call_none, call_pro = 1, call_fun = 2 };

// Kinds of operands, the second word of an operand unit. COMMON variables have the block's id, from 15 on.
enum e_kind : uint32_t {
  kind_const_block = 1,  // the machine's fixed constants: 1 is LONG 0, 2 + type is the value one of that type
  kind_temp_block = 2,   // the machine's temporaries: 0 takes the result of every fused comparison
  kind_register = 3,     // registers of fused blocks
  kind_variable = 4,
  kind_parent = 5,       // variables of the scope that a command runs in
  kind_constant = 6,
  kind_temporary = 7,
  kind_sysvar = 11,
  kind_link1 = 12,       // an EXECUTE string: the routine and its command
  kind_link2 = 13,
  kind_common = 15
};

// How many cells the machine has of the first three kinds. No fused block has more operations than there are registers.
constexpr size_t n_const_block = 16, n_temp_block = 39, n_registers = 32;

// Unit of code as the compiler writes it. Instruction header: opcode, then (finished code) length in units.
// Operand: slot, kind. Anything else: a number in word0.
struct t_pcode {
  uint32_t word0 = 0;
  uint32_t word1 = 0;
  bool operator==(const t_pcode&) const = default;
};

}  // namespace arch

class c_exec;
class c_module;

// Profile counters of a source line; times in nanoseconds, `self` without what the line has called.
struct c_prof_data {
  uint64_t count = 0;
  uint64_t time = 0;
  uint64_t self = 0;
};

// Head of everything that can be called or run.
class c_prog {
public:
  enum e_class { none, builtin = 1, routine = 2, command = 3 };
  uint64_t prof_calls = 0, prof_total = 0, prof_self = 0;
  std::string name;
  int cls = none;
  virtual ~c_prog() = default;
};

// What a call must know of a routine.
class c_call {
public:
  int kind = 0;      // arch::e_call
  int max_args = 0;  // positional; -1: no limit
  int min_args = 0;
  int extra_kind = 0;   // how further keywords are taken: 0 not, 1 _EXTRA, 2 _REF_EXTRA
  int extra_var = -1;   // the variable that takes them
  int is_method = 0;    // the name holds "::"; variable 0 is SELF
  int module = 0;       // 0: part of the system, above: module to load first, -1: loaded
  std::vector<std::string> keywords;  // upper case, in the order of the keyword slots
  void reset();
};

// Code with its variables, constants and temporaries.
class c_exec : public c_prog {
public:
  enum e_kind { kind_command = 1, kind_routine = 2, kind_main_level = 5, kind_main_program = 6, kind_execute = 8 };
  // Which object owns the variables that are named in this one.
  enum e_mode { own = 0, parent_only = 1, parent_first = 2, linked = 3 };
  // COMPILE_OPT. LOGICAL_PREDICATE also reaches the machine (op_opt).
  enum e_option { defint32 = 1, hidden = 2, logical_predicate = 4, strictarr = 16, strictarrsubs = 32, alu = 64 };

  int kind = 0;
  int mode = own;
  int compile_count = 0;
  int level = 0;               // activations running
  c_exec* twin = nullptr;      // a command: the scope it runs in; a routine: the command that runs in its scope
  c_exec* link1 = nullptr;     // EXECUTE: the routine
  c_exec* link2 = nullptr;     // EXECUTE: the command
  std::string file_name;       // as given
  std::string file_path;       // absolute
  unsigned source = 0;         // number in the session's table of source files
  unsigned first_line = 0, last_line = 0;
  int options = 0;             // e_option: those in force

  std::vector<arch::t_pcode> pcode;
  std::vector<uint32_t> statements;  // where statements begin that are not the first of their line
  c_fixed_vector<c_data> variables;
  std::vector<c_data> constants;     // complete before the code runs, as are the temporaries
  std::vector<c_data> temporaries;
  c_symbol_table<uint64_t> variable_table;  // name to operand address: slot in the low word, kind in the high one
  std::set<std::string> unfound;            // variables that may be meant as functions, which nobody has defined: x(1)
  c_symbol_table<unsigned> name_table;      // keywords, tags, structures, methods, system variables by number

  struct s_run;            // the machine's form of the code
  s_run* run = nullptr;

  c_exec();
  ~c_exec() override;
  c_exec(const c_exec&) = delete;
  c_exec& operator=(const c_exec&) = delete;

  bool has_var(const std::string& name, uint64_t& address) const;
  uint64_t add_var(const std::string& name);  // creates the variable when the name is new
  void add_twin(c_exec* command);  // the command becomes this routine's twin, unless there is one
  void reset_code();  // forgets the code and keeps the variables
  void reset();       // forgets everything but the compile count

  static uint64_t address(unsigned slot, unsigned kind) { return uint64_t(kind) << 32 | slot; }
};

// Code that is no routine: the main level, typed lines, EXECUTE strings, code made by the machine.
class c_command : public c_exec {
public:
  explicit c_command(c_exec* parent);
};

// A compiled user routine.
class c_module : public c_call, public c_exec {
public:
  c_module* alias = nullptr;  // the routine that serves this name too
  unsigned alias_age = 0;     // how many methods had been compiled when the alias was made
  c_module(const std::string& name, int kind);
  void reset();
  void clear();  // as reset, keeping name and kind
  void set_alias(c_module* target);
};

struct s_arg;
using t_builtin = void (*)(const s_arg&);

// A built-in routine, or one of a loadable module.
class c_sys_call : public c_call, public c_prog {
public:
  t_builtin entry = nullptr;
  int inline_op = op_none;
  int any_keyword = 0;
  int file_views = 0;
  int is_pure = 0;
  int form_only = 0;
  int n_names = 0;
  int value_last = 0;
  std::string aliased;  // the name of the routine that an alias was made from

  t_builtin get_func();  // loads the module when needed
};

// A common block. Its id is also the kind of its variables in operands.
class c_common {
public:
  unsigned id;
  std::string name;
  bool named = false;
  c_fixed_vector<c_data> values;
  std::vector<std::string> names;
  c_common(unsigned id, const std::string& name) : id(id), name(name) {}
};

// Walks finished or unfinished code and calls the visitor for each part of each instruction.
class c_code_dump {
public:
  virtual ~c_code_dump() = default;
  virtual void do_op(size_t at) {}            // header unit of an instruction
  virtual void do_alu_op(size_t at) {}        // header unit of an operation inside a fused block
  virtual void do_int(size_t at) {}
  virtual void do_string(size_t at) {}        // name id
  virtual void do_key(size_t at) {}           // name id of a keyword
  virtual void do_label(size_t at, size_t op) {}
  virtual void do_var(size_t at) {}           // operand unit
  virtual void do_routine(size_t at, int opcode) {}  // routine id of op_call_sys_fun and the three behind it
  // Walks one instruction and returns its length.
  size_t walk(const arch::t_pcode* code, size_t at);

private:
  void walk_list(const arch::t_pcode* code, unsigned op, size_t q, size_t end);
};

}  // namespace tq
