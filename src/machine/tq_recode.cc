// Makes run code from finished pcode, knows where the storage of operands lies, and plants breakpoints.
#include "machine/tq_state.h"
#include "session/tq_session.h"

namespace tq {

using arch::t_rcode;

namespace {

// Fills the run-code units of each instruction as the walk reports them.
class c_recoder : public c_code_dump {
public:
  c_recoder(c_exec* exec, c_session* session, const void* const (*handlers)[op_count])
      : m_code(exec->run->code), m_session(session), m_handlers(handlers) {
    for (auto& entry : exec->name_table.names) {
      if (entry.second >= m_names.size()) m_names.resize(entry.second + 1);
      m_names[entry.second] = &entry.first;
    }
    m_storage[arch::kind_constant] = exec->constants.data();
    m_storage[arch::kind_temporary] = exec->temporaries.data();
  }
  void set_storage(unsigned kind, c_data* cells) { m_storage[kind] = cells; }

  void do_op(size_t at) override {
    m_code[at].back = 0;
    m_code[at].length = int32_t(m_code[at].word1);
    set_opcode(at, m_code[at].word0);
    m_last = at;
  }
  void do_alu_op(size_t at) override {
    m_code[at].back = int32_t(at - m_last);
    m_code[at].length = 5;
    set_opcode(at, m_code[at].word0);
  }
  void do_label(size_t at, size_t op) override { m_code[at].word0 -= uint32_t(op); }
  void do_var(size_t at) override {
    t_rcode& u = m_code[at];
    if (u.word1 >= arch::kind_common) {
      u.cell = m_session->get_common(u.word1)->values.data() + u.word0;
    } else {
      u.cell = m_storage[u.word1] + u.word0;
    }
  }
  void do_string(size_t at) override { do_key(at); }
  void do_key(size_t at) override { m_code[at].name = m_code[at].word0 < m_names.size() ? m_names[m_code[at].word0] : nullptr; }
  void do_routine(size_t at, int opcode) override {
    const bool is_function = opcode == op_call_sys_fun || opcode == op_call_usr_fun;
    c_prog* routine = is_function ? m_session->get_fun(m_code[at].word0) : m_session->get_pro(m_code[at].word0);
    m_code[at].routine = routine;
    // A name that was unknown when the code was compiled may have come with a loadable module.
    if (routine && routine->cls == c_prog::builtin) set_opcode(m_last, is_function ? op_call_sys_fun : op_call_sys_pro);
  }

private:
  void set_opcode(size_t at, unsigned op) {
    m_code[at].word0 = op;
    m_code[at + 1].srun = m_handlers[1][op];
    m_code[at + 1].mrun = m_handlers[0][op];
  }

