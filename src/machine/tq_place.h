// Pending selections of single elements and fields, and the shortest ways to make, read and store them, which the run
// loops take. Those return false for all other cases without having changed anything.
#pragma once
#include "machine/tq_fast.h"

namespace tq {

// A field, or one element of it, to which scalar subscripts and tags lead from a variable with structures: a[i].b.c[k].
struct s_place {
  int32_t element = 0;  // of the variable
  int32_t offset = 0;   // bytes from the element
  uint32_t in = 0;      // the variable's structure
  uint32_t field = 0;
  uint32_t owner = 0;   // the structure that has the field
  bool is_whole = true;

  const c_data& form() const {
    const auto& fields = c_data::ms_strucs->values[owner]->fields;
    if (field >= fields.size()) throw c_error(err_invalid_type);  // the variable has another value, and nobody this one
    return fields[field].proto;
  }
  bool is_single() const { return !is_whole || !form().shape(); }
  bool is_in(const c_data* variable) const { return uint32_t(element) < uint32_t(variable->nelem()); }
  // Bytes from the variable's first element.
  int64_t distance() const { return int64_t(element) * c_data::ms_strucs->values[in]->size + offset; }
  // From a single structure to one of its fields.
  void enter(unsigned structure, unsigned field_of_it) {
    offset += c_data::ms_strucs->values[structure]->field(field_of_it).offset;
    owner = structure;
    field = field_of_it;
    is_whole = true;
  }
};

// Forms of a pending selection, the low bits of `kind`: one or two scalar subscripts of a variable, an s_place, or a
// list of accesses. For a place the value keeps the numbers up to `field`, and the high bits of `kind` its owner.
enum e_selection : uint32_t {
  sel_index = 1, sel_index_2 = 2, sel_field = 3, sel_element = 4, sel_general = 11, sel_form = 0x1f
};

inline bool is_place(const c_data* sel) {
  const uint32_t form = sel->kind & sel_form;
  return form == sel_field || form == sel_element;
}
inline s_place place_of(const c_data* sel) {
  const uint64_t first = sel->value.word[0], second = sel->value.word[1];
  return {int32_t(first), int32_t(second), uint32_t(first >> 32), uint32_t(second >> 32), sel->kind >> 8,
          (sel->kind & sel_form) == sel_field};
}
// Into a selection whose base is there already.
inline void put_place(c_data* sel, const s_place& p) {
  sel->kind |= p.owner << 8 | (p.is_whole ? sel_field : sel_element);
  sel->value.word[0] = uint32_t(p.element) | uint64_t(p.in) << 32;
  sel->value.word[1] = uint32_t(p.offset) | uint64_t(p.field) << 32;
}

// What any pending selection starts from.
s_data_ref selection_base(const c_data* sel);

// The variable that a selection starts from, unless it is a heap variable or stands for something else.
inline c_data* plain_base(const c_data* sel) {
  return sel->kind & c_data::ref_cell && !sel->target->is_meta() ? sel->target : nullptr;
}

inline bool fast_begin_selection(c_data* sel, c_data* base) {
  if (sel->flags & (c_data::ALLOC | c_data::ASSOC)) return false;
  sel->set_form(c_data::UNDEFINED, c_data::UNDEF | c_data::SEL);
  sel->kind = c_data::ref_cell;
  sel->target = base;
  return true;
}
inline bool fast_set_place(c_data* sel, c_data* base, const s_place& p) {
  if (p.owner >> 24 || !fast_begin_selection(sel, base)) return false;
  put_place(sel, p);
  return true;
}

// a[i] of a variable, or of a field with elements of a plain type.
inline bool fast_select(c_data* array, const c_data* index, c_data* result) {
  const int32_t i = index_value(index);
  if (i < 0) return false;
  if (!array->is_meta()) {
    if (!fast_begin_selection(result, array)) return false;
    result->kind |= sel_index;
    result->value.word[0] = uint32_t(i);
    return true;
  }
  c_data* const base = array->flags & c_data::SEL ? plain_base(array) : nullptr;
  if (!base || (array->kind & sel_form) != sel_field) return false;
  s_place p = place_of(array);
  const c_data& f = p.form();
  if (!c_data::ms_types[f.type].is_plain || i >= f.nelem()) return false;
  p.offset += i * c_data::ms_types[f.type].size;
  p.is_whole = false;
  return fast_set_place(result, base, p);
}

// A field of the structure to which variables, scalar subscripts and tags have led, as the instruction remembers it.
inline bool fast_select_field(const arch::t_rcode& unit, c_data* from, c_data* result) {
  s_place p;
  c_data* const base = from->flags & c_data::SEL ? plain_base(from) : from;
  if (!base || base->type != c_data::STRUCT || base->segment == c_data::seg_temp) return false;
  p.in = base->kind;
  uint32_t structure = base->kind;
  if (base == from) {
    if (!base->is_scalar()) return false;
  } else if (is_place(from)) {
    p = place_of(from);
    structure = p.is_single() && p.form().type == c_data::STRUCT ? p.form().kind : 0;
  } else {
    p.element = from->value.sub[0];
    if ((from->kind & sel_form) != sel_index || !p.is_in(base)) return false;
  }
  if (!structure || unit.cache >> 32 != structure) return false;
  p.offset += int32_t(unit.word0);
  p.owner = structure;
  p.field = uint32_t(unit.cache);
  p.is_whole = true;
  return fast_set_place(result, base, p);
}

// Where a single plain value lies that is selected, and its type; null in other cases.
inline char* fast_selected(const c_data* sel, c_data::e_type& type) {
  c_data* const base = is_place(sel) ? plain_base(sel) : nullptr;
  if (!base || base->type != c_data::STRUCT || base->segment == c_data::seg_temp) return nullptr;
  const s_place p = place_of(sel);
  type = p.form().type;
  const bool is_there = base->kind == p.in && p.is_in(base);
  if (!is_there || !p.is_single() || !c_data::ms_types[type].is_plain) return nullptr;
  return static_cast<char*>(base->value.mem.ptr) + p.distance();
}
inline bool fast_load(c_data* sel, c_data* to) {
  c_data::e_type type;
  const char* const at = to->segment == c_data::seg_var && is_free(to) ? fast_selected(sel, type) : nullptr;
  if (!at) return false;
  load_plain(to->value, at, c_data::ms_types[type].size);
  make_scalar(to, type);
  sel->set_undef();
  return true;
}
// An operand: a selected value takes the place of its selection.
[[gnu::noinline]] inline c_data* settle_selection(c_data* sel) {
  c_data::e_type type;
  if (const char* const at = fast_selected(sel, type)) {
    sel->set_undef();
    load_plain(sel->value, at, c_data::ms_types[type].size);
    make_scalar(sel, type);
  }
  return sel;
}
inline c_data* settled(c_data* operand) {
  return operand->flags & c_data::SEL ? settle_selection(operand) : follow(operand);
}
inline bool fast_store(const c_data* value, c_data* sel) {
  c_data::e_type type;
  char* const at = fast_selected(sel, type);
  if (!at || form(value) != scalar_of(type) || !is_open(sel->target)) return false;
  store_plain(at, &value->value, c_data::ms_types[type].size);
  sel->set_undef();
  return true;
}

}  // namespace tq
