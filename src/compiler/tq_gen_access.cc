// Code for parts of values: subscripts, tags, structures, and all that assigns.
// An access compiles to a selection, which stands for its elements without copying them. Whoever uses it turns the
// instruction into one that reads or stores, or lets the machine carry the selection out.
#include <algorithm>
#include "compiler/tq_generator.h"

namespace tq {

using arch::t_pcode;

// ---- accesses ----

size_t c_generator::last_index(t_pcode base, int dimension, s_operand& o) {
  o = result(new_temp());
  emit(op_last_index, {base, number(dimension), o.cell});
  return m_last + 3;
}

static bool is_pending(const s_operand& o) {
  return o.form == s_operand::access || o.form == s_operand::selection;
}

// The cell for the selection of an access. A further access to a pending selection belongs to it.
t_pcode c_generator::selection_cell(const s_operand& base) {
  if (is_pending(base)) return base.cell;
  hold(base.cell);
  return new_temp();
}

// What the instruction of an access, the last one, has left behind.
s_operand c_generator::accessed(const s_operand& base) {
  s_operand o = result(m_code.back(), is_pending(base) ? s_operand::selection : s_operand::access);
  o.at = m_last;
  o.is_target = true;
  return o;
}

static int access_opcode(const std::vector<s_subscript>& s) {
  const auto all = [&](int kind) { return std::all_of(s.begin(), s.end(), [=](auto& e) { return e.kind == kind; }); };
  if (all(0)) return op_sel_level;
  if (s.size() == 1) return op_sel_1 + s[0].kind - 1;
  if (s.size() == 2 && all(1)) return op_sel_2;
  if (s.size() == 2 && s[0].kind == 0 && s[1].kind == 1) return op_sel_star_i;
  if (s.size() == 2 && s[0].kind == 1 && s[1].kind == 0) return op_sel_i_star;
  return all(1) ? op_sel_vals : op_sel_sub;
}

s_operand c_generator::subscript(s_operand& base, const std::vector<s_subscript>& subscripts) {
  settle(base);
  if (is_pending(base) && base.in_parens) emit(op_sel_sep, {base.cell});

  size_t n_operands = 0;
  for (const s_subscript& s : subscripts) n_operands += s.n;
  const int op = access_opcode(subscripts);
  begin_instruction(op);
  put(base.cell);
  if (op == op_sel_level || op == op_sel_sub) put(number(subscripts.size()));
  if (op == op_sel_vals) put(number(n_operands));
  if (op == op_sel_sub) {
    put(number(subscripts.size() + n_operands));
    for (const s_subscript& s : subscripts) put(number(s.kind));
  }
  for (const s_subscript& s : subscripts)
    for (int i = 0; i < s.n; ++i) {
      put(s.operands[i]);
      release(s.operands[i]);
    }
  put(selection_cell(base));
  return accessed(base);
}

s_operand c_generator::tag(s_operand& base, const std::string& name) {
  settle(base);
  emit(op_sel_tag_name, {base.cell, number(name_id(name)), {}, {}, selection_cell(base)});
  return accessed(base);
}

s_operand c_generator::tag(s_operand& base, s_operand& index) {
  const t_pcode i = value(index);
  emit(op_sel_tag_index, {base.cell, i, {}, {}, selection_cell(base)});
  hold(i);
  return accessed(base);
}

s_operand c_generator::structure(const std::string& name, const std::vector<s_field>& fields) {
  const t_pcode to = new_temp();
  if (!name.empty() && fields.empty()) {
    emit(op_struct_named, {number(name_id(name)), to});
    return result(to);
  }
  begin_instruction(name.empty() ? op_struct_anon : op_struct_named_tags);
  put(name.empty() ? t_pcode{} : number(name_id(name)));
  put(number(3 * fields.size()));
  for (const s_field& f : fields) {
    put(number(f.kind));
    put(f.kind == s_field::by_place ? t_pcode{} : number(name_id(f.name)));
    put(f.kind == s_field::inherited ? undefined : f.cell);
  }
  put(to);
  for (const s_field& f : fields) release(f.cell);
  return result(to);
}

// ---- assignment ----

void c_generator::check_target(const s_operand& target) {
  const unsigned kind = target.cell.word1;
  if (kind < arch::kind_common && kind != arch::kind_temporary && !c_data::ms_is_var_db[kind])
    throw c_error(err_lvalue_required);
}

// Another cell that stands for the same target, since whoever uses one of them consumes it.
t_pcode c_generator::copy_of(const s_operand& target) {
  if (target.form == s_operand::value) return target.cell;
  const t_pcode copy = new_temp();
  emit(target.form == s_operand::reference ? op_move : op_copy_sel, {target.cell, copy});
  return copy;
}

// Takes the instruction of an access out of the code, so that it can come after what has been written since. Fails when
// that could change the variables which the access reads.
bool c_generator::detach(const s_operand& target, std::vector<t_pcode>* access) {
  if (target.form != s_operand::access) return false;
  const size_t n = length(target.at);
  for (size_t at = target.at + n; at < m_code.size(); at += length(at))
    if (may_change_variables(at)) return false;
  const auto first = m_code.begin() + target.at;
  access->assign(first, first + n);
  m_code.erase(first, first + n);
  m_last = none;
  return true;
}

// Writes such an instruction as one that reads or stores; the last operand gets or gives the value.
void c_generator::attach(const std::vector<t_pcode>& access, int form, t_pcode value) {
  begin_instruction(int(access[0].word0) + form - op_sel_sub);
  m_code.insert(m_code.end(), access.begin() + 2, access.end() - 1);
  put(value);
}

void c_generator::update(const std::vector<t_pcode>& access, int opcode, t_pcode by) {
  // Temporaries are used up by the instruction that reads them, and the store needs them again.
  std::vector<t_pcode> reading = access;
  std::vector<t_pcode> copies;
  for (size_t i = 2; i + 1 < access.size(); ++i) {
    if (!is_temp(access[i])) continue;
    copies.push_back(reading[i] = new_temp());
    emit(op_move, {access[i], reading[i]});
  }
  const t_pcode value = new_temp();
  attach(reading, op_rsub, value);
  emit(opcode, {value, by, value});
  attach(access, op_lsub, value);
  release(value);
  for (const t_pcode& c : copies) release(c);
}

void c_generator::assign(s_operand& target, int opcode, s_operand& source) {
  settle(target);
  check_target(target);
  const t_pcode from = value(source), to = target.cell;
  // *p = [*p, x] adds to the heap variable where it is, as a = [a, x] does.
  const bool joins = target.form == s_operand::reference && m_last != none && m_code[m_last].word0 == op_concat;
  std::vector<t_pcode> access;
  if (detach(target, &access)) {
    if (opcode >= 0) update(access, opcode, from);
    else attach(access, op_lsub, from);
  } else if (opcode >= 0 && target.form == s_operand::value) {
    emit(opcode, {to, from, to});
  } else if (opcode >= 0) {
    const t_pcode copy = copy_of(target), sum = new_temp();
    emit(opcode, {to, from, sum});
    emit(op_assign, {sum, copy});
    release(copy);
    release(sum);
  } else if (!(from == to) && ((is_temp(to) && !joins) || !write_to(from, to))) {
    emit(op_assign, {from, to});
  }
  release(from);
  release(to);
}

s_operand c_generator::assigned(s_operand& target, int opcode, s_operand& source) {
  settle(target);
  check_target(target);
  t_pcode from = value(source);
  const t_pcode copy = copy_of(target);
  if (opcode >= 0) {
    const t_pcode old = copy_of(target), sum = new_temp();
    emit(opcode, {old, from, sum});
    if (!(old == target.cell)) release(old);
    release(from);
    from = sum;
  }
  if (!(from == copy) && (is_temp(copy) || !write_to(from, copy))) emit(op_assign, {from, copy});
  release(from);
  if (!(copy == target.cell)) release(copy);
  s_operand o = target;
  if (o.form == s_operand::access) o.form = s_operand::selection;
  return o;
}

// ---- steps ----

void c_generator::step(s_operand& target, int opcode) {
  settle(target);
  if (target.form == s_operand::value || target.form == s_operand::reference) {
    emit(opcode, {target.cell});
    release(target.cell);
    return;
  }
  s_operand one = result(byte_1);
  assign(target, opcode == op_inc ? op_add : op_sub, one);
}

// opcode: one of the four that have a result.
s_operand c_generator::stepped(s_operand& target, int opcode) {
  settle(target);
  const bool up = opcode == op_inc_pre || opcode == op_inc_post;
  const bool is_post = opcode == op_inc_post || opcode == op_dec_post;
  if (constant_at(target.cell)) {
    s_operand one;
    one.cell = byte_1;
    return is_post ? result(target.cell) : binary(up ? op_add : op_sub, target, one);
  }
  const t_pcode to = new_temp();
  if (target.form == s_operand::value || target.form == s_operand::reference) {
    emit(opcode, {target.cell, to});
    release(target.cell);
    return result(to);
  }
  const t_pcode copy = copy_of(target), old = new_temp(), sum = new_temp();
  emit(op_copy, {target.cell, old});
  if (is_post) emit(op_copy, {old, to});
  emit(up ? op_add : op_sub, {old, byte_1, sum});
  if (!is_post) emit(op_copy, {sum, to});
  emit(op_assign, {sum, copy});
  for (const t_pcode& c : {target.cell, copy, old, sum}) release(c);
  return result(to);
}

}  // namespace tq