  std::vector<t_rcode>& m_code;
  c_session* m_session;
  const void* const (*m_handlers)[op_count];
  std::vector<const std::string*> m_names;
  c_data* m_storage[arch::kind_common] = {};
  size_t m_last = 0;
};

}  // namespace

void c_machine::recode(c_exec* exec) {
  if (!exec->run) exec->run = new c_exec::s_run;
  auto& code = exec->run->code;
  code.assign(exec->pcode.size(), t_rcode{});
  for (size_t i = 0; i < code.size(); ++i) {
    code[i].word0 = exec->pcode[i].word0;
    code[i].word1 = exec->pcode[i].word1;
  }
  c_recoder recoder(exec, session, m->handlers);
  recoder.set_storage(arch::kind_const_block, m->constants);
  recoder.set_storage(arch::kind_temp_block, m->temporaries);
  recoder.set_storage(arch::kind_register, m->registers);
  recoder.set_storage(arch::kind_sysvar, session->sysvars.data());
  // The variables of a routine are those of its outermost activation, from which the others are reached by their
  // distance. A command lives for one activation only and gets the cells of the one that it will run in.
  const bool is_command = exec->cls == c_prog::command;
  recoder.set_storage(arch::kind_variable, is_command ? m->variables_of(exec, m->count() - 1) : exec->variables.data());
  if (exec->twin) recoder.set_storage(arch::kind_parent, m->variables_of(exec->twin, m->count() - 1));
  if (exec->link1) recoder.set_storage(arch::kind_link1, m->variables_of(exec->link1, m->count() - 1));
  if (exec->link2) recoder.set_storage(arch::kind_link2, m->variables_of(exec->link2, m->count() - 1));
  for (size_t at = 0; at < code.size();) at += recoder.walk(exec->pcode.data(), at);
  set_breakpoints(exec);
}

// Of a code object, as the code of activation number `from` sees them.
c_data* c_machine::s_state::variables_of(c_exec* exec, int from) {
  const bool is_twin = exec->kind == c_exec::kind_command;
  for (int i = from; i >= 0; --i) {
    s_activation& a = frames[i];
    if (is_twin && a.exec->kind == c_exec::kind_routine && a.exec->twin == exec) return twin_variables(a);
    if (!is_twin && a.exec == exec) return a.level > 1 ? a.variables : exec->variables.data();
  }
  return exec->variables.data();
}

// The variables that EXECUTE and the prompt make in a routine belong to the activation. The outermost one uses the
// cells of the routine's command, the others have cells of their own.
c_data* c_machine::s_state::twin_variables(s_activation& a) {
  auto& own = a.exec->twin->variables;
  if (a.level <= 1) return own.data();
  if (!a.twin_variables) a.twin_variables = new c_fixed_vector<c_data>;
  while (a.twin_variables->size() < own.size()) a.twin_variables->emplace_back(c_data::seg_var);
  return a.twin_variables->data();
}

// First cell of the operands of a kind, as code of this activation names them.
c_data* c_machine::s_state::storage(const s_activation& a, unsigned kind) {
  const int at = int(&a - frames.data());
  switch (kind) {
    case arch::kind_const_block: return constants;
    case arch::kind_temp_block: return temporaries;
    case arch::kind_register: return registers;
    case arch::kind_variable: return variables_of(a.exec, at);
    case arch::kind_parent:
      if (!a.exec->twin) return nullptr;
      if (a.exec->kind == c_exec::kind_routine) return twin_variables(const_cast<s_activation&>(a));
      return variables_of(a.exec->twin, at);
    case arch::kind_constant: return a.exec->constants.data();
    case arch::kind_temporary: return a.temporaries;
    case arch::kind_sysvar: return session->sysvars.data();
    case arch::kind_link1: return a.exec->link1 ? variables_of(a.exec->link1, at) : nullptr;
    case arch::kind_link2: return a.exec->link2 ? variables_of(a.exec->link2, at) : nullptr;
    default: {
      c_common* block = kind >= arch::kind_common ? session->get_common(kind) : nullptr;
      return block ? block->values.data() : nullptr;
    }
  }
}

c_data* c_machine::variable(int frame_index, uint64_t address) {
  c_data* first = m->storage(m->frames[frame_index], unsigned(address >> 32));
  return first ? first + uint32_t(address) : nullptr;
}

// Those that were only recorded so far.
void c_machine::s_state::plant_breakpoints() {
  if (session->breakpoints.empty()) return;
  for (const auto* table : {&session->functions.values, &session->procedures.values})
    for (c_prog* p : *table)
      if (p && p->cls == c_prog::routine) machine->set_breakpoints(static_cast<c_module*>(p));
  machine->set_breakpoints(session->main_module);
}

// Every line marker holds the number of its breakpoint, or -1.
void c_machine::set_breakpoints(c_exec* exec) {
  if (!exec->run || exec->file_path.empty()) return;
  auto& code = exec->run->code;
  for (size_t at = 0; at < code.size(); at += code[at].length) {
    if (code[at].word0 != op_line) continue;
    uint32_t& slot = code[at + 3].word0;
    slot = uint32_t(-1);
    for (size_t i = 0; i < session->breakpoints.size(); ++i) {
      const c_breakpoint& b = session->breakpoints[i];
      if (b.in_use && b.line == int(code[at + 2].word0) && b.file == exec->file_path) slot = uint32_t(i);
    }
  }
}

}  // namespace tq
