// What operations ask of a cell before they use it: checks of its form and type with their errors, and its
// truth.
#include "core/tq_data.h"

namespace tq {

// ---- checks ----

// An undefined cell is reported as such, whatever was asked for.
template <class W>
[[noreturn]] static void refuse(const c_data* v, e_errno code, W whom) {
  // whom is either an argument's position or the cell itself; its type selects the matching
  // constructor of c_error.
  throw c_error(v->type == c_data::UNDEFINED ? err_undefined : code, whom);
}

void c_data::check_def(int position) const {
  if (type == UNDEFINED || is_meta()) throw c_error(err_undefined, position);
}
void c_data::check_def() const {
  if (type == UNDEFINED || is_meta()) throw c_error(err_undefined, this);
}
void c_data::check_num(int position) const {
  if (!ms_types[type].is_numeric) refuse(this, err_numeric_required, position);
}
void c_data::check_numstr(int position) const {
  if (!ms_types[type].is_numstr) refuse(this, err_numstr_required, position);
}
void c_data::check_pod(int position) const {
  if (!ms_types[type].is_real) refuse(this, err_pod_required, position);
}
int c_data::check_var(int position) const {
  if (!is_variable()) throw c_error(err_named_variable, position);
  return 1;
}
void c_data::check_pt(int position) const {
  if (type != POINTER) refuse(this, err_pointer_required, position);
}
void c_data::check_ob(int position) const {
  if (type != OBJREF) refuse(this, err_object_required, position);
}
void c_data::check_array(int position) const {
  if (!is_array()) refuse(this, err_array_required, position);
}
void c_data::check_sg(int position) const {
  if (type != STRING) refuse(this, err_string_required, position);
}
void c_data::check_sg() const {
  if (type != STRING) refuse(this, err_string_required, this);
}
void c_data::check_scalar(int position) const {
  if (!is_scalar()) refuse(this, err_scalar_required, position);
}
void c_data::check_scalar() const {
  if (!is_scalar()) refuse(this, err_scalar_required, this);
}
void c_data::check_st() const {
  if (type != STRUCT) refuse(this, err_struct_required, this);
}
void c_data::check_type(e_type t) const {
  if (type != t) throw c_error(err_invalid_type, this);
}
// A cell that is no array counts as having 0 dimensions: with n = 2 a scalar gives
// err_too_few_subscripts, with n = 0 it passes.
void c_data::check_ndim(unsigned n, int position) const {
  const unsigned has = is_array() ? desc->ndim : 0;
  if (has > n) throw c_error(err_too_many_subscripts, position);
  if (has < n) throw c_error(err_too_few_subscripts, position);
}
void c_data::check_size(int n, int position) const {
  // Has to come first: the next line reads desc, which is null in a cell that is no array.
  if (!is_array()) refuse(this, err_array_required, position);
  if (desc->nelem != n) throw c_error(err_size_mismatch, position);
}
void c_data::check_size_one(int position) const {
  if (nelem() != 1) refuse(this, err_size_mismatch, position);
}
void c_data::check_size_one() const {
  if (nelem() != 1) refuse(this, err_size_mismatch, this);
}

void c_data::check_misc_marked(e_type t, const c_array_desc* d) const {
  if (access & READ_ONLY) throw c_error(err_fixed_value, this);
  if (access & FIXED_TYPE && type != t) throw c_error(err_fixed_type, this);
  // Only array against scalar is compared. A null d, meaning a scalar, throws for an array cell,
  // while two arrays of different extents pass here.
  if (access & FIXED_SIZE && is_array() != (d != nullptr)) throw c_error(err_fixed_size, this);
}

// ---- element addresses ----

static int64_t elem_index(const c_array_desc* d, unsigned n, const int* sub) {
  int64_t index = 0;
  for (unsigned k = 0; k < n; ++k) {
    // Each subscript is weighted with its dimension's factor: factors 1 and 4 with subscripts 2
    // and 1 give 2*1 + 1*4 = 6. The product is formed in 64 bits because int could overflow.
    // Subscripts beyond the array's dimensions must be 0, and dimensions without a subscript count
    // as 0.
    if (k < d->ndim) index += int64_t(sub[k]) * d->fac(k);
    else if (sub[k] != 0) throw c_error(err_range);
  }
  return index;
}

// For arrays only, as desc is read without a test. Index 6 of DOUBLE elements lies 48 bytes behind
// the start.
void* c_data::addr(unsigned n, const int* sub) const {
  return static_cast<char*>(value.mem.ptr) + elem_index(desc, n, sub) * ms_types[type].size;
}

// ---- truth ----

bool c_data::key_set(const c_data* v) {
  if (!v || v->type == UNDEFINED || !v->is_defined()) return false;
  // An array is set whatever its elements hold. It must be tested first, since is_zero() reads the
  // scalar members of value.
  return v->is_array() || !v->is_zero();
}

bool c_data::is_zero() const {
  switch (type) {
    case BYTE: case SBYTE: return value.u1 == 0;
    case UINT: case INT: return value.u2 == 0;
    // A pointer or object reference is zero when its heap id is 0, the null reference.
    case ULONG: case LONG: case POINTER: case OBJREF: return value.u4 == 0;
    // Compared as a number, not by its bits: -0.0 is zero and NaN is not.
    case FLOAT: return value.f4 == 0;
    case DOUBLE: return value.f8 == 0;
    case ULONG64: case LONG64: return value.u8 == 0;
    case COMPLEX: return value.c4[0] == 0 && value.c4[1] == 0;
    case DCOMPLEX: return value.c8[0] == 0 && value.c8[1] == 0;
    case STRING: return value.sg->empty();
    case STRUCT: return false;
    case UNDEFINED: break;
  }
  throw c_error(err_invalid_type, 0);
}

bool c_data::is_false(int logical_predicate) const {
  // Integers go by their lowest bit unless logical_predicate is set: 2 is false and 3 is true, but
  // with the predicate 2 is true as well. Other types are false when they are zero.
  if (ms_types[type].is_integer && !logical_predicate) return !(value.u1 & 1);
  return is_zero();
}

// Neither -0.0 nor NaN is negative. Unsigned types answer false, while types without an order
// against zero, such as complex numbers and strings, throw.
bool c_data::is_neg() const {
  switch (type) {
    case SBYTE: return value.i1 < 0;
    case INT: return value.i2 < 0;
    case LONG: return value.i4 < 0;
    case LONG64: return value.i8 < 0;
    case FLOAT: return value.f4 < 0;
    case DOUBLE: return value.f8 < 0;
    case BYTE: case UINT: case ULONG: case ULONG64: return false;
    default: throw c_error(err_invalid_type, 0);
  }
}

// ---- the invariants of a cell ----

static int check_form(const c_data* v) {
  using d = c_data;
  const bool in_frame = v->segment == d::seg_var || v->segment == d::seg_parent || v->segment == d::seg_temp;
  // kind is packed: the upper three bits of its low byte tell what is referred to, the lower five
  // hold the form that the SEL case checks.
  const uint32_t ref_kind = v->kind & 0xe0;
  const bool known_ref = ref_kind == d::ref_cell || ref_kind == d::ref_enclosed || ref_kind == d::ref_heap;
  switch (v->flags) {
    case d::UNDEF: return 0;
    case d::REF | d::UNDEF:
      if (!known_ref || v->kind & 31) return 5;
      if (!in_frame) return 6;
      // References to cells go one step only: a target that is itself a reference gives 67. The
      // kind is tested first, so target is read for ref_cell alone.
      return v->kind == d::ref_cell && v->target->flags & d::REF ? 67 : 0;
    case d::PTR | d::UNDEF: return in_frame ? 0 : 8;
    case d::SEL | d::UNDEF: {
      const unsigned form = v->kind & 31;
      if (v->segment != d::seg_temp) return 12;
      if (form == 0 || form > 14) return 10;
      return form == 11 || known_ref ? 0 : 11;
    }
    // No permitted combination of flags; the code goes by the first bit found, REF before PTR
    // before SEL.
    default: return v->flags & d::REF ? 5 : v->flags & d::PTR ? 7 : v->flags & d::SEL ? 9 : 14;
  }
}

static int check_value(const c_data* v) {
  using d = c_data;
  if (v->flags & d::ASSOC) return v->flags == (d::ASSOC | d::UNDEF) ? 0 : 2;
  if (v->is_meta()) return 455;
  const bool owner = v->flags == (d::SCALAR | d::ALLOC) || v->flags == (d::ARRAY | d::ALLOC);
  // A register may hold an array that it does not own, ARRAY without ALLOC. In other segments that
  // gives 3.
  if (v->segment == d::seg_register && v->flags != d::SCALAR && v->flags != d::ARRAY && !owner) return 33;
  if (v->segment != d::seg_register && v->flags != d::SCALAR && !owner) return 3;
  if (v->kind && v->type != d::STRUCT && v->type != d::OBJREF) return 44;
  if (!v->is_array()) return v->desc ? 454 : 0;
  if (v->type != d::STRING && reinterpret_cast<uintptr_t>(v->value.mem.ptr) % 16) return 4;
  // The descriptor's own code is kept in the sum: 2 becomes 442.
  if (int code = v->desc->check()) return 440 + code;
  if (!owner) return 0;
  if (v->value.mem.capacity < 0) return 451;
  // Capacity counts elements for strings but bytes for the other types: 10 DOUBLE elements need 10
  // for the one and 80 for the other.
  if (v->type == d::STRING) return v->value.mem.capacity < v->desc->nelem ? 453 : 0;
  return v->value.mem.capacity < int64_t(v->get_elem_gen()) * v->desc->nelem ? 452 : 0;
}

void c_data::check() {
  // Code 1 stands when segment or type is out of range; the form and value checks run only when
  // both are in range.
  int code = 1;
  if (segment < 16 && type <= UNDEFINED) code = type == UNDEFINED ? check_form(this) : check_value(this);
  if (code == 0) return;
  char address[32];
  snprintf(address, sizeof address, "%p", static_cast<void*>(this));
  throw c_error(err_internal, std::to_string(code) + ": " + address);
}

}  // namespace tq
