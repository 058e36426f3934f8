// What the run loops do not do inline: assignments, references, conditions, fused blocks, FOR loops and the work at
// line markers.
#include <algorithm>
#include <ctime>
#include "core/tq_signal.h"
#include "machine/tq_place.h"
#include "machine/tq_state.h"
#include "session/tq_session.h"

namespace tq {

using arch::t_rcode;

// ---- operators ----

namespace {

using t_binary = void (c_machine::*)(c_data*, c_data*, c_data*);
constexpr t_binary relations[] = {&c_machine::bin_minor_eq, &c_machine::bin_minor_ne, &c_machine::bin_minor_ge,
                                  &c_machine::bin_minor_gt, &c_machine::bin_minor_le, &c_machine::bin_minor_lt};

int fast_relation(int opcode, const c_data* l, const c_data* r) {
  switch (opcode) {
    case op_eq: return fast_compare<op_eq>(l, r);
    case op_ne: return fast_compare<op_ne>(l, r);
    case op_ge: return fast_compare<op_ge>(l, r);
    case op_gt: return fast_compare<op_gt>(l, r);
    case op_le: return fast_compare<op_le>(l, r);
    default: return fast_compare<op_lt>(l, r);
  }
}

}  // namespace

static bool are_texts(const c_data* l, const c_data* r) {
  constexpr uint32_t text = c_data::STRING | (c_data::SCALAR | c_data::ALLOC) << 8;
  return form(l) == text && form(r) == text;
}

static bool differ(c_data* text, c_data* other) {
  const bool differs = *text->value.sg != *other->value.sg;
  text->reset_if_tmp();
  other->reset_if_tmp();
  return differs;
}

bool c_machine::s_state::compared(int opcode, c_data* left, c_data* right) {
  c_data *const l = follow(left), *const r = follow(right);
  const int holds = fast_relation(opcode, l, r);
  if (holds >= 0) return holds;
  if ((opcode == op_eq || opcode == op_ne) && are_texts(l, r)) return differ(l, r) == (opcode == op_ne);
  const int array = l->is_array() ? 1 : r->is_array() ? 2 : 0;  // known to be one, in case that the result is
  c_data* result = &temporaries[0];
  const t_binary compare = relations[opcode - op_eq];
  (machine->*compare)(left, right, result);
  if (!result->is_array()) return result->value.u1;
  const int32_t n = result->nelem();
  const bool first = *result->elems<uint8_t>();
  result->reset();
  if (n != 1) throw array ? c_error(err_scalar_required, array) : c_error(err_scalar_required, "(expr)");
  return first;
}

void c_machine::s_state::fused(const t_rcode* pc, int first) {
  const int n = int(pc[3].word0) / 5;
  s_alu_op ops[arch::n_registers];
  const t_rcode* u = pc + 4;
  for (int i = 0; i < n; ++i, u += 5) ops[i] = {int(u->word0), cell(u[2]), cell(u[3]), cell(u[4])};
  try {
    machine->alu_block(n - first, ops + first);
  } catch (c_error& e) {
    // An operand has the name that it has in an instruction of its own.
    for (int i = 0; i < n && e.data; ++i) {
      const c_data* const cells[] = {ops[i].left, ops[i].right, ops[i].result};
      const c_data* const* at = std::find(cells, cells + 3, e.data);
      if (at == cells + 3) continue;
      e.data = nullptr;
      e.position = 5 * i + 3 + int(at - cells);
    }
    throw;
  }
}

void c_machine::s_state::step(c_data* variable, c_data* result, int opcode) {
  const bool up = opcode == op_inc || opcode == op_inc_pre || opcode == op_inc_post;
  c_data* v = target(variable, 1);
  if (v->flags & c_data::SEL) throw c_error(err_named_variable);
  c_data* r = result ? target(result, 2) : v;
  if (r != v && (opcode == op_inc_post || opcode == op_dec_post)) {
    v->check_def(1);
    const bool is_kept = v->segment != c_data::seg_temp;  // the value of an expression is only handed on
    r->assign(v);
    if (!is_kept) return;
    r = v;
  }
  c_data* const one = &constants[2];
  if (up) machine->bin_minor_add(v, one, v);
  else machine->bin_minor_sub(v, one, v);
  if (r != v) r->assign(v);
}

// ---- values and references ----

void c_machine::s_state::assign(c_data* from, c_data* to) {
  if (from->flags & c_data::SEL && fast_load(from, follow(to))) return;
  if (to->flags & c_data::SEL && fast_store(follow(from), to)) return;
  if (from->flags & c_data::META) from = machine->un_ref_ptr_sel(from, 1);
  // A view of a file passes on only as the fresh result of a function.
  if (!(from->flags & c_data::ASSOC)) from->check_def(1);
  else if (from->segment != c_data::seg_temp) throw c_error(err_assoc_not_allowed, 1);
  to = target(to, 2);
  if (to->flags & c_data::SEL) {
    machine->lhs_sel(to, from);
    from->reset_if_tmp();
    return;
  }
  if (!to->is_variable()) throw c_error(err_named_variable);
  if (to != from) to->assign(from);
}

void c_machine::s_state::assign_read(c_data* from, c_data* to) {
  from = read(from, 1);
  from->check_def(1);
  if (to != from) to->assign(from);
}

void c_machine::s_state::assign_if(c_data* from, c_data* to) {
  from = read(from, 4);
  from->check_def(4);
  to = target(to, 5);
  if (!to->is_variable()) throw c_error(err_named_variable);
  if (to != from) to->assign(from);
}

void c_machine::s_state::deref(c_data* pointer, c_data* result) {
  c_data* p = read(pointer, 1);
  p->check_scalar(1);
  p->check_pt(1);
  const uint32_t id = uint32_t(p->value.pt.id);
  if (!id) throw c_error(err_null_pointer, 1);
  result->free();
  result->set_undef();
  result->flags |= c_data::PTR;
  result->heap_id = id;
}

// Makes an operand stand for a value that is needed again: `from` stays as it is, also where it is a reference.
void c_machine::s_state::move(c_data* from, c_data* to) {
  if (from->flags & c_data::SEL) from = read(from, 1);  // carried out once, for both cells
  if (from->flags & c_data::ASSOC) throw c_error(err_internal);
  if (from->flags & (c_data::REF | c_data::PTR)) {
    to->free();
    to->set_form(*from);
    to->kind = from->kind;
    to->desc = from->desc;
  } else if (from->segment != c_data::seg_temp) {
    machine->make_ref(to, from);
  } else {
    to->clone(from);
  }
}

void c_machine::s_state::copy(c_data* from, c_data* to) {
  from = read(from, 1);
  to = target(to, 2);
  if (to != from) to->clone(from);
}

void c_machine::s_state::copy_selection(c_data* from, c_data* to) {
  from = target(from, 1);
  to = target(to, 2);
  if (to != from) to->clone_sel(from);
}

void c_machine::s_state::name_variable(c_data* name, c_data* result) {
  c_data* text = read(name, 1);
  text->check_scalar(1);
  text->check_sg(1);
  if (text->value.sg->empty()) throw c_error(err_empty_string, 1);
  const std::string variable = upper(*text->value.sg);
  text->reset_if_tmp(result);
  if (!c_util::is_validname(variable)) throw c_error(err_invalid_name, 1);

  c_exec* exec = top->exec;
  uint64_t address;
  if (!exec->has_var(variable, address)) {
    if (exec->kind == c_exec::kind_routine) {
      // New names of a routine belong to its command.
      c_exec* command = scope_of(*top);
      address = command->has_var(variable, address) ? address : command->add_var(variable);
      address = c_exec::address(unsigned(address), uint32_t(address >> 32) == arch::kind_variable
                                                       ? unsigned(arch::kind_parent) : unsigned(address >> 32));
    } else {
      address = exec->add_var(variable);
    }
  }
  machine->make_ref(result, storage(*top, unsigned(address >> 32)) + uint32_t(address));
}

void c_machine::s_state::number_variable(c_data* number, c_data* result) {
  if (top->exec->cls != c_prog::routine || top->exec->kind != c_exec::kind_routine) throw c_error(err_range, 1);
  c_data* n = read(number, 1);
  n->check_scalar(1);
  const int32_t i = n->cvt_i4_and_reset_if_tmp();
  if (i < 0 || i >= static_cast<c_module*>(top->exec)->max_args) throw c_error(err_range, 1);
  machine->make_ref(result, top->variables + i);
}

// Names the variables of a block after those of the first statement that runs.
void c_machine::s_state::name_common(const t_rcode* pc) {
  c_common* block = session->get_common(pc[2].word0);
  if (!block || block->named) return;
  const c_exec* scope = top->exec->kind == c_exec::kind_main_program ? top->exec->twin : top->exec;
  if (scope->kind == c_exec::kind_execute) scope = scope->link2;
  std::vector<std::string> names;
  for (unsigned i = 0; i < pc[3].word0; ++i) {
    const uint64_t address = c_exec::address(pc[4 + i].word0, pc[4 + i].word1);
    names.push_back(scope->variable_table.name(address));
  }
  block->names = std::move(names);
  block->named = true;
}

void c_machine::s_state::name_sysvar(const std::string& name, c_data* result) {
  unsigned i;
  if (!session->sysvar_names.has(name, &i)) throw c_error(err_no_sysvar, "!" + name);
  c_data* v = &session->sysvars[i];
  if (name == "STIME") {
    const time_t t = time(nullptr);
    char text[32];
    strftime(text, sizeof text, "%e-%b-%Y %H:%M:%S.00", localtime(&t));
    const uint8_t access = v->access;
    v->access = 0;
    v->set_sg(text);
    v->access = access;
  }
  machine->make_ref(result, v);
}

// ---- conditions ----

// Whether the jump is taken.
bool c_machine::s_state::condition(c_data* c, int opcode) {
  c_data* v = read(c, 1);
  if (v->is_array()) {
    if (v->nelem() != 1) throw c_error(err_scalar_required, 1);
    temporaries[1].array_to_scalar(v);
    v->reset_if_tmp();
    v = &temporaries[1];
  }
  if (!v->is_scalar()) throw c_error(err_undefined, 1);
  const bool jump = opcode == op_jump_false ? v->is_false(top->options & c_exec::logical_predicate)
                                            : v->is_zero() == (opcode == op_jump_zero);
  if (v->flags & c_data::ALLOC) v->reset_if_tmp();
  if (v == &temporaries[1]) v->reset();
  return jump;
}

bool c_machine::s_state::case_differs(c_data* selector, c_data* value) {
  selector = read(selector, 1);
  value = read(value, 2);
  // The selector serves every branch, but the operator would use up a temporary.
  struct s_keep {
    c_data* cell;
    uint8_t segment;
    explicit s_keep(c_data* c) : cell(c), segment(c->segment) { c->segment = c_data::seg_local; }
    ~s_keep() { cell->segment = segment; }
  } keep(selector);
  if (are_texts(selector, value)) return differ(selector, value);
  const int array = selector->is_array() ? 1 : 2;  // in case that one of them is
  c_data* result = &temporaries[0];
  machine->bin_minor_ne(selector, value, result);
  if (result->is_array()) {
    const bool one = result->nelem() == 1;
    const bool first = *result->elems<uint8_t>();
    result->reset();
    if (!one) throw c_error(err_scalar_required, array);
    return first;
  }
  return result->value.u1;
}

// ---- subscripts, tags and structures ----

// Collects the cells of the operand units of an instruction in their order.
void c_machine::s_state::access(const t_rcode* pc) {
  const auto& layout = opcode::ms_ops[pc->word0];
  const int length = pc->length;
  c_data* few[16];
  std::vector<c_data*> many;
  c_data** ops = few;
  if (length > 16) {
    many.resize(length);
    ops = many.data();
  }
  int n = 0;
  for (int i = 0; i < layout.n_fixed; ++i) ops[n++] = cell(pc[2 + i]);
  if (layout.count_place) {
    const t_rcode* u = pc + layout.count_place + 1;
    const t_rcode* const end = u + pc[layout.count_place].word0;
    switch (pc->word0) {
      case op_struct_named_tags: case op_struct_anon:  // kind, name, value
        for (; u < end; u += 3) ops[n++] = cell(u[2]);
        break;
      case op_sel_sub: case op_rsub: case op_lsub:  // first the kinds of the subscripts
        for (u += pc[layout.count_place - 1].word0; u < end; ++u) ops[n++] = cell(*u);
        break;
      default:
        for (; u < end; ++u) ops[n++] = cell(*u);
    }
  }
  if (layout.has_trailing) ops[n++] = cell(pc[length - 1]);
  top->pc = pc;
  machine->access_op(pc, ops, n);
}

// {tags} with plain scalars of the types that the fields of the structure have that the instruction has made before.
// False: another case.
bool c_machine::s_state::construct_again(const t_rcode* pc) {
  const uint64_t id = pc[2].cache;
  if (!id) return false;
  const c_struct_desc& layout = *c_data::ms_strucs->values[id];
  c_data* const result = follow(cell(pc[pc->length - 1]));
  const size_t n = pc[3].word0 / 3;  // kind, name, value
  const c_data* values[16];
  if (result->is_meta() || result->access || n != layout.fields.size() || n > std::size(values)) return false;
  for (size_t i = 0; i < n; ++i) {
    const c_data* const v = values[i] = follow(cell(pc[4 + 3 * i + 2]));
    if (v->flags != c_data::SCALAR || v == result || !layout.fields[i].takes(v)) return false;
  }
  result->create_struct(unsigned(id));
  char* const element = result->elems<char>();
  for (size_t i = 0; i < n; ++i)
    store_plain(element + layout.fields[i].offset, &values[i]->value, c_data::ms_types[values[i]->type].size);
  return true;
}

// ---- FOR loops ----

namespace {

template <class F>
decltype(auto) with_real(c_data::e_type t, F&& f) {
  switch (t) {
    case c_data::BYTE: return f(uint8_t());
    case c_data::SBYTE: return f(int8_t());
    case c_data::UINT: return f(uint16_t());
    case c_data::INT: return f(int16_t());
    case c_data::ULONG: return f(uint32_t());
    case c_data::LONG: return f(int32_t());
    case c_data::FLOAT: return f(float());
    case c_data::DOUBLE: return f(double());
    case c_data::ULONG64: return f(uint64_t());
    default: return f(int64_t());
  }
}

template <class T> T& as(c_data* c) { return reinterpret_cast<T&>(c->value); }

void convert(c_data* c, c_data::e_type t) {
  if (c->type == t) return;
  c_data::u_value v{};
  c_data::cvt(c->type, 0, c->data(), t, 0, &v);
  c->free();
  c->set_form(t, c_data::SCALAR);
  c->value = v;
}

// Whether a number lies below (-1) or above (1) all that an integer type holds. Its fraction does not count.
int beyond(const c_data* c, c_data::e_type t) {
  if (c->type == t) return 0;
  c_data number;
  number.clone(c);
  if (number.type > c_data::LONG64) convert(&number, c_data::DOUBLE);
  const long double whole =
      with_real(number.type, [&](auto e) { return std::trunc((long double)as<decltype(e)>(&number)); });
  return with_real(t, [&](auto e) {
    using limits = std::numeric_limits<decltype(e)>;
    if (!limits::is_integer) return 0;
    return whole < limits::lowest() ? -1 : whole > limits::max() ? 1 : 0;
  });
}

std::string text_of(const c_data* from) {
  c_data number, text;
  number.clone(from);
  if (c_data::ms_types[number.type].size == 1) convert(&number, c_data::INT);  // a BYTE would be a letter
  c_data::cvt_to_string(&number, &text);
  return text.value.sg->substr(std::min(text.value.sg->find_first_not_of(' '), text.value.sg->size()));
}

std::string with_article(c_data::e_type t) {
  return (t == c_data::INT || t == c_data::SBYTE ? "an " : "a ") + std::string(c_data::ms_types[t].name);
}

// What keeps a loop with this start from reaching its limit, and which start would do.
std::string end_of(c_data::e_type type, const c_data* limit) {
  const int side = beyond(limit, type);
  const c_data::e_type wider = type == c_data::ULONG || beyond(limit, c_data::LONG) ? c_data::LONG64 : c_data::LONG;
  if (type == c_data::ULONG64 || beyond(limit, wider)) return "";
  const std::string end = with_real(type, [&](auto e) {
    using limits = std::numeric_limits<decltype(e)>;
    return std::to_string(side < 0 ? limits::lowest() : limits::max());
  });
  return ": " + with_article(type) + " ends at " + end + ", begin with " + with_article(wider);
}

// The same for a step that is too long, or becomes 0.
std::string lost_step(c_data::e_type type, const c_data* step) {
  if (beyond(step, type)) return end_of(type, step);
  if (step->is_zero() || !c_data::ms_types[type].is_integer) return "";
  return ": " + with_article(type) + " has no fractions, begin with " + with_article(step->type);
}

}  // namespace

// The variable takes the type of the start value, limit and step are converted to it. The step is kept without its
// sign; the spare half of its value tells the direction. A limit that the variable could only reach by starting
// again at the other end of its type is refused.
bool c_machine::s_state::for_init(const t_rcode* pc) {
  const bool with_step = pc->word0 == op_for_init_step;
  c_data* start = read(cell(pc[2]), 1);
  if (!start->is_scalar()) throw c_error(start->is_array() ? err_scalar_required : err_undefined, 1);
  if (start->type > c_data::LONG64) throw c_error(err_pod_required, 1);
  c_data* variable = target(cell(pc[3]), 2);
  c_data* limit = read(cell(pc[4]), 3);
  limit->check_def(3);
  limit->check_scalar(3);
  c_data* step = nullptr;
  if (with_step) {
    step = read(cell(pc[6]), 5);
    step->check_def(5);
    step->check_scalar(5);
  }
  if (!variable->is_variable()) throw c_error(err_named_variable);
  const c_data::e_type type = start->type;

  // Both may be the variable itself, which has its old value until they are copied.
  c_data* last = cell(pc[5]);
  if (last != limit) last->clone(limit);
  limit->reset_if_tmp(last);
  bool down = false;
  if (with_step) {
    c_data* k = cell(pc[7]);
    if (k != step) k->clone(step);
    if (k->type > c_data::LONG64) convert(k, c_data::DOUBLE);  // which has a sign
    if (k->is_neg()) {
      down = true;
      machine->una_minor_neg(k, k);
    }
    c_data given;
    given.clone(k);
    convert(k, type);
    if (k->is_zero() || beyond(&given, type))
      throw c_error(err_range, machine->get_data_name(variable) + ", step " + (down ? "-" : "") +
                                   text_of(&given) + lost_step(type, &given));
    k->value.word[1] = down;
    step->reset_if_tmp(k);
  }
  const int outside = beyond(last, type);
  if (outside == (down ? -1 : 1))
    throw c_error(err_range,
                  machine->get_data_name(variable) + ", limit " + text_of(last) + end_of(type, last));
  convert(last, type);
  if (variable != start) variable->assign(start);
  // A loop that was left has ended once another one takes its variable.
  for (size_t i = left_loops.size(); i-- > 0 && left_loops[i].frame == index();) {
    if (left_loops[i].variable != variable) continue;
    if (left_loops[i].init != pc) cell(left_loops[i].init[5])->reset();
    left_loops[i] = left_loops.back();
    left_loops.pop();
  }
  const bool runs = !outside && with_real(type, [&](auto e) {
    using T = decltype(e);
    return down ? !(as<T>(variable) < as<T>(last)) : !(as<T>(variable) > as<T>(last));
  });
  if (!runs) {
    last->reset();
    return false;
  }
  loops.push() = {index(), variable, pc, variable->access};
  variable->access |= c_data::FIXED_TYPE | c_data::FIXED_SIZE;
  return true;
}

// Steps the variable. Where the next value would not fit the type the loop ends. One that has ended has no limit, and
// stays ended, whatever has happened to its variable.
bool c_machine::s_state::for_next(const t_rcode* pc) {
  const bool with_step = pc->word0 == op_for_next_step;
  c_data* variable = target(cell(pc[2]), 1);
  c_data* last = cell(pc[3]);
  c_data* k = with_step ? cell(pc[4]) : nullptr;
  if (variable->flags != c_data::SCALAR || variable->type != last->type) {
    if (last->is_defined()) throw c_error(err_invalid_type, 1);
    // It still takes a step, or what fails at the value behind the limit would do so for ever.
    const bool is_number = variable->flags == c_data::SCALAR && variable->type <= c_data::LONG64;
    if (is_number) step(variable, nullptr, k && k->value.word[1] ? op_dec : op_inc);
    return false;
  }
  const bool down = k && k->value.word[1];
  const bool runs = with_real(variable->type, [&](auto e) {
    using T = decltype(e);
    T& v = as<T>(variable);
    const T by = k ? as<T>(k) : T(1);
    if constexpr (std::numeric_limits<T>::is_integer) {
      const bool wraps = down ? __builtin_sub_overflow(v, by, &v) : __builtin_add_overflow(v, by, &v);
      if (wraps) return false;
    } else {
      v = down ? v - by : v + by;
    }
    return down ? v >= as<T>(last) : v <= as<T>(last);
  });
  if (runs) return true;
  last->reset();
  if (loops.belongs_to(index()) && loops.back().variable == variable) end_loop();
  return false;
}

void c_machine::s_state::leave_loop() {
  left_loops.push() = loops.back();
  end_loop();
}

void c_machine::s_state::end_loop() {
  loops.back().variable->access = loops.back().access;
  loops.pop();
}

void c_machine::s_state::leave_loops(const t_rcode* target) {
  while (loops.belongs_to(index())) {
    const t_rcode* init = loops.back().init;
    const t_rcode* exit = init + int(init[init->word0 == op_for_init ? 7 : 9].word0);
    if (target > init && target < exit) return;
    leave_loop();
  }
}

// ---- line markers ----

void c_machine::s_state::interrupt() {
  c_signal::clear_interrupt();
  throw s_stop{s_stop::interrupted};
}

// The mathematical errors since the last report, with the line that has just ended.
void c_machine::s_state::report_math() {
  const bool has_place = top->line && !top->exec->file_name.empty();
  machine->check_math(has_place ? " at " + top->exec->file_name + ":" + std::to_string(top->line) : "", -1, 1, 1);
}

void c_machine::s_state::at_line(t_rcode* pc) {
  if (profile & profile_lines) profile_line(int(pc[2].word0));
  if (c_signal::sigint) interrupt();
  const int number = int(pc[3].word0);
  if (number < 0 || size_t(number) >= session->breakpoints.size()) return;
  c_breakpoint& b = session->breakpoints[number];
  if (!b.in_use || !b.enabled || ++b.hits < b.after) return;
  if (b.once) pc[3].word0 = uint32_t(-1);  // until the next program starts
  throw s_stop{s_stop::at_breakpoint};
}

}  // namespace tq
