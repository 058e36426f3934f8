// The code generator: writes the pcode of one unit, instruction by instruction, as the parser recognises things.
// Nothing is kept but the code itself. What an expression has left behind is described by an s_operand, so that the
// place where it is used can still decide how its last instruction ends.
#pragma once
#include <deque>
#include <initializer_list>
#include <string>
#include <vector>
#include "compiler/tq_scanner.h"
#include "machine/tq_code.h"

namespace tq {

class c_session;

struct s_operand {
  enum e_form {
    value,      // a variable, a constant, or a temporary that holds a value
    reference,  // a temporary that may stand for another cell
    access,     // a pending selection; its instruction (at `at`) may still become a read or a store
    selection,  // a pending selection that other instructions know of
    condition   // && or ||: the last operand, still to be tested, and where the others have jumped to
  };
  arch::t_pcode cell;
  e_form form = value;
  size_t at = 0;  // brackets: their instruction too
  bool is_target = false;  // written as a variable or a part of one, not as an expression
  bool in_parens = false;
  bool is_and = false;
  unsigned label = 0;
};

struct s_subscript {
  int kind;  // 0: *, 1: index, 2: lo:*, 3: lo:hi, 4: lo:*:step, 5: lo:hi:step
  int n;
  arch::t_pcode operands[3];
};

struct s_argument {
  std::string key;  // empty for positional ones
  arch::t_pcode cell;
  bool is_part = false;  // written as an element or a field
};

struct s_field {
  enum e_kind : uint32_t { by_place, named, inherited } kind;
  std::string name;
  arch::t_pcode cell;
};

class c_generator {
public:
  c_generator(c_session* session, c_exec* exec, int options) : options(options), m_session(session), m_exec(exec) {}

  c_exec* exec() const { return m_exec; }
  int options;  // c_exec::e_option

  // ---- operands ----
  s_operand constant(const s_token& literal);
  s_operand variable(const std::string& name);
  s_operand sysvar(const std::string& name);
  s_operand named(s_operand& name, int opcode);  // a variable by its name or number
  arch::t_pcode value(s_operand& o);             // makes it readable by any instruction
  void settle(s_operand& o);                     // before other code follows

  static arch::t_pcode truth() { return long_1; }

  // ---- expressions (operands are used up) ----
  s_operand unary(int opcode, s_operand& x);
  s_operand binary(int opcode, s_operand& l, s_operand& r);
  s_operand concat(const std::vector<s_operand>& elements);
  s_operand deref(s_operand& pointer);
  unsigned begin_logical(s_operand& left, bool is_and);
  s_operand end_logical(s_operand& right, bool is_and, unsigned label);
  s_operand begin_choice(s_operand& first, unsigned otherwise, unsigned* end);
  void end_choice(s_operand& second, const s_operand& result, unsigned end);

  // ---- parts of values (tq_gen_access.cc) ----
  size_t last_index(arch::t_pcode base, int dimension, s_operand& result);  // returns the place of the dimension
  void set_unit(size_t at, uint32_t number) { m_code[at].word0 = number; }
  s_operand subscript(s_operand& base, const std::vector<s_subscript>& subscripts);
  s_operand tag(s_operand& base, const std::string& name);
  s_operand tag(s_operand& base, s_operand& number);
  s_operand structure(const std::string& name, const std::vector<s_field>& fields);

  // ---- assignment; opcode -1 stands for "=" ----
  void begin_target() { m_holding = true; }  // temporaries are kept until the value has been stored
  void end_target() { m_holding = false; }
  void assign(s_operand& target, int opcode, s_operand& value);
  s_operand assigned(s_operand& target, int opcode, s_operand& value);  // as an expression
  void step(s_operand& target, int opcode);
  s_operand stepped(s_operand& target, int opcode);

  // ---- calls (tq_gen_call.cc) ----
  s_operand call_function(const std::string& name, std::vector<s_argument>& arguments);
  void call_procedure(const std::string& name, std::vector<s_argument>& arguments);
  // The object is the first argument.
  s_operand call_method(int opcode, const std::string& name, std::vector<s_argument>& arguments);

  // ---- control (tq_gen_control.cc) ----
  static constexpr unsigned no_label = unsigned(-1);  // in a comparison that jumps: the next instruction
  unsigned new_label() {
    m_labels.push_back({});
    return unsigned(m_labels.size() - 1);
  }
  unsigned named_label(const std::string& name);
  void place(unsigned label);
  void jump(unsigned label);
  void jump_if_false(s_operand& condition, unsigned label) { jump_on(op_jump_false, condition, label); }
  size_t last() const { return m_last; }
  void join_if(size_t jump);  // the comparison before an IF with one plain assignment makes it by itself
  void begin_statement();
  void end_statement();  // temporaries of the statement are free again

