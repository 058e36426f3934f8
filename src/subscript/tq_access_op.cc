// The machine's instructions for subscripts and tags: reads, stores and pending selections.
#include <algorithm>
#include "machine/tq_fast.h"
#include "subscript/tq_access.h"

namespace tq {

namespace {

// One instruction at work. Its operands are followed when they are needed.
class c_instruction {
public:
  c_instruction(c_machine* machine, const arch::t_rcode* pc, c_data** ops, int n)
      : m_machine(machine), m_access(machine), m_pc(pc), m_ops(ops), m_n(n) {}

  void read(int form);
  void store(int form);
  void select(int form);
  void separate();
  void get_tag();
  void set_tag();
  void select_tag();
  void last_index();
  void concat();
  void enclose();

private:
  int last() const { return m_n - 1; }
  c_data* value(int i) {
    if (m_ops[i]->is_meta()) m_ops[i] = m_machine->un_meta(m_ops[i], i + 1);
    return m_ops[i];
  }
  // Also lets views of files pass.
  c_data* base() {
    if (m_ops[0]->is_meta()) m_ops[0] = m_machine->un_ref_ptr_sel(m_ops[0], 1);
    return m_ops[0];
  }
  c_data* target(int i) {
    if (m_ops[i]->is_meta()) m_ops[i] = m_machine->un_ref_ptr(m_ops[i], i + 1);
    return m_ops[i];
  }
  unsigned level() const;  // of brackets that the operands have come out of
  bool is_scalar_access(int form);
  void fill(t_subscripts& subs, int form, bool keep);
  void release(int from, const c_data* keep) {
    for (int i = from; i < last(); ++i) m_ops[i]->reset_if_tmp(keep);
  }
  int32_t tag_value();  // of a tag given by its number
  bool is_form_enough() const;
  bool select_element_of_field(int form);

