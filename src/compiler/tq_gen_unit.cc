// Routine headers, declarations, and the end of a unit: its code gets fused operations and the places of its labels,
// and goes to the object that will run it.
#include <algorithm>
#include <climits>
#include "compiler/tq_generator.h"
#include "io/tq_io.h"
#include "session/tq_session.h"

namespace tq {

using arch::t_pcode;

// ---- routine headers ----

static void check_new(const std::vector<std::string>& names, const std::string& name) {
  if (std::find(names.begin(), names.end(), name) != names.end()) throw c_error(err_name_defined, name);
}

void c_generator::add_parameter(const std::string& variable, const std::string& keyword) {
  auto* routine = static_cast<c_module*>(m_exec);
  check_new(m_parameters, variable);
  if (!keyword.empty()) {
    check_new(routine->keywords, keyword);
    routine->keywords.push_back(keyword);
    m_parameters.push_back(variable);
  } else {
    m_parameters.insert(m_parameters.begin() + routine->max_args++, variable);
  }
}

// The first variables of a routine are its parameters, those of keywords behind the others.
void c_generator::end_header() {
  auto* routine = static_cast<c_module*>(m_exec);
  for (const std::string& name : m_parameters) m_exec->add_var(name);
  for (size_t i = 0; i < routine->keywords.size(); ++i) {
    const int kind = routine->keywords[i] == "_EXTRA" ? 1 : routine->keywords[i] == "_REF_EXTRA" ? 2 : 0;
    if (!kind) continue;
    if (routine->extra_kind) throw c_error(err_keyword_combination, "_extra and _ref_extra both defined");
    routine->extra_kind = kind;
    routine->extra_var = routine->max_args + int(i);
  }
}

// ---- declarations ----

// Binds names to the variables of a block. The first statement that mentions a block creates it; its names are those
// of the first one that runs.
void c_generator::common(const std::vector<std::string>& names) {
  const std::string& name = names[0];
  const unsigned count = unsigned(names.size() - 1);
  const bool is_known = m_session->commons.has(name);
  if (!is_known && !count) throw c_error(err_empty_common, name);
  const c_common* known = is_known ? m_session->get_common(name) : nullptr;
  if (known && count > known->values.size())
    throw c_error(err_common_size, name + " has " + std::to_string(known->values.size()) +
                                       " variables already, .reset_session forgets them");

  c_exec* scope = m_exec->kind == c_exec::kind_main_program ? m_exec->twin
                  : m_exec->kind == c_exec::kind_execute    ? m_exec->link2
                                                            : m_exec;
  const std::vector<std::string> variables =
      count ? std::vector<std::string>(names.begin() + 1, names.end()) : known->names;
  // At the main level a block as a whole leaves alone what has its names already.
  const bool at_main_level = m_exec->kind == c_exec::kind_main_level || m_exec->kind == c_exec::kind_main_program;
  for (unsigned i = 0; i < variables.size() && (count || !at_main_level); ++i) {
    uint64_t address;
    const bool is_used = m_exec->has_var(variables[i], address);
    const bool is_bound = is_used && known && address == c_exec::address(i, known->id);
    const auto here = variables.begin() + i;
    if ((is_used && !is_bound) || std::find(variables.begin(), here, *here) != here)
      throw c_error(err_name_defined, variables[i]);
  }

  c_common* block = m_session->get_common(name);
  if (!known) {
    for (unsigned i = 0; i < count; ++i) block->values.emplace_back(c_data::seg_common);
    block->names = variables;
  }
  for (unsigned i = 0; i < variables.size(); ++i) scope->variable_table.id(variables[i], c_exec::address(i, block->id));
  if (!count || block->named) return;
  begin_instruction(op_common);
  put(number(block->id));
  put(number(count));
  for (unsigned i = 0; i < count; ++i) put({i, block->id});
}

void c_generator::compile_options(const std::vector<std::string>& words) {
  static constexpr struct { const char* word; int set, clear; } known[] = {
      {"DEFINT32", c_exec::defint32, 0}, {"HIDDEN", c_exec::hidden, 0},
      {"LOGICAL_PREDICATE", c_exec::logical_predicate, 0}, {"STRICTARR", c_exec::strictarr, 0},
      {"STRICTARRSUBS", c_exec::strictarrsubs, 0}, {"ALU", c_exec::alu, 0}, {"NOALU", 0, c_exec::alu}};
  for (const std::string& word : words) {
    const auto* option = std::find_if(std::begin(known), std::end(known), [&](auto& k) { return word == k.word; });
    if (option != std::end(known)) options = (options | option->set) & ~option->clear;
    // Any system's usual set: three letters and the language version.
    else if (word.size() == 4 && word[3] == '2') options |= c_exec::defint32 | c_exec::strictarr;
    else throw c_error(err_invalid_option, word);
    emit(word == "LOGICAL_PREDICATE" ? op_opt : op_copt, {number(options)});
  }
}

// ---- sums ----

// In s = s + x + f(y) the first sum would copy s, which may be a long text. If all that is added comes first, it can be
// added to s where it is.
void c_generator::delay_sums() {
  for (size_t at = 0, before = 0; at < m_code.size();) {
    const bool may_grow = m_code[at].word0 == op_add && !is_temp(m_code[at + 2]) && is_temp(m_code[at + 4]);
    const size_t next = may_grow ? delay_sums(at, before) : at + length(at);
    before = at;
    at = next;
  }
}

// Moves the sums from `first` on, up to the one that stores the variable, behind what comes between them, unless that
// might change something. Returns where to go on.
size_t c_generator::delay_sums(size_t first, size_t before) {
  const t_pcode variable = m_code[first + 2];
  const size_t start = is_temp(m_code[first + 3]) ? before : first, otherwise = first + length(first);
  std::vector<t_pcode> operands, sums;
  t_pcode sum = variable;
  unsigned temps = m_temps;
  bool moves = false;
  size_t at = start, last = 0;  // the last instruction in `operands`
  while (sums.empty() || !(sum == variable)) {
    if (at == m_code.size()) return otherwise;
    const auto begin = m_code.begin() + at, end = begin + length(at);
    if (begin->word0 == op_add && begin[2] == sum) {
      sums.insert(sums.end(), begin, end);
      // The operand's temporary may serve again before the sum, so it gets one of its own. One that stands for a.b[i] has
      // been made from that for a.b, and would leave it behind.
      t_pcode& operand = sums[sums.size() - 2];
      if (is_temp(operand)) {
        if (operands.empty() || !(operands.back() == operand) || operands[last + 2] == operand) return otherwise;
        operands.back() = operand = {temps++, arch::kind_temporary};
      }
      sum = sums.back();
    } else {
      // What works on the sum itself, or may be jumped over, has its place.
      const opcode::s_op& layout = opcode::ms_ops[begin->word0];
      const bool is_free = !layout.label1 && begin->word0 != op_label && std::find(begin + 2, end, sum) == end;
      if (!sums.empty() && (!is_free || may_change_variables(at))) return otherwise;
      moves |= !sums.empty();
      last = operands.size();
      operands.insert(operands.end(), begin, end);
    }
    at += end - begin;
  }
  if (!moves) return otherwise;
  m_temps = temps;
  std::copy(sums.begin(), sums.end(), std::copy(operands.begin(), operands.end(), m_code.begin() + start));
  return at;
}

// ---- fused operations ----

namespace {

constexpr size_t operation_length = 5;

// Operations that follow one another, in which all results but the last are used by the others.
struct s_group {
  size_t first, n;
};

}  // namespace

// Groups a run of element-wise operations. Code is in postfix order, so that what an operation uses lies right before
// it.
static std::vector<s_group> group(const t_pcode* code, size_t n) {
  std::vector<s_group> groups;
  for (size_t i = 0; i < n; ++i) {
    const t_pcode* op = code + i * operation_length;
    s_group g{i, 1};
    const auto uses = [&](const s_group& before) {
      const t_pcode& result = code[(before.first + before.n - 1) * operation_length + 4];
      if (result.word1 != arch::kind_temporary) return false;
      return op[2] == result || (op->word0 < op_neg && op[3] == result);
    };
    while (!groups.empty() && uses(groups.back()) && groups.back().n + g.n <= arch::n_registers) {
      g = {groups.back().first, groups.back().n + g.n};
      groups.pop_back();
    }
    groups.push_back(g);
  }
  return groups;
}

// Results that only serve within the group live in registers. Returns how many the machine needs.
static unsigned use_registers(t_pcode* code, size_t n) {
  constexpr uint32_t usable = ~3u;
  static_assert(arch::n_registers == 32, "each has a bit");
  uint32_t free = usable;
  unsigned highest = 2;
  for (size_t i = 0; i < n; ++i) {
    t_pcode* op = code + i * operation_length;
    for (int k : {2, 3})
      if (op[k].word1 == arch::kind_register) free |= 1u << op[k].word0;
    if (i + 1 == n) break;
    const t_pcode result = op[4], reg{uint32_t(__builtin_ctz(free)), arch::kind_register};
    t_pcode* use = op + operation_length;
    while (!(use[2] == result) && !(use[3] == result)) use += operation_length;
    use[use[2] == result ? 2 : 3] = op[4] = reg;
    free &= ~(1u << reg.word0);
    highest = std::max(highest, reg.word0);
  }
  return highest + 1;
}

void c_generator::join_operations() {
  std::vector<t_pcode> joined;
  joined.reserve(m_code.size());
  int in_force = c_exec::alu;
  for (size_t at = 0; at < m_code.size();) {
    const unsigned op = m_code[at].word0;
    if (op == op_copt) in_force = int(m_code[at + 2].word0);
    size_t n = 0, end = at;
    if (in_force & c_exec::alu)
      for (; end < m_code.size() && opcode::is(m_code[end].word0, opcode::fused); end += operation_length) ++n;
    if (n < 2) {
      end = at + length(at);
      joined.insert(joined.end(), m_code.begin() + at, m_code.begin() + end);
      at = end;
      continue;
    }
    for (const s_group& g : group(&m_code[at], n)) {
      t_pcode* code = &m_code[at + g.first * operation_length];
      if (g.n > 1) {
        const unsigned registers = use_registers(code, g.n);
        joined.insert(joined.end(), {number(op_alu), {}, number(registers), number(g.n * operation_length)});
      }
      joined.insert(joined.end(), code, code + g.n * operation_length);
    }
    at = end;
  }
  m_code.swap(joined);
}

// ---- labels ----

// next: where a comparison that does not jump goes on.
uint32_t c_generator::position(unsigned label, size_t next) const {
  if (label == no_label) return uint32_t(next);
  while (m_labels[label].same_as != no_label) label = m_labels[label].same_as;
  return m_labels[label].position;
}

// Instructions that only the compiler needs.
static bool is_dropped(unsigned op) { return op == op_label || op == op_copt || op == op_none; }

// Finds where the labels will be, and returns the length of the finished code.
size_t c_generator::place_labels() {
  size_t to = 0;
  bool behind_line = false;
  for (size_t at = 0; at < m_code.size(); at += length(at)) {
    const unsigned op = m_code[at].word0;
    if (op == op_label) {
      // Who jumps to the first statement of a line comes by its marker.
      s_label& label = m_labels[m_code[at + 2].word0];
      label.position = uint32_t(behind_line ? to - 4 : to);
      label.placed = true;
    }
    if (is_dropped(op)) continue;
    behind_line = op == op_line;
    to += length(at);
  }
  for (const s_label& label : m_labels)
    if (!label.placed && !label.name.empty()) throw c_error(err_label_not_defined, label.name);
  return to;
}

// Writes the places of the labels into the instructions that jump, and the lengths of all into their headers.
void c_generator::resolve_labels() {
  std::vector<t_pcode> code;
  code.reserve(place_labels());
  m_exec->first_line = INT_MAX;
  m_exec->last_line = 0;
  for (size_t at = 0, n; at < m_code.size(); at += n) {
    n = length(at);
    const unsigned op = m_code[at].word0;
    if (op == op_none) m_statements.push_back(uint32_t(code.size()));
    if (is_dropped(op)) continue;
    const size_t start = code.size();
    code.insert(code.end(), m_code.begin() + at, m_code.begin() + at + n);
    code[start].word1 = uint32_t(n);
    for (int place : {opcode::ms_ops[op].label1, opcode::ms_ops[op].label2})
      if (place) code[start + place].word0 = position(code[start + place].word0, start + n);
    if (op != op_line) continue;
    m_exec->first_line = std::min(m_exec->first_line, code[start + 2].word0);
    m_exec->last_line = std::max(m_exec->last_line, code[start + 2].word0);
  }
  m_code.swap(code);
}

// A jump that leads to another one goes where that leads. The second label of FOR stays: it tells where the loop ends.
void c_generator::shorten_jumps() {
  for (size_t at = 0; at < m_code.size(); at += m_code[at].word1) {
    const unsigned op = m_code[at].word0;
    const bool is_for = op == op_for_init || op == op_for_init_step;
    for (int place : {opcode::ms_ops[op].label1, is_for ? 0 : opcode::ms_ops[op].label2}) {
      if (!place) continue;
      uint32_t& label = m_code[at + place].word0;
      const size_t target = m_code[label].word0 == op_line ? label + 4 : label;
      if (m_code[target].word0 != op_jump) continue;
      // The marker in between may be the only one on the way.
      const uint32_t end = m_code[target + 2].word0;
      if (target == label || m_code[end].word0 == op_line) label = end;
    }
  }
}

// ---- the end of a unit ----

void c_generator::register_source(const c_input* input) {
  m_exec->file_name = input->name;
  m_exec->file_path = input->path;
  m_exec->source = 0;
  if (input->name.empty()) return;
  unsigned id;
  int lines = input->line_number;
  if (m_session->sources.has(input->path, &id)) lines = std::max(lines, m_session->sources.values[id].count);
  m_session->add_source_file(input->name, input->path, lines);
  m_session->sources.has(input->path, &m_exec->source);
}

void c_generator::finish(const c_input* input) {
  if (m_exec->kind == c_exec::kind_routine) {
    const bool is_function = static_cast<c_module*>(m_exec)->c_call::kind == arch::call_fun;
    if (is_function) emit(op_ret_fun, {long_0});
    else emit(op_ret_pro, {});
  }
  emit(op_end, {});
  delay_sums();
  join_operations();
  resolve_labels();
  shorten_jumps();

  // A file that the running main program needs may hold a main program too.
  if (m_exec->kind == c_exec::kind_main_program && m_exec->level) return;
  m_exec->reset_code();
  m_exec->pcode = std::move(m_code);
  m_exec->statements = std::move(m_statements);
  m_exec->name_table = std::move(m_names);
  m_exec->constants.reserve(m_constants.size());
  for (c_data& value : m_constants) m_exec->constants.emplace_back(c_data::seg_const).move(&value);
  m_exec->temporaries.reserve(m_temps);
  while (m_exec->temporaries.size() < m_temps) m_exec->temporaries.emplace_back(c_data::seg_temp);
  m_exec->options = options;
  register_source(input);
  ++m_exec->compile_count;
  m_session->machine->recode(m_exec);
  if (m_exec->cls == c_prog::routine && !m_session->get_sysvar("QUIET")->key_set())
    m_session->err->write_nl("% Compiled routine: " + m_exec->name);
}

}  // namespace tq