  struct s_loop {
    arch::t_pcode variable, limit, step;
    unsigned top, next, end;
    bool has_step;
  };
  s_loop begin_for(const std::string& name, s_operand& start, s_operand& limit, s_operand* step);
  void end_for(const s_loop& loop);
  arch::t_pcode begin_case(s_operand& selector);
  void case_test(arch::t_pcode selector, s_operand& value, unsigned next);
  void end_case(arch::t_pcode selector);
  void no_match();
  // Where BREAK and CONTINUE lead; no_label: CONTINUE is not allowed.
  void begin_block(unsigned end, unsigned next) { m_blocks.push_back({end, next, false, {}}); }
  void end_block() { m_blocks.pop_back(); }
  void leave_block();
  void next_turn();
  void go_to(const std::string& label);
  void on_ioerror(const std::string& label);

  // ---- declarations and the end of the unit (tq_gen_unit.cc) ----
  void add_parameter(const std::string& variable, const std::string& keyword);  // keyword: empty for positional ones
  void end_header();
  void common(const std::vector<std::string>& names);
  void compile_options(const std::vector<std::string>& words);
  void mark_line(int line) { m_line = m_current_line = line; }
  int line() const { return m_current_line; }
  void finish(const c_input* input);  // hands the code over to its object, ready to run

private:
  // Cells that the machine always has.
  static constexpr arch::t_pcode undefined{0, arch::kind_const_block}, long_0{1, arch::kind_const_block},
      byte_1{2 + c_data::BYTE, arch::kind_const_block}, long_1{2 + c_data::LONG, arch::kind_const_block},
      relation{0, arch::kind_temp_block};
  static constexpr size_t none = size_t(-1);

  struct s_label {
    unsigned same_as = no_label;
    bool placed = false;
    uint32_t position = 0;
    std::string name;
  };
  struct s_block {
    unsigned end, next;
    bool is_for;
    arch::t_pcode variable;
  };

  static arch::t_pcode number(size_t n) { return {uint32_t(n), 0}; }
  static arch::t_pcode operand(uint64_t address) { return {uint32_t(address), uint32_t(address >> 32)}; }
  static bool is_temp(arch::t_pcode c) { return c.word1 == arch::kind_temporary; }
  static s_operand result(arch::t_pcode cell, s_operand::e_form form = s_operand::value) {
    s_operand o;
    o.cell = cell;
    o.form = form;
    return o;
  }

  void begin_instruction(int opcode);
  void put(arch::t_pcode unit) { m_code.push_back(unit); }
  void emit(int opcode, std::initializer_list<arch::t_pcode> units);
  size_t length(size_t at) const;
  bool may_change_variables(size_t at) const;
  unsigned name_id(const std::string& name) { return m_names.id(name); }

  arch::t_pcode new_temp();
  void release(arch::t_pcode cell);
  void hold(arch::t_pcode cell);
  arch::t_pcode add_constant(c_data& value);
  const c_data* constant_at(arch::t_pcode cell) const;
  void share_enclosed(const std::vector<s_operand>& elements);
  bool fold(int opcode, arch::t_pcode left, arch::t_pcode right, arch::t_pcode* cell);

  void jump_on(int opcode, s_operand& condition, unsigned label);
  bool join_comparison(arch::t_pcode result, int opcode, unsigned label);
  bool write_to(arch::t_pcode result, arch::t_pcode target);
  arch::t_pcode selection_cell(const s_operand& base);
  s_operand accessed(const s_operand& base);
  bool detach(const s_operand& target, std::vector<arch::t_pcode>* access);
  void attach(const std::vector<arch::t_pcode>& access, int form, arch::t_pcode value);
  void update(const std::vector<arch::t_pcode>& access, int opcode, arch::t_pcode by);
  arch::t_pcode copy_of(const s_operand& target);
  void check_target(const s_operand& target);

  void put_call(unsigned routine, const std::vector<s_argument>& arguments);
  void put_found_call(int opcode, const std::vector<s_argument>& arguments);
  void call_named(int opcode, std::vector<s_argument>& arguments);
  arch::t_pcode replace_object(std::vector<s_argument>& arguments);
  void call_named_method(int opcode, std::vector<s_argument>& arguments);
  void call_object(int opcode, std::vector<s_argument>& arguments);
  void call_return(std::vector<s_argument>& arguments);
  s_operand call_result();

  void register_source(const c_input* input);
  void delay_sums();
  size_t delay_sums(size_t first, size_t before);
  void join_operations();
  size_t place_labels();
  void resolve_labels();
  void shorten_jumps();
  uint32_t position(unsigned label, size_t next) const;

  c_session* m_session;
  c_exec* m_exec;
  std::vector<arch::t_pcode> m_code;
  std::vector<uint32_t> m_statements;
  size_t m_last = none;  // the last instruction, unless code may arrive behind it from elsewhere
  int m_line = 0;        // whose marker is due
  int m_current_line = 0;
  std::vector<std::string> m_parameters;  // variables of the header
  std::deque<c_data> m_constants;
  c_symbol_table<unsigned> m_names;
  unsigned m_temps = 0;
  std::vector<unsigned> m_free;  // temporaries; the last one is taken first
  std::vector<unsigned> m_held;  // in use until the end of the statement
  bool m_holding = false;
  std::deque<s_label> m_labels;
  c_symbol_table<unsigned> m_label_names;
  std::vector<s_block> m_blocks;
};

}  // namespace tq