  c_machine* m_machine;
  c_access m_access;
  const arch::t_rcode* m_pc;
  c_data** m_ops;
  int m_n;
};

// ---- subscripts of an instruction, given as that of its selecting form ----

// Whether all subscripts are scalars; follows them if they may be.
bool c_instruction::is_scalar_access(int form) {
  if (form != op_sel_1 && form != op_sel_2 && form != op_sel_vals) return false;
  bool scalars = true;
  for (int i = 1; i < last(); ++i) scalars &= value(i)->is_scalar();
  return scalars;
}

void c_instruction::fill(t_subscripts& subs, int form, bool keep) {
  int next = 1;
  const auto add = [&](int kind) {
    c_subscript& s = subs.emplace_back();
    if (kind == 0) return;
    c_data* first = value(next++);
    if (kind == 1) return s.set_value(first, keep || first == m_ops[0]);  // i[i] = v changes the list on the way
    c_data* hi = kind == 3 || kind == 5 ? value(next++) : nullptr;
    c_data* step = kind >= 4 ? value(next++) : nullptr;
    s.set_range(first, hi, step);
  };
  switch (form) {
    case op_sel_sub:
      for (unsigned i = 0; i < m_pc[3].word0; ++i) add(m_pc[5 + i].word0);
      break;
    case op_sel_level:
      for (unsigned i = 0; i < m_pc[3].word0; ++i) add(0);
      break;
    case op_sel_lo: case op_sel_lohi: case op_sel_lostep: case op_sel_lohistep:
      add(form - op_sel_lo + 2);
      break;
    case op_sel_star_i: add(0); add(1); break;
    case op_sel_i_star: add(1); add(0); break;
    default:
      while (next < last()) add(1);
  }
}

using t_indices = boost::container::small_vector<int32_t, 8>;

static t_indices indices(c_data** ops, int n) {
  t_indices sub(n);
  for (int k = 0; k < n; ++k) sub[k] = ops[k]->cvt_i4();
  return sub;
}

void c_instruction::read(int form) {
  c_data* array = base();
  // First of all, as a call of an unknown function looks like this, whatever its arguments.
  if (!array->is_defined() && !(array->flags & c_data::ASSOC)) throw c_error(err_undefined, array);
  if (is_scalar_access(form) && !(array->flags & c_data::ASSOC)) {
    const t_indices sub = indices(m_ops + 1, m_n - 2);
    c_data* result = target(last());
    c_access::read_element(array, c_access::element(array, unsigned(sub.size()), sub.data()), result);
    return release(0, result);
  }
  t_subscripts subs;
  fill(subs, form, false);
  c_data* result = target(last());
  const bool aside = std::find(m_ops, m_ops + last(), result) != m_ops + last();
  build(result, aside, [&](c_data* r) { m_access.read(array, subs, r); });
  release(0, result);
}

void c_instruction::store(int form) {
  c_data* array = target(0);
  const bool scalars = is_scalar_access(form);
  c_data* source = value(last());
  if (scalars && source->nelem() == 1 && !(array->flags & c_data::ASSOC)) {
    const t_indices sub = indices(m_ops + 1, m_n - 2);
    c_access::check_target(array);
    unsigned char* const element = c_access::element(array, unsigned(sub.size()), sub.data());
    c_access::store_element({array->type, array->kind, element}, source);
  } else {
    t_subscripts subs;
    fill(subs, form, false);
    m_access.store(array, subs, source);
  }
  release(1, array);
  source->reset_if_tmp(array);
}

// ---- pending selections ----

// s.tag[k] and the like: scalar subscripts after a tag.
bool c_instruction::select_element_of_field(int form) {
  c_data* const field = m_ops[0];
  if ((field->kind & sel_form) != sel_field || !is_scalar_access(form)) return false;
  s_place place = place_of(field);
  const t_indices sub = indices(m_ops + 1, m_n - 2);
  const int64_t k = c_access::number(&place.form(), unsigned(sub.size()), sub.data());
  if (k < 0) return false;
  place.offset += int32_t(k * place.form().get_elem_gen());
  place.is_whole = false;
  release(1, field);
  set_place(m_ops[last()], selection_base(field), place);
  return true;
}

void c_instruction::select(int form) {
  c_data* array = m_ops[0];
  c_data* result = m_ops[last()];
  t_list list;
  if (array->flags & c_data::SEL) {
    if (select_element_of_field(form)) return;
    list = m_access.take_list(array);
  } else {
    s_data_ref r;
    m_machine->make_ref(r, array);
    if (form != op_sel_vals && is_scalar_access(form)) {
      const t_indices sub = indices(m_ops + 1, m_n - 2);
      release(1, nullptr);
      return result->set_sel_sub(int(sub.size()), r, sub[0], sub.size() == 2 ? sub[1] : 0);
    }
    list = m_access.start_list(r);
  }
  fill(list->add(c_select::subscripts).subs, form, true);
  release(1, array);
  result->set_sel_gen(list.release());
}

void c_instruction::separate() {
  if (!(m_ops[0]->flags & c_data::SEL)) return;
  t_list list = m_access.take_list(m_ops[0]);
  list->add(c_select::separator);
  m_ops[0]->set_sel_gen(list.release());
}

// ---- tags ----

int32_t c_instruction::tag_value() {
  if (m_n < 3) return 0;  // by name
  c_data* v = value(1);
  v->check_scalar(2);
  return v->cvt_i4();
}

// Whether the value goes to a function that asks for its type and shape only, as in N_ELEMENTS(s.tag).
bool c_instruction::is_form_enough() const {
  const arch::t_rcode* const next = m_pc + m_pc->length;
  const c_data* const value = m_ops[last()];
  return value->segment == c_data::seg_temp && next->word0 == op_call_sys_fun &&
         static_cast<const c_sys_call*>(next[2].routine)->form_only && next[4].word0 > 0 &&
         m_machine->operand(next[5]) == value;
}

void c_instruction::get_tag() {
  c_data* v = value(0);
  c_data* data = m_access.structure(v);
  const unsigned field = m_access.field(m_pc, data->kind, v != data, tag_value());
  c_data* result = target(last());
  const auto read = is_form_enough() ? c_access::read_form : c_access::read_field;
  build(result, result == v || result == data, [&](c_data* r) { read(data, field, r); });
  release(0, result);
}

void c_instruction::set_tag() {
  c_data* v = target(0);
  if (v->flags & c_data::ASSOC) throw c_error(err_assoc_not_allowed, 1);
  c_data* data = m_access.structure(v);
  const unsigned field = m_access.field(m_pc, data->kind, v != data, tag_value());
  c_data* source = value(last());
  c_access::store_field(data, field, source);
  release(1, v);
  source->reset_if_tmp(v);
}

void c_instruction::select_tag() {
  c_data* result = m_ops[last()];
  const int32_t index = tag_value();
  s_place place;
  if (m_ops[0]->flags & c_data::SEL) {
    if (const unsigned sid = m_access.single_structure(m_ops[0], place)) {
      place.enter(sid, m_access.field(m_pc, sid, false, index));
      return set_place(result, selection_base(m_ops[0]), place);
    }
    t_list list = m_access.take_list(m_ops[0]);
    // Behind a reference to an object lies a class that is known only when the access is carried out.
    if (list->type == c_data::STRUCT) list->add_tag(list->sid, m_access.field(m_pc, list->sid, false, index));
    else if (list->type == c_data::OBJREF || list->type == c_data::UNDEFINED) list->add_tag(m_pc, index);
    else throw c_error(err_struct_required, 1);
    return result->set_sel_gen(list.release());
  }
  s_data_ref r;
  m_machine->make_ref(r, m_ops[0]);
  c_data* v = m_access.base(r);
  if (v->flags & c_data::ASSOC) throw c_error(err_assoc_not_allowed, 1);
  const c_data* data = m_access.structure(v);
  const unsigned field = m_access.field(m_pc, data->kind, v != data, index);
  if (data->is_scalar()) {
    place.in = data->kind;
    place.enter(data->kind, field);
    return set_place(result, r, place);
  }
  t_list list = m_access.start_list(r);
  list->add_tag(data->kind, field);
  result->set_sel_gen(list.release());
}

// ---- the rest ----

// The base is only looked at, through copies of what stands for it: the subscript that asks comes next.
void c_instruction::last_index() {
  const auto index = [dimension = m_pc[3].word0](const c_view& view) {
    if (view.is_single()) throw c_error(err_array_required, 1);
    if (dimension > view.shape().size()) throw c_error(err_range, 1);
    return (dimension ? view.shape()[dimension - 1] : view.nelem()) - 1;
  };
  c_data copy;
  if (m_ops[0]->is_meta()) copy.clone(m_ops[0]);
  const int32_t last_one = copy.flags & c_data::SEL
                               ? index(m_access.view(*m_access.take_list(&copy)))
                               : index(c_view(copy.is_meta() ? m_machine->un_ref_ptr(&copy, 1) : m_ops[0]));
  target(last())->set_i4(last_one);
}

// What brackets have just made remembers their level.
static unsigned level_of(const c_data* v) {
  if (v->flags & c_data::REF) return v->kind == c_data::ref_enclosed ? v->value.u4 : 0;
  return v->is_array() ? v->desc->cc : 0;
}

// The least one counts. That of a single operand is lost when it goes to another cell.
unsigned c_instruction::level() const {
  if (last() == 1 && m_ops[0] != m_ops[1]) return 0;
  unsigned least = level_of(m_ops[0]);
  for (int i = 1; i < last(); ++i) least = std::min(least, level_of(m_ops[i]));
  return least;
}

void c_instruction::concat() {
  const unsigned from = level();
  for (int i = 0; i < last(); ++i) value(i);
  c_data* result = target(last());
  m_machine->concat(last(), m_ops, from, result);
  release(0, result);
}

// An array that is a variable goes as a reference to the outer brackets, which come before anything can change it.
void c_instruction::enclose() {
  const unsigned from = level();
  c_data *const x = value(0), *const result = m_ops[1];
  if (!x->is_array() || x->segment == c_data::seg_temp) return concat();
  result->new_pref(x);
  result->kind = c_data::ref_enclosed;
  result->value.u4 = from + 1;
}

}  // namespace

void c_machine::access_op(const arch::t_rcode* pc, c_data** ops, int n_ops) {
  c_instruction instruction(this, pc, ops, n_ops);
  const int op = int(pc->word0);
  switch (op) {
    case op_struct_named: case op_struct_named_tags: case op_struct_anon:
      return construct(this, pc, ops, n_ops);
    case op_sel_sep: return instruction.separate();
    case op_sel_tag_name: case op_sel_tag_index: return instruction.select_tag();
    case op_get_tag_name: case op_get_tag_index: return instruction.get_tag();
    case op_set_tag_name: case op_set_tag_index: return instruction.set_tag();
    case op_concat: return instruction.concat();
    case op_enclose: return instruction.enclose();
    case op_last_index: return instruction.last_index();
  }
  // Selecting, reading and storing forms have the same operands.
  if (op >= op_lsub) instruction.store(op - op_lsub + op_sel_sub);
  else if (op >= op_rsub) instruction.read(op - op_rsub + op_sel_sub);
  else instruction.select(op);
}

}  // namespace tq
