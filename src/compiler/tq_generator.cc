// Instructions, operands and temporaries; operators, conditions and brackets.
#include "compiler/tq_generator.h"
#include <algorithm>
#include <cfenv>
#include "core/tq_signal.h"
#include "session/tq_session.h"

namespace tq {

using arch::t_pcode;

// ---- instructions ----

void c_generator::begin_instruction(int opcode) {
  // The exchange clears m_line before emit comes back here for the marker; otherwise the call
  // would never end. m_last is set afterwards, so it names the instruction itself and not its
  // marker.
  if (const int line = std::exchange(m_line, 0)) emit(op_line, {number(line), number(none)});
  m_last = m_code.size();
  put(number(opcode));
  // Operands start at unit 2. The first unit gets the length in word1 later, from resolve_labels.
  put({});
}

void c_generator::emit(int opcode, std::initializer_list<t_pcode> units) {
  begin_instruction(opcode);
  m_code.insert(m_code.end(), units);
}

// `at` must be the start of an instruction whose count is already written. A concat of three
// elements has two header units, the count, the elements and the result: 4 + 3 = 7.
size_t c_generator::length(size_t at) const {
  const opcode::s_op& op = opcode::ms_ops[m_code[at].word0];
  return op.base_length + (op.count_place ? m_code[at + op.count_place].word0 : 0);
}

// Errs towards true: what is not marked pure counts as a change, and so does a pure instruction
// whose last unit, the result, is no temporary. For system functions the mark belongs to the
// function, whose number is in unit 2.
bool c_generator::may_change_variables(size_t at) const {
  const unsigned op = m_code[at].word0;
  const bool is_pure =
      op == op_call_sys_fun ? m_session->get_sys_fun(m_code[at + 2].word0)->is_pure : opcode::is(op, opcode::pure);
  return !is_pure || (opcode::is(op, opcode::result) && !is_temp(m_code[at + length(at) - 1]));
}

// ---- temporaries ----

t_pcode c_generator::new_temp() {
  // m_temps only grows when no slot is free; finish() creates that many cells.
  if (m_free.empty()) return {m_temps++, arch::kind_temporary};
  const unsigned slot = m_free.back();
  m_free.pop_back();
  return {slot, arch::kind_temporary};
}

// Between begin_target and end_target the slot is parked until end_statement, so the code for the
// value can't overwrite what the target still needs.
void c_generator::release(t_pcode cell) {
  if (is_temp(cell)) (m_holding ? m_held : m_free).push_back(cell.word0);
}

void c_generator::hold(t_pcode cell) {
  if (is_temp(cell)) m_held.push_back(cell.word0);
}

// Finished code has no instruction there, but knows the place. Those that begin a line have its marker.
void c_generator::begin_statement() {
  // resolve_labels turns each op_none into an entry of m_statements and drops it. One is enough
  // where two statements would begin at the same place.
  if (!m_line && (m_last == none || m_code[m_last].word0 != op_none)) emit(op_none, {});
}

void c_generator::end_statement() {
  m_free.insert(m_free.end(), m_held.begin(), m_held.end());
  m_held.clear();
}

// ---- operands ----

t_pcode c_generator::add_constant(c_data& value) {
  // Takes the contents of `value`. The deque keeps pointers from constant_at valid while more
  // constants are added.
  c_data& cell = m_constants.emplace_back();
  cell.move(&value);
  cell.segment = c_data::seg_const;
  cell.access = 0;
  return {uint32_t(m_constants.size() - 1), arch::kind_constant};
}

// Null also for the machine's own cells such as long_1, so these are neither folded nor tested at
// compile time.
const c_data* c_generator::constant_at(t_pcode cell) const {
  return cell.word1 == arch::kind_constant ? &m_constants[cell.word0] : nullptr;
}

s_operand c_generator::constant(const s_token& literal) {
  c_data value;
  if (literal.code == tok_string) {
    value.set_sg(literal.text);
    return result(add_constant(value));
  }
  std::string digits = literal.text;
  c_data::e_type type = literal.type;
  if (type != c_data::FLOAT && type != c_data::DOUBLE) {
    // Leading zeros must not count towards the size of the type, but one digit has to stay: "007"
    // becomes "7", "000" becomes "0".
    digits = lower(digits.substr(std::min(digits.find_first_not_of('0'), digits.size() - 1)));
    if (type == c_data::UNDEFINED)
      type = c_data::int_type(digits.c_str(), int(digits.size()), literal.base, !literal.is_unsigned,
                              options & c_exec::defint32 ? 1 : 0);
  }
  value.add_const(type, digits.c_str(), int(digits.size()), literal.base);
  return result(add_constant(value));
}

s_operand c_generator::variable(const std::string& name) {
  s_operand o = result(operand(m_exec->add_var(name)));
  o.is_target = true;
  return o;
}

s_operand c_generator::sysvar(const std::string& name) {
  s_operand o = result(new_temp(), s_operand::reference);
  emit(op_sysvar, {number(name_id(name)), o.cell});
  o.is_target = true;
  return o;
}

s_operand c_generator::named(s_operand& name, int opcode) {
  const t_pcode text = value(name);
  // Released before the result is allocated, so both may share a slot, and the instruction then
  // overwrites the name it has read.
  release(text);
  s_operand o = result(new_temp(), s_operand::reference);
  emit(opcode, {text, o.cell});
  o.is_target = true;
  return o;
}

t_pcode c_generator::value(s_operand& o) {
  settle(o);
  if (o.form == s_operand::access) {
    // Turns the pending selection into a read by shifting its opcode, which relies on both
    // families being numbered in the same order. The changed form keeps a second call from
    // shifting again.
    m_code[o.at].word0 += op_rsub - op_sel_sub;
    o.form = s_operand::value;
  }
  return o.cell;
}

// Short-circuit operators give LONG 0 or 1 where no jump follows.
void c_generator::settle(s_operand& o) {
  // For a && b: if b is zero go to the label, else store 1 and jump to the end; at the label,
  // where a has jumped too, store 0. For || the test and both constants are swapped.
  if (o.form != s_operand::condition) return;
  const t_pcode truth = new_temp();
  const unsigned end = new_label();
  s_operand last = result(o.cell);
  jump_on(o.is_and ? op_jump_zero : op_jump_nonzero, last, o.label);
  emit(op_assign_sel, {o.is_and ? long_1 : long_0, truth});
  jump(end);
  place(o.label);
  emit(op_assign_sel, {o.is_and ? long_0 : long_1, truth});
  place(end);
  o.cell = truth;
  o.form = s_operand::value;
}

// Makes the last instruction write its result, which is a temporary, to the target instead.
bool c_generator::write_to(t_pcode result, t_pcode target) {
  // The result must be the very last unit written, or another instruction would be redirected.
  if (m_last == none || !is_temp(result) || !(m_code.back() == result)) return false;
  const unsigned op = m_code[m_last].word0;
  if (!opcode::is(op, opcode::result)) return false;
  // x = x++ keeps the old value, which is stored last.
  if ((op == op_inc_post || op == op_dec_post) && m_code[m_last + 2] == target) return false;
  m_code.back() = target;
  return true;
}

// ---- operators ----

// Computes with constants. What fails or would warn is left to the running program.
bool c_generator::fold(int opcode, t_pcode left, t_pcode right, t_pcode* cell) {
  // Flags of the floating-point unit and intdiv are saved, cleared for the trial and put back, so
  // that compiling leaves no trace in them. 1.0/0.0 raises a watched flag and stays an
  // instruction; an inexact result is still folded.
  if (!constant_at(left) || !constant_at(right)) return false;
  constexpr int watched = FE_DIVBYZERO | FE_OVERFLOW | FE_INVALID;
  fexcept_t flags;
  fegetexceptflag(&flags, FE_ALL_EXCEPT);
  feclearexcept(FE_ALL_EXCEPT);
  const int intdiv = c_signal::intdiv.exchange(0);
  c_data value(c_data::seg_temp);
  bool good = false;
  try {
    const s_alu_op operation{opcode, &m_constants[left.word0], &m_constants[right.word0], &value};
    m_session->machine->alu_block(1, &operation);
    good = !fetestexcept(watched) && !c_signal::intdiv;
  } catch (const c_error&) {
  }
  c_signal::intdiv = intdiv;
  feclearexcept(FE_ALL_EXCEPT);
  fesetexceptflag(&flags, FE_ALL_EXCEPT);
  if (good) *cell = add_constant(value);
  return good;
}

s_operand c_generator::unary(int opcode, s_operand& x) {
  const t_pcode c = value(x);
  t_pcode folded;
  if (fold(opcode, c, c, &folded)) return result(folded);
  release(c);
  const t_pcode to = new_temp();
  // byte_1 fills the place of a right operand, which gives unary operations the five units that
  // join_operations steps by.
  emit(opcode, {c, byte_1, to});
  return result(to);
}

s_operand c_generator::binary(int opcode, s_operand& left, s_operand& right) {
  const t_pcode r = value(right), l = value(left);
  t_pcode to;
  if (opcode == op_matmul || opcode == op_matmul2) {
    to = new_temp();  // no operand's: every element depends on many
    release(l);
    release(r);
  } else {
    if (fold(opcode, l, r, &to)) return result(to);
    // With operands in temporaries 0 and 1, slot 1 is released last and so becomes the result,
    // unless a target is holding its temporaries.
    release(l);
    release(r);
    to = new_temp();
  }
  emit(opcode, {l, r, to});
  return result(to);
}

// Elements such as [x] need no copy of x where nothing can change it before they are joined.
void c_generator::share_enclosed(const std::vector<s_operand>& elements) {
  const auto is_enclosed = [this](const s_operand& e) {
    return e.at && m_code[e.at].word0 == op_concat && m_code[e.at + 2].word0 == 1;
  };
  const auto first = std::find_if(elements.begin(), elements.end(), is_enclosed);
  if (first == elements.end()) return;
  // Ends up at the last instruction that may change a variable; enclosed elements before it keep
  // their copy. In [[x], [x++], [y]] only [y] can be sure to share.
  size_t quiet = first->at;
  for (size_t at = quiet; at < m_code.size(); at += length(at))
    if (may_change_variables(at)) quiet = at;
  for (auto e = first; e != elements.end(); ++e)
    if (is_enclosed(*e) && e->at >= quiet) m_code[e->at].word0 = op_enclose;
}

s_operand c_generator::concat(const std::vector<s_operand>& elements) {
  // Has to come before the new instruction is begun, since it walks the code to its end. The cells
  // are used as they are, so callers must have made them readable with value().
  share_enclosed(elements);
  begin_instruction(op_concat);
  const size_t at = m_last;
  put(number(elements.size()));
  for (const s_operand& e : elements) {
    put(e.cell);
    release(e.cell);
  }
  put(new_temp());
  s_operand o = result(m_code.back());
  o.at = at;
  return o;
}

s_operand c_generator::deref(s_operand& pointer) {
  const t_pcode p = value(pointer);
  release(p);
  s_operand o = result(new_temp(), s_operand::reference);
  emit(op_deref, {p, o.cell});
  o.is_target = true;
  return o;
}

// ---- conditions ----

unsigned c_generator::begin_logical(s_operand& left, bool is_and) {
  const unsigned label = new_label();
  // In a && b && c the left side is itself a condition; jump_on then makes its label the same as
  // the new one.
  jump_on(is_and ? op_jump_zero : op_jump_nonzero, left, label);
  return label;
}

s_operand c_generator::end_logical(s_operand& right, bool is_and, unsigned label) {
  // No test is emitted for the last operand. Whoever uses the condition picks it: settle() makes a
  // number of it, jump_on() a jump.
  s_operand o = result(value(right), s_operand::condition);
  o.is_and = is_and;
  o.label = label;
  return o;
}

// Both values of "?:" go to one temporary.
s_operand c_generator::begin_choice(s_operand& first, unsigned otherwise, unsigned* end) {
  t_pcode from = value(first), to = from;
  // Only a temporary with a value of its own can take the second value too; writing to a variable
  // or a reference could change something else.
  if (first.form != s_operand::value || !is_temp(from)) {
    to = new_temp();
    emit(op_assign_sel, {from, to});
    release(from);
  }
  *end = new_label();
  jump(*end);
  place(otherwise);
  return result(to, s_operand::reference);
}

void c_generator::end_choice(s_operand& second, const s_operand& result, unsigned end) {
  const t_pcode from = value(second);
  // In c ? x : a + b the sum writes straight to the common temporary, without a copy.
  if (second.form != s_operand::value || !write_to(from, result.cell)) emit(op_assign_sel, {from, result.cell});
  release(from);
  place(end);
}

void c_generator::jump_on(int opcode, s_operand& o, unsigned label) {
  if (o.form == s_operand::condition) {
    const int test = opcode == op_jump_nonzero ? op_jump_nonzero : op_jump_zero;
    s_operand last = result(o.cell);
    // Jumping on zero, a && b joins: a has left for the same target. With a || b a nonzero a must
    // not jump, so its label is placed right behind the test of b.
    const bool joins = o.is_and == (test == op_jump_zero);
    if (joins) m_labels[o.label].same_as = label;  // the other operands have jumped for the same reason
    jump_on(test, last, label);
    if (!joins) place(o.label);
    return;
  }
  const t_pcode c = value(o);
  // The outcome is known, so this leaves a plain jump or nothing: jump_if_false on a constant 1
  // emits no code.
  if (const c_data* v = constant_at(c); v && v->is_scalar() && c_data::ms_types[v->type].is_integer) {
    const bool no = opcode == op_jump_false ? v->is_false(options & c_exec::logical_predicate) : v->is_zero();
    if (no == (opcode != op_jump_nonzero)) jump(label);
    return;
  }
  if (!join_comparison(c, opcode, label)) emit(opcode, {c, number(label)});
  release(c);
}

// A comparison jumps by itself: to the first label when it holds, else to the second.
bool c_generator::join_comparison(t_pcode result, int opcode, unsigned label) {
  if (m_last == none || !is_temp(result) || !(m_code.back() == result)) return false;
  const unsigned op = m_code[m_last].word0;
  if (op < op_eq || op > op_lt) return false;
  // Relies on the jumping comparisons being numbered in the order of the plain ones. Two labels
  // are appended, so the five units become seven, and the result goes to a fixed cell because the
  // temporary is no longer needed.
  m_code[m_last].word0 = op - op_eq + op_jump_eq;
  m_code.back() = relation;
  const bool jumps_if_true = opcode == op_jump_nonzero;
  put(number(jumps_if_true ? label : no_label));
  put(number(jumps_if_true ? no_label : label));
  return true;
}

}  // namespace tq
