// Code for control statements. Jumps name labels, which get their places when the unit is finished.
#include <algorithm>
#include "compiler/tq_generator.h"

namespace tq {

using arch::t_pcode;

// ---- labels ----

unsigned c_generator::named_label(const std::string& name) {
  unsigned id;
  // A jump may name a label before its place is known: the first mention makes the label, and
  // later ones find the same number.
  if (m_label_names.has(name, &id)) return id;
  id = new_label();
  m_labels[id].name = name;
  return m_label_names.id(name, id);
}

void c_generator::place(unsigned label) {
  emit(op_label, {number(label)});
  // Jumps arrive here, so the instruction before the label must not be merged with what follows.
  // Without this, join_if or assign could still take it for the last one.
  m_last = none;
}

void c_generator::jump(unsigned label) { emit(op_jump, {number(label)}); }

// Turns a conditional jump over one plain assignment into a single conditional instruction. It
// must run before the jump's target is placed, since place clears m_last and the test below would
// then fail.
void c_generator::join_if(size_t jump) {
  if (jump == none || m_code[jump].word0 < op_jump_eq || m_code[jump].word0 > op_jump_lt) return;
  // The jump takes 7 units; an op_none of two units may stand between it and the assignment.
  size_t at = jump + 7;
  if (at < m_code.size() && m_code[at].word0 == op_none) at += 2;
  if (at != m_last || m_code[at].word0 != op_assign) return;
  const t_pcode from = m_code[at + 2], to = m_code[at + 3];
  // Only cells that are not temporaries are joined; an assignment that uses up or fills a
  // temporary stays as it is.
  if (is_temp(from) || is_temp(to)) return;
  // Relies on both groups of opcodes having the same order: the one at op_jump_eq + 2 becomes the
  // one at op_set_eq + 2. The last two units of the jump then take the source and the target, and
  // the assignment is cut off.
  m_code[jump].word0 += op_set_eq - op_jump_eq;
  m_code[jump + 5] = from;
  m_code[jump + 6] = to;
  m_code.resize(jump + 7);
  m_last = jump;
}

// ---- loops ----

c_generator::s_loop c_generator::begin_for(const std::string& name, s_operand& start, s_operand& limit,
                                           s_operand* step) {
  s_loop loop{};
  loop.has_step = step;
  loop.variable = operand(m_exec->add_var(name));
  // Nothing else ever uses the limit and the step: a CATCH may lead back into a loop that has ended.
  loop.limit = {m_temps++, arch::kind_temporary};
  loop.top = new_label();
  loop.next = new_label();
  loop.end = new_label();
  const t_pcode first = value(start), last = value(limit);
  const t_pcode end = number(loop.end);
  if (step) {
    loop.step = {m_temps++, arch::kind_temporary};
    const t_pcode by = value(*step);
    emit(op_for_init_step, {first, loop.variable, last, loop.limit, by, loop.step, end, end});
    release(by);
  } else {
    emit(op_for_init, {first, loop.variable, last, loop.limit, end, end});
  }
  release(first);
  release(last);
  // Placed behind the initial instruction, so that later turns do not set the loop up again.
  place(loop.top);
  m_blocks.push_back({loop.end, loop.next, true, loop.variable});
  return loop;
}

void c_generator::end_for(const s_loop& loop) {
  // CONTINUE jumps here, in front of the step, so the variable still moves on; BREAK goes to the
  // end label behind it.
  place(loop.next);
  if (loop.has_step) emit(op_for_next_step, {loop.variable, loop.limit, loop.step, {}, number(loop.top)});
  else emit(op_for_next, {loop.variable, loop.limit, number(loop.top)});
  place(loop.end);
  end_block();
}

void c_generator::leave_block() {
  if (m_blocks.empty()) throw c_error(err_syntax, "illegal break");
  const s_block& block = m_blocks.back();
  // Leaving a FOR loop names its variable to the machine, where other blocks need no more than a
  // jump.
  if (block.is_for) emit(op_for_end, {block.variable, number(block.end)});
  else jump(block.end);
}

void c_generator::next_turn() {
  // The innermost block alone decides, and one without a next label refuses the statement.
  if (m_blocks.empty() || m_blocks.back().next == no_label) throw c_error(err_illegal_continue);
  jump(m_blocks.back().next);
}

// The machine finds out which loops the jump leaves.
void c_generator::go_to(const std::string& label) {
  const t_pcode to = number(named_label(label));
  // Any FOR around the statement counts, not just the innermost block.
  const bool in_loop = std::any_of(m_blocks.begin(), m_blocks.end(), [](const s_block& b) { return b.is_for; });
  if (in_loop) emit(op_goto, {to, {}});
  else emit(op_jump, {to});
}

void c_generator::on_ioerror(const std::string& label) {
  if (m_exec->cls != c_prog::routine) throw c_error(err_not_interactive, "ON_IOERROR");
  // NULL is taken as a word of its own, so a label of that name cannot be given here.
  if (label == "NULL") emit(op_on_ioerror_null, {});
  else emit(op_on_ioerror, {number(named_label(label))});
}

// ---- CASE and SWITCH ----

// Every branch reads the selector, so it must not be a cell that the first one uses up.
t_pcode c_generator::begin_case(s_operand& selector) {
  const t_pcode from = value(selector);
  // An operand of this form outlasts its reading and serves as it is; any other is moved to a
  // temporary that lives until end_case.
  if (selector.form == s_operand::value) return from;
  const t_pcode to = new_temp();
  emit(op_assign_sel, {from, to});
  release(from);
  return to;
}

// Releases the branch's value but not the selector, which the next test needs again.
void c_generator::case_test(t_pcode selector, s_operand& branch, unsigned next) {
  const t_pcode v = value(branch);
  emit(op_case_test, {selector, v, relation, number(next)});
  release(v);
}

void c_generator::end_case(t_pcode selector) {
  // A selector that begin_case passed through may be the program's own variable and must not be
  // freed.
  if (!is_temp(selector)) return;
  emit(op_free, {selector});
  release(selector);
}

void c_generator::no_match() { emit(op_case_none, {}); }

}  // namespace tq
