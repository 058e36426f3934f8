// Type tables of the value cell, and how a cell gets a value and loses it: copies, moves, assignment and release.
#include "core/tq_data.h"

namespace tq {

// ---- tables ----

// Cells in static objects of other files may die late, so the pools are made first and go last.
#define TQ_EARLY __attribute__((init_priority(101)))
c_pool<c_array_desc> c_data::ms_array_pool TQ_EARLY;
c_pool<std::string> c_data::ms_sg_pool TQ_EARLY;
c_array_desc c_data::ms_adesc TQ_EARLY;
c_assoc_array<unsigned, c_struct_desc*>* c_data::ms_strucs = nullptr;

static constexpr int string_size = sizeof(std::string);
static constexpr int string_align = alignof(std::string);

// The rows follow the order of e_type, which is the index; a new type needs its row at the same
// place.
const c_data::s_type c_data::ms_types[n_types] = {
    // real, numeric, integer, size, signed, code, align, plain, numstr, tags, heap reference
    {1, 1, 1, 1, 0, 1, 1, 1, 1, 0, 0, "BYTE"},
    {1, 1, 1, 1, 1, 16, 1, 1, 1, 0, 0, "SBYTE"},
    {1, 1, 1, 2, 0, 12, 2, 1, 1, 0, 0, "UINT"},
    {1, 1, 1, 2, 1, 2, 2, 1, 1, 0, 0, "INT"},
    {1, 1, 1, 4, 0, 13, 4, 1, 1, 0, 0, "ULONG"},
    {1, 1, 1, 4, 1, 3, 4, 1, 1, 0, 0, "LONG"},
    {1, 1, 0, 4, 0, 4, 4, 1, 1, 0, 0, "FLOAT"},
    {1, 1, 0, 8, 0, 5, 8, 1, 1, 0, 0, "DOUBLE"},
    {1, 1, 1, 8, 0, 15, 8, 1, 1, 0, 0, "ULONG64"},
    {1, 1, 1, 8, 1, 14, 8, 1, 1, 0, 0, "LONG64"},
    {0, 1, 0, 8, 0, 6, 4, 1, 1, 0, 0, "COMPLEX"},
    {0, 1, 0, 16, 0, 9, 8, 1, 1, 0, 0, "DCOMPLEX"},
    {0, 0, 0, string_size, 0, 7, string_align, 0, 1, 0, 0, "STRING"},
    {0, 0, 0, 0, 0, 8, 0, 0, 0, 1, 0, "STRUCT"},
    {0, 0, 0, 4, 0, 10, 4, 1, 0, 0, 1, "POINTER"},
    {0, 0, 0, 4, 0, 11, 4, 1, 0, 1, 1, "OBJREF"},
    {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, "UNDEFINED"},
};

// The inverse of the code column above: code 2 gives INT, whose row says 2.
const c_data::e_type c_data::ms_tqtypes[n_types] = {
    UNDEFINED, BYTE, INT, LONG, FLOAT, DOUBLE, COMPLEX, STRING, STRUCT,
    DCOMPLEX, POINTER, OBJREF, UINT, ULONG, LONG64, ULONG64, SBYTE,
};

const int c_data::ms_is_var_db[16] = {0, 0, 0, 0, 1, 1, 0, 0, 1, 1, 0, 1, 1, 1, 1, 1};

// The type that stands further down the list wins, but DOUBLE and COMPLEX meet in DCOMPLEX. What is no number and no
// text has a common type only with itself.
static constexpr c_data::e_type promote(c_data::e_type a, c_data::e_type b) {
  using d = c_data;
  constexpr d::e_type order[] = {d::STRING, d::SBYTE,   d::BYTE,  d::INT,    d::UINT,    d::LONG,    d::ULONG,
                                 d::LONG64, d::ULONG64, d::FLOAT, d::DOUBLE, d::COMPLEX, d::DCOMPLEX};
  if (a > d::STRING || b > d::STRING) return a == b ? a : d::UNDEFINED;
  // The list alone would give COMPLEX, whose float parts can't hold a DOUBLE.
  if ((a == d::DOUBLE && b == d::COMPLEX) || (a == d::COMPLEX && b == d::DOUBLE)) return d::DCOMPLEX;
  d::e_type winner = a;
  // The loop runs to the end, so the later match stays: STRING and INT give INT, INT and ULONG
  // give ULONG.
  for (d::e_type t : order)
    if (t == a || t == b) winner = t;
  return winner;
}

static constexpr auto promotions() {
  std::array<std::array<c_data::e_type, c_data::n_types>, c_data::n_types> table{};
  for (int a = 0; a < c_data::n_types; ++a)
    for (int b = 0; b < c_data::n_types; ++b) table[a][b] = promote(c_data::e_type(a), c_data::e_type(b));
  return table;
}
constinit const std::array<std::array<c_data::e_type, c_data::n_types>, c_data::n_types> c_data::ms_promote_db =
    promotions();

c_data::e_type c_data::get_type_public(int code) {
  // As unsigned, a negative code becomes a large one, so one comparison refuses -1 as well as 16,
  // the code of SBYTE.
  if (unsigned(code) > 15) throw c_error(err_invalid_type, "code");
  return ms_tqtypes[code];
}

// ---- copies ----

void c_data::copy_data(const c_data& src) {
  if (src.flags & SEL) {  // a selection stays where its target is; only the form is taken
    clone_sel(&src);
    return;
  }
  clone(&src);
  // The low half of the header holds type and flags, which clone has set; segment and access in
  // the high half come from src. 0x00040205 here and 0x00070205 in src give 0x00070205.
  header = (header & 0xffffu) | (src.header & 0xffff0000u);
}

c_data& c_data::operator=(const c_data& src) {
  if (this == &src) return *this;
  // Besides releasing the old value this clears access, so the old marks can't make clone refuse
  // the new one.
  reset();
  copy_data(src);
  return *this;
}

void c_data::clone(const c_data* src) {
  if (src == this) return;
  if (src->flags & SEL) return clone_sel(src);
  if (src->type == STRUCT && !src->is_meta()) return clone_st(src);
  if (src->flags & ARRAY) {
    check_misc(src->type, src->desc);
    alloc_array(src->type, src->desc->nelem, ms_types[src->type].size, no_zero);
    set_array_form(src->type, src->desc);
    // Strings own their characters; copied as bytes, two elements would release the same memory.
    if (src->type == STRING) clone_array_data(src);
    else std::memcpy(value.mem.ptr, src->data(), size_t(src->desc->nelem) * ms_types[src->type].size);
    return;
  }
  if (src->type == STRING && !src->is_meta()) {
    check_misc(STRING, nullptr);
    own_string() = *src->value.sg;
    return;
  }
  if (src->flags & ASSOC) {
    c_array_desc* d = alloc_array_desc();
    *d = *src->desc;
    free();
    copy_form(*src);
    // copy_form has taken over src's descriptor pointer; without a copy of its own, both cells
    // would free the same one in dealloc.
    desc = d;
    return;
  }
  free();
  copy_form(*src);
}

// ---- moves ----

void c_data::free_and_move(c_data* src) {
  if (src == this) return;
  // move overwrites the cell without releasing anything, so the old content goes first. dealloc
  // leaves a stale header, which move rewrites.
  if (flags & (ALLOC | ASSOC)) dealloc();
  move(src);
}

void c_data::assign_any(c_data* src) {
  // The marks are tested while the old value is still whole: free_and_move doesn't look at them,
  // nor does clone for plain scalars.
  check_misc(src->type, src->shape());
  if (src->segment == seg_temp) free_and_move(src);
  else clone(src);
}

// ---- release ----

void c_data::dealloc() {
  if (flags & SEL) return free_sel();
  if (flags & (ARRAY | ASSOC)) {
    if (flags & ARRAY && value.mem.ptr) free_array_data();
    free_array_desc(desc);
  } else if (type == STRING) {
    // Long texts give their memory back; short ones leave it to the next user.
    if (value.sg->capacity() > 1024) *value.sg = std::string();
    else value.sg->clear();
    ms_sg_pool.free(value.sg);
  } else if (type == STRUCT && value.mem.ptr) {
    del_st();
  }
}

// ---- new values ----

std::string& c_data::own_string() {
  // The flags must match exactly, as arrays can have type STRING too. A string already here is
  // reused with its old text, which the caller must overwrite.
  if (type == STRING && flags == (SCALAR | ALLOC)) return *value.sg;
  // Taken before free, so that a failing allocation leaves the old value in place.
  std::string* text = ms_sg_pool.alloc();
  free();
  set_form(STRING, SCALAR | ALLOC);
  kind = 0;
  desc = nullptr;
  value.sg = text;
  return *text;
}

void c_data::set_sg(std::string text) {
  check_misc(STRING, nullptr);
  if (text.size() > max_text) throw c_error(err_string_too_long);
  own_string() = std::move(text);
}

void c_data::create_scalar(e_type t) {
  if (flags & (ALLOC | ASSOC)) dealloc();
  set_form(t, SCALAR);
  kind = 0;
  desc = nullptr;
}

void c_data::create_scalar(e_type t, unsigned sid) {
  if (ms_types[t].is_plain) {
    create_scalar(t);
  } else if (t == STRUCT) {
    // A structure of the same id is kept with the values of its fields; the caller has to
    // overwrite them.
    if (type != STRUCT || !is_scalar() || kind != sid) create_struct(sid);
  } else if (t == STRING) {
    check_misc(STRING, nullptr);
    own_string().clear();
  }
}

void c_data::array_to_scalar(const c_data* src) {
  // An undefined cell counts 0 elements and is refused too, before this cell changes. src must not
  // be this cell: create_scalar would release the array before cvt reads it.
  if (src->nelem() != 1) throw c_error(err_scalar_required);
  create_scalar(src->type, src->kind);
  cvt(src->type, src->kind, src->data(), type, kind, data());
}

void c_data::un_to_scalar(e_type t, unsigned sid, const void* element) {
  if (t == STRING) {
    own_string() = *static_cast<const std::string*>(element);
  } else if (t == STRUCT) {
    create_scalar(STRUCT, sid);
    struct_assign(sid, element, value.mem.ptr);
  } else {
    create_scalar(t);
    kind = sid;
    // Fills the whole first word: a BYTE of 200 is stored as a 64-bit 200. DCOMPLEX fills both
    // words.
    load_plain(value, element, ms_types[t].size);
  }
}

void c_data::scalar_to_array(const c_data* src) {
  const int32_t one = 1;
  const c_struct_desc* sd;
  e_type t;
  unsigned sid;
  int size;
  src->get_type_info(t, sid, sd, size);
  create_array(t, sid, sd, 1, &one, no_zero);
  cvt(t, sid, src->data(), t, sid, value.mem.ptr);
  kind = sid;
}

void c_data::new_pref(c_data* p) {
  free();
  // Without ALLOC the cell doesn't own p, so releasing the reference leaves p alone.
  set_form(UNDEFINED, REF | UNDEF);
  kind = ref_cell;
  target = p;
}

}  // namespace tq
