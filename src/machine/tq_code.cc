// The table of opcodes, and the objects that hold compiled code with the storage of its operands.
#include "machine/tq_machine.h"
#include "session/tq_session.h"

namespace tq {

using arch::t_pcode;

// Holds the layout of each opcode and the objects that carry compiled code with its variables.
// Names become operand addresses through has_var and add_var, which search the scopes that the
// object's mode allows; a variable's slot and its entry in variable_table must stay in step.
// c_code_dump::walk reads the same layout table to step through an instruction, handing its
// variable part to walk_list. The last field, base_length, counts two header units, the fixed
// parts and one unit for the count: 1 operand, 1 number, a count and a trailing operand give
// 2+1+1+1+1 = 6.
const opcode::s_op opcode::ms_ops[op_count] = {
#define TQ_OP(name, fixed, ints, trailing, count, label1, label2, flags) \
  {fixed, ints, trailing, count, label1, label2, flags, 2 + fixed + ints + (count != 0) + trailing},
#include "machine/tq_opcodes.def"
#undef TQ_OP
};

// The method flag belongs to the name, which stays.
void c_call::reset() {
  // Only the c_call part is replaced, so its kind falls to 0 too; c_module::clear() has to save
  // that itself.
  const int method = is_method;
  *this = c_call();
  is_method = method;
}

// The entry of a module's routine is known once the module has been loaded.
t_builtin c_sys_call::get_func() {
  if (entry) return entry;
  if (module <= 0) throw c_error(err_not_implemented, name);
  g_session->dlm_load(module);
  // Marked as loaded before the entry is tested, so a later call without an entry ends in
  // err_not_implemented instead of loading again.
  module = -1;
  if (!entry) throw c_error(err_internal, name);
  return entry;
}

// ---- code objects ----

c_exec::c_exec() {
  // Numbering starts at kind 4 in the high word, so a name's id already is its operand address.
  variable_table.first_id = variable_table.next_id = address(0, arch::kind_variable);
}

c_exec::~c_exec() {
  // A routine owns its command. The command's twin points back at the routine and is not deleted
  // from there, or each would delete the other.
  if (kind == kind_routine && twin && twin->kind == kind_command) delete twin;
  delete run;
}

// The owner's variables are named by another kind of operand here. Variables of common blocks keep theirs.
static uint64_t seen_as(uint64_t address, unsigned kind) {
  // Slot 3 of a routine, 4:3 in its own code, becomes 5:3 in a command that runs in its scope.
  return address >> 32 == arch::kind_variable ? c_exec::address(unsigned(address), kind) : address;
}

static bool find(const c_exec* owner, const std::string& name, unsigned kind, uint64_t& address) {
  if (!owner || !owner->variable_table.has(name, &address)) return false;
  address = seen_as(address, kind);
  return true;
}

// The cell comes first: a number that has been given out always has one.
static uint64_t find_or_add(c_exec* owner, const std::string& name, unsigned kind) {
  uint64_t address;
  if (find(owner, name, kind, address)) return address;
  owner->variables.emplace_back(c_data::seg_var);
  return seen_as(owner->variable_table.id(name), kind);
}

bool c_exec::has_var(const std::string& name, uint64_t& address) const {
  address = 0;
  switch (mode) {
    // The routine comes first, so its variable hides one of the same name in the command.
    case linked: return find(link1, name, arch::kind_link1, address) || find(link2, name, arch::kind_link2, address);
    case parent_only: return find(twin, name, arch::kind_parent, address);
    case parent_first:
      return find(twin, name, arch::kind_parent, address) || find(this, name, arch::kind_variable, address);
    default: return find(this, name, arch::kind_variable, address);
  }
}

uint64_t c_exec::add_var(const std::string& name) {
  uint64_t address;
  if (has_var(name, address)) return address;
  // A new name goes to the command, never to the routine behind link1. Here link2 must not be
  // null, though has_var puts up with that.
  if (mode == linked) return find_or_add(link2, name, arch::kind_link2);
  if (mode == parent_only) return find_or_add(twin, name, arch::kind_parent);
  // In mode parent_first, too, a new variable belongs to the command itself, and the routine gains
  // none.
  return find_or_add(this, name, arch::kind_variable);
}

// The first command stays; a later one is left unchanged and is not taken over. A routine deletes
// its twin, so the command must come from new.
void c_exec::add_twin(c_exec* command) {
  if (twin) return;
  twin = command;
  command->mode = parent_first;
  command->twin = this;
  command->kind = kind_command;
}

void c_exec::reset_code() {
  pcode.clear();
  statements.clear();
  if (run) run->code.clear();
  name_table.clear();
  constants.clear();
  temporaries.clear();
  level = 0;
}

// Kind, mode, twin and links stay, so an attached command remains attached.
void c_exec::reset() {
  reset_code();
  variables.clear();
  variable_table.clear();
  options = 0;
}

c_command::c_command(c_exec* parent) {
  cls = command;
  kind = kind_command;
  mode = parent_only;
  twin = parent;
}

c_module::c_module(const std::string& routine, int call_kind) {
  c_call::kind = call_kind;
  is_method = routine.find(':') != std::string::npos;
  name = routine;
  cls = c_prog::routine;
  c_exec::kind = kind_routine;
}

void c_module::reset() {
  c_call::reset();
  c_exec::reset();
  alias = nullptr;
  file_name.clear();
  file_path.clear();
}

void c_module::clear() {
  const int call_kind = c_call::kind;
  reset();
  c_call::kind = call_kind;
}

// Copies only what describes the target. Code, keywords and argument limits are not copied, so
// callers must follow alias first, as resolved() does, through several steps if need be.
void c_module::set_alias(c_module* target) {
  alias = target;
  c_call::kind = target->c_call::kind;
  is_method = target->is_method;
  file_name = target->file_name;
  file_path = target->file_path;
  cls = target->cls;
  c_exec::kind = target->c_exec::kind;
  compile_count = target->compile_count;
  first_line = last_line = 0;
}

// ---- walking code ----

// What an instruction has as many of as it needs, such as arguments and subscripts: the units from q up to `end`.
void c_code_dump::walk_list(const t_pcode* code, unsigned op, size_t q, size_t end) {
  switch (op) {
    case op_alu:
      // Five units an operation: two of header, then three operands.
      for (; q < end; q += 5) {
        do_alu_op(q);
        for (int i = 2; i < 5; ++i) do_var(q + i);
      }
      break;
    case op_call_sys_fun: case op_call_sys_pro: case op_call_usr_fun: case op_call_usr_pro:
    case op_call_meth_fun: case op_call_meth_pro: case op_call_fun_name: case op_call_pro_name:
    case op_call_class_fun: case op_call_class_pro: case op_obj_new: case op_obj_destroy: {
      // Two arguments and one keyword take 9 units: the number of arguments, 2 operands, 4 units
      // about the keywords, and a pair of name and value.
      const unsigned n_args = code[q++].word0;
      for (unsigned i = 0; i < n_args; ++i) do_var(q++);
      do_int(q + 2);  // where the extra keywords are
      do_int(q + 3);
      for (q += 4; q < end; q += 2) {
        do_key(q);
        do_var(q + 1);
      }
      break;
    }
    case op_struct_named_tags: case op_struct_anon:
      for (; q < end; q += 3) {
        do_string(q + 1);
        do_var(q + 2);
      }
      break;
    case op_sel_sub: case op_rsub: case op_lsub:  // the kinds of the subscripts, then their operands
      // Just before the list's count, at q - 2, stands the number of subscript kinds. With 2 kinds
      // in a list of 5 units, the other 3 are operands.
      for (unsigned n = code[q - 2].word0; n; --n) do_int(q++);
      for (; q < end; ++q) do_var(q);
      break;
    case op_goto:
      for (; q < end; q += 2) {
        do_var(q);
        do_int(q + 1);
      }
      break;
    default:
      for (; q < end; ++q) do_var(q);
  }
}

// The length is worked out from the layout and the counts, not read from the header, which holds
// it only in finished code.
size_t c_code_dump::walk(const t_pcode* code, size_t at) {
  const unsigned op = code[at].word0;
  const opcode::s_op& layout = opcode::ms_ops[op];
  if (layout.label1) do_label(at + layout.label1, at);
  if (layout.label2) do_label(at + layout.label2, at);
  do_op(at);

  size_t q = at + 2;
  for (int i = 0; i < layout.n_fixed; ++i) do_var(q++);
  switch (op) {
    case op_call_sys_fun: case op_call_sys_pro: case op_call_usr_fun: case op_call_usr_pro:
      do_routine(q, int(op));
      break;
    case op_call_meth_fun: case op_call_meth_pro: case op_struct_named: case op_struct_named_tags: case op_sysvar:
    case op_sel_tag_name: case op_get_tag_name: case op_set_tag_name:
      // Only the name is reported. In method calls the unit behind it is where call_found keeps
      // the method it has found.
      do_string(q);
      break;
    case op_call_fun_name: case op_call_pro_name: case op_call_class_fun: case op_call_class_pro: case op_obj_new:
    case op_obj_destroy: case op_struct_anon:
      break;
    default:
      for (int i = 0; i < layout.n_int; ++i)
        if (int(q + i - at) != layout.label1 && int(q + i - at) != layout.label2) do_int(q + i);
  }
  q += layout.n_int;

  if (layout.count_place) {
    // The count is in units, not in items, so the end is known without understanding the list.
    const size_t end = q + 1 + code[q].word0;
    walk_list(code, op, q + 1, end);
    q = end;
  }
  if (layout.has_trailing) do_var(q++);
  return q - at;
}

}  // namespace tq
