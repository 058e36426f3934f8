// Operators on plain scalars of the commonest types, inlined into the run loops. Each gives exactly what the general
// operator gives, or declines by returning false (relations: -1) without having changed anything.
#pragma once
#include <bit>
#include <limits>
#include "core/tq_data.h"
#include "machine/tq_machine.h"

namespace tq {

// The low half of a header: a scalar of type t that owns nothing and stands for nothing else.
constexpr uint32_t scalar_of(c_data::e_type t) { return t | c_data::SCALAR << 8; }
inline uint32_t form(const c_data* c) { return c->header & 0xffff; }

// Whether a scalar may be written over the cell at once: it owns nothing, refers to nothing and has no marks.
inline bool is_free(const c_data* c) {
  constexpr uint32_t busy = 0xff000000u | uint32_t(0xff & ~(c_data::UNDEF | c_data::SCALAR)) << 8;
  return !(c->header & busy);
}
inline void make_scalar(c_data* c, c_data::e_type t) { c->header = (c->header & 0x00ff0000u) | scalar_of(t); }

// Plain values are written and read as whole words: a wider read after a narrow write makes the processor wait.
inline bool put(c_data* d, c_data::e_type t, uint64_t word) {
  make_scalar(d, t);
  d->value.word[0] = word;
  return true;
}
inline bool put(c_data* d, int32_t v) { return put(d, c_data::LONG, uint32_t(v)); }
inline bool put(c_data* d, int16_t v) { return put(d, c_data::INT, uint16_t(v)); }
inline bool put(c_data* d, uint8_t v) { return put(d, c_data::BYTE, v); }
inline bool put(c_data* d, float v) { return put(d, c_data::FLOAT, std::bit_cast<uint32_t>(v)); }
inline bool put(c_data* d, double v) { return put(d, c_data::DOUBLE, std::bit_cast<uint64_t>(v)); }

// Copies the value of a plain scalar, not its marks and place.
inline void put(c_data* d, const c_data* from) {
  d->set_form(*from);
  d->value.word[0] = from->value.word[0];
  if (from->type == c_data::DCOMPLEX) d->value.word[1] = from->value.word[1];
}

template <int Op, class T>
inline bool compare(T a, T b) {
  if constexpr (Op == op_eq) return a == b;
  else if constexpr (Op == op_ne) return a != b;
  else if constexpr (Op == op_ge) return a >= b;
  else if constexpr (Op == op_gt) return a > b;
  else if constexpr (Op == op_le) return a <= b;
  else return a < b;
}

// Both operands have the type of the result. Integers wrap; divisors that need care are declined.
template <int Op, class T>
inline bool compute(T a, T b, c_data* d) {
  if constexpr (Op >= op_eq && Op <= op_lt) return put(d, uint8_t(compare<Op>(a, b)));
  else if constexpr (std::numeric_limits<T>::is_integer) {
    if constexpr (Op == op_div || Op == op_mod) {
      if (b == 0 || b == -1) return false;
      return put(d, T(Op == op_div ? a / b : a % b));
    }
    else if constexpr (Op == op_add) return put(d, T(uint32_t(a) + uint32_t(b)));
    else if constexpr (Op == op_sub) return put(d, T(uint32_t(a) - uint32_t(b)));
    else if constexpr (Op == op_mul) return put(d, T(uint32_t(a) * uint32_t(b)));
    else if constexpr (Op == op_min) return put(d, a < b ? a : b);
    else if constexpr (Op == op_max) return put(d, a > b ? a : b);
    else return false;
  }
  else if constexpr (Op == op_add) return put(d, T(a + b));
  else if constexpr (Op == op_sub) return put(d, T(a - b));
  else if constexpr (Op == op_mul) return put(d, T(a * b));
  else if constexpr (Op == op_div) return put(d, T(a / b));
  else if constexpr (Op == op_min) return put(d, a < b ? a : b);
  else if constexpr (Op == op_max) return put(d, a > b ? a : b);
  else return false;
}

template <int Op>
[[gnu::always_inline]] inline bool fast_binary(const c_data* l, const c_data* r, c_data* d) {
  constexpr uint32_t f8 = scalar_of(c_data::DOUBLE), i4 = scalar_of(c_data::LONG), i2 = scalar_of(c_data::INT),
                     f4 = scalar_of(c_data::FLOAT);
  if (!is_free(d)) return false;
  const uint32_t a = form(l), b = form(r);
  if (a == i4) {
    if (b == i4) return compute<Op>(l->value.i4, r->value.i4, d);
    if (b == i2) return compute<Op>(l->value.i4, int32_t(r->value.i2), d);
    if (b == f8) return compute<Op>(double(l->value.i4), r->value.f8, d);
  } else if (a == f8) {
    if (b == f8) return compute<Op>(l->value.f8, r->value.f8, d);
    if (b == i4) return compute<Op>(l->value.f8, double(r->value.i4), d);
    if (b == i2) return compute<Op>(l->value.f8, double(r->value.i2), d);
    if (b == f4) return compute<Op>(l->value.f8, double(r->value.f4), d);
  } else if (a == i2) {
    if (b == i2) return compute<Op>(l->value.i2, r->value.i2, d);
    if (b == i4) return compute<Op>(int32_t(l->value.i2), r->value.i4, d);
    if (b == f8) return compute<Op>(double(l->value.i2), r->value.f8, d);
  } else if (a == f4) {
    if (b == f4) return compute<Op>(l->value.f4, r->value.f4, d);
    if (b == f8) return compute<Op>(double(l->value.f4), r->value.f8, d);
  }
  return false;
}

// 0 or 1, or -1 when the operands are of other kinds.
template <int Op>
[[gnu::always_inline]] inline int fast_compare(const c_data* l, const c_data* r) {
  constexpr uint32_t f8 = scalar_of(c_data::DOUBLE), i4 = scalar_of(c_data::LONG), i2 = scalar_of(c_data::INT),
                     f4 = scalar_of(c_data::FLOAT);
  const uint32_t a = form(l), b = form(r);
  if (a == i4) {
    if (b == i4) return compare<Op>(l->value.i4, r->value.i4);
    if (b == i2) return compare<Op>(l->value.i4, int32_t(r->value.i2));
    if (b == f8) return compare<Op>(double(l->value.i4), r->value.f8);
  } else if (a == f8) {
    if (b == f8) return compare<Op>(l->value.f8, r->value.f8);
    if (b == i4) return compare<Op>(l->value.f8, double(r->value.i4));
    if (b == i2) return compare<Op>(l->value.f8, double(r->value.i2));
  } else if (a == i2) {
    if (b == i2) return compare<Op>(l->value.i2, r->value.i2);
    if (b == i4) return compare<Op>(int32_t(l->value.i2), r->value.i4);
  } else if (a == f4 && b == f4) {
    return compare<Op>(l->value.f4, r->value.f4);
  }
  return -1;
}

// Follows a reference to another cell, as parameters are; other forms are left as they are.
inline c_data* follow(c_data* c) {
  if ((c->flags & c_data::REF) && c->kind == c_data::ref_cell && c->segment != c_data::seg_temp) return c->target;
  return c;
}

// Whether parts of the variable may be stored into: it is one, and has no marks.
inline bool is_open(const c_data* v) {
  return !v->access && v->segment != c_data::seg_temp && v->segment != c_data::seg_const;
}

inline unsigned element_size(const c_data* array) { return c_data::ms_types[array->type].size; }

// *pointer, whose heap variable is looked up when it is used.
inline bool fast_deref(const c_data* pointer, c_data* result) {
  if (form(pointer) != scalar_of(c_data::POINTER) || !pointer->value.pt.id || !is_free(result)) return false;
  result->set_form(c_data::UNDEFINED, c_data::UNDEF | c_data::PTR);
  result->kind = 0;
  result->heap_id = uint32_t(pointer->value.pt.id);
  return true;
}

// The value of an index of a common kind, or -1.
inline int32_t index_value(const c_data* index) {
  if (form(index) == scalar_of(c_data::LONG)) return index->value.i4;
  if (form(index) == scalar_of(c_data::INT)) return index->value.i2;
  return form(index) == scalar_of(c_data::BYTE) ? index->value.u1 : -1;
}

inline bool has_plain_elements(const c_data* array) {
  return array->flags == (c_data::ARRAY | c_data::ALLOC) && array->type <= c_data::DCOMPLEX;
}

// The place that one or two scalar subscripts name in an array of plain elements, or -1: out of range, or another case.
inline int32_t fast_place(const c_data* array, const c_data* index) {
  if (!has_plain_elements(array)) return -1;
  const int32_t i = index_value(index);
  return uint32_t(i) < uint32_t(array->desc->nelem) ? i : -1;
}
inline int32_t fast_place(const c_data* array, const c_data* column, const c_data* row) {
  if (!has_plain_elements(array) || array->desc->ndim != 2) return -1;
  const c_array_desc& d = *array->desc;
  const int32_t i = index_value(column), j = index_value(row);
  return uint32_t(i) < uint32_t(d.extent(0)) && uint32_t(j) < uint32_t(d.extent(1)) ? i + j * d.extent(0) : -1;
}

// result = the element at this place
inline bool fast_read(const c_data* array, int32_t i, c_data* result) {
  if (i < 0 || !is_free(result)) return false;
  const unsigned size = element_size(array);
  load_plain(result->value, static_cast<const char*>(array->value.mem.ptr) + size_t(i) * size, size);
  make_scalar(result, array->type);
  return true;
}

// the element at this place = value
inline bool fast_write(c_data* array, int32_t i, const c_data* value) {
  if (i < 0 || !is_open(array) || form(value) != scalar_of(array->type)) return false;
  const unsigned size = element_size(array);
  store_plain(static_cast<char*>(array->value.mem.ptr) + size_t(i) * size, &value->value, size);
  return true;
}

// The unit in which a tag instruction remembers the last field that it has found: one of a structure, one of an object.
inline const arch::t_rcode& field_unit(const arch::t_rcode* pc, const c_data* base) {
  return pc[base->type == c_data::OBJREF ? 5 : 4];
}

// The place of the value that such a unit means in this structure, or null: another case. The form and the offset of the
// field stand beside the structure's id.
inline char* fast_field(const arch::t_rcode& field, const c_data* structure) {
  const bool is_there = structure->type == c_data::STRUCT && structure->flags == (c_data::SCALAR | c_data::ALLOC) &&
                        structure->kind == field.cache >> 32 && field.word1 && structure->segment != c_data::seg_temp;
  return is_there ? static_cast<char*>(structure->value.mem.ptr) + field.word0 : nullptr;
}
inline bool fast_get(const arch::t_rcode& field, const c_data* structure, c_data* result) {
  const char* const at = fast_field(field, structure);
  if (!at || !is_free(result)) return false;
  const auto type = c_data::e_type(field.word1 & 0xff);
  load_plain(result->value, at, c_data::ms_types[type].size);
  make_scalar(result, type);
  return true;
}
inline bool fast_set(const arch::t_rcode& field, const c_data* structure, const c_data* value) {
  char* const at = fast_field(field, structure);
  if (!at || !is_open(structure) || form(value) != field.word1) return false;
  store_plain(at, &value->value, c_data::ms_types[value->type].size);
  return true;
}

}  // namespace tq
