// Names of values for messages: of the variable that an operand or a cell is.
#include "machine/tq_state.h"
#include "session/tq_session.h"

namespace tq {

using arch::t_rcode;

namespace {

std::string name_in(const c_exec* exec, uint64_t address) { return exec ? exec->variable_table.name(address) : std::string(); }

std::string operand_name(c_session* session, const c_exec* exec, const t_rcode& unit) {
  const uint64_t own = c_exec::address(unit.word0, arch::kind_variable);
  switch (unit.word1) {
    case arch::kind_variable: return name_in(exec, own);
    case arch::kind_parent: return name_in(exec->twin, own);
    case arch::kind_link1: return name_in(exec->link1, own);
    case arch::kind_link2: return name_in(exec->link2, own);
    case arch::kind_sysvar: return "!" + session->sysvar_names.name(unit.word0);
  }
  if (unit.word1 < arch::kind_common) return unit.word1 ? "(expr)" : "";
  const uint64_t address = c_exec::address(unit.word0, unit.word1);
  for (const c_exec* e : {exec, static_cast<const c_exec*>(exec->twin), static_cast<const c_exec*>(exec->link1),
                          static_cast<const c_exec*>(exec->link2)}) {
    const std::string name = name_in(e, address);
    if (!name.empty()) return name;
  }
  return "";
}

// The number of the variable that is the cell or stands for it, or -1.
int find_cell(const c_data* first, size_t n, const c_data* cell) {
  for (size_t i = 0; i < n; ++i) {
    const c_data* v = first + i;
    if (v == cell) return int(i);
    if (v->flags & c_data::REF && v->kind == c_data::ref_cell && v->target == cell) return int(i);
  }
  return -1;
}

}  // namespace

// position: n for the nth argument or operand, the next one for the result, -(k+1) for the value of keyword k.
std::string c_machine::get_arg_name(int position) {
  if (!position || !m->top) return "";
  const t_rcode* pc = m->top->pc;
  const auto& layout = opcode::ms_ops[pc->word0];
  const t_rcode* unit = nullptr;
  const bool is_call = opcode::is(pc->word0, opcode::call) || pc->word0 == op_obj_new || pc->word0 == op_obj_destroy;
  if (is_call) {
    const s_call_block block{pc + layout.count_place - 3};
    if (position > 0 && position <= block.n_args()) unit = &block.arg(position - 1);
    // In the place of an object or a class name the call has a temporary.
    if (position == 1 && layout.n_fixed && pc->word0 != op_call_fun_name && pc->word0 != op_call_pro_name)
      unit = &pc[1 + layout.n_fixed];
    // _EXTRA may have given the keyword another value.
    const bool is_sure = position < 0 && block.extra() < 0 && block.strict_extra() < 0;
    for (int i = 0; is_sure && i < block.n_keys(); ++i)
      if (int(block.key(i).word1) == -position - 1) unit = &block.key_value(i);
  } else if (position > 0 && position <= layout.n_fixed) {
    unit = &pc[1 + position];
  } else if (position > 0 && layout.count_place) {
    // One operand in each group of the variable part.
    const int group = pc->word0 == op_struct_named_tags || pc->word0 == op_struct_anon ? 3 : pc->word0 == op_goto ? 2 : 1;
    const int at = (position - layout.n_fixed) * group - (group == 2 ? 2 : 1);
    if (at >= 0 && at < int(pc[layout.count_place].word0)) unit = &pc[layout.count_place + 1 + at];
  }
  if (!unit && position > 0 && layout.has_trailing) unit = &pc[pc->length - 1];
  return unit ? operand_name(session, m->top->exec, *unit) : "";
}

std::string c_machine::get_data_name(const c_data* v, const c_exec* exec) {
  if (v->flags & c_data::REF && v->segment == c_data::seg_temp && v->kind == c_data::ref_cell) v = v->target;
  switch (v->segment) {
    case c_data::seg_local: return "<unknown>";
    case c_data::seg_aux: return "(aux)";
    case c_data::seg_temp_block: return "(reg)";
    case c_data::seg_register: return "(alu)";
    case c_data::seg_const:
    case c_data::seg_temp: return "<expr>";
    case c_data::seg_ptr: return "(ptr)";
    case c_data::seg_obj: return "(obj)";
    case c_data::seg_sysvar: return "!" + session->sysvar_names.name(unsigned(v - session->sysvars.data()));
    case c_data::seg_module: return "DLM variable";
  }
  if (!exec) exec = m_exec ? m_exec : session->main_exec;
  c_module* routine = nullptr;
  c_exec *command = nullptr, *execute = nullptr;
  get_execs(const_cast<c_exec*>(exec), &routine, &command, &execute);
  const c_exec* const scopes[] = {routine, command, execute};

  for (const c_common* block : session->commons.values) {
    if (!block || v < block->values.begin() || v >= block->values.end()) continue;
    const uint64_t address = c_exec::address(unsigned(v - block->values.data()), block->id);
    for (const c_exec* scope : scopes) {
      const std::string name = name_in(scope, address);
      if (!name.empty()) return name;
    }
    break;  // a parameter may stand for it
  }

  for (const c_exec* scope : scopes) {
    if (!scope) continue;
    for (int i = m->count() - 1; i >= -1; --i) {
      // Every activation of the scope, then its own cells.
      if (i >= 0 && m->frames[i].exec != scope && m->frames[i].exec->twin != scope) continue;
      const c_data* first = i < 0 ? scope->variables.data() : m->variables_of(const_cast<c_exec*>(scope), i);
      const int at = find_cell(first, scope->variables.size(), v);
      if (at >= 0) return name_in(scope, c_exec::address(unsigned(at), arch::kind_variable));
    }
  }
  return "";
}

}  // namespace tq
