// Structure values: elements in raw memory, structure cells, access to fields, and the arguments of built-ins in the
// type that they compute in.
#include <algorithm>
#include <limits>
#include <memory>
#include "core/tq_data.h"
#include "core/tq_mismatch.h"

namespace tq {

// Builds, copies, converts and destroys structure values whose layout is known at run time: a
// descriptor, looked up by the number in `kind`, lists the fields with their offsets and
// prototypes. The raw-memory functions walk that list and recurse into nested structures, while
// descriptors marked plain skip the walk and are handled as bytes. Structure cells own such memory
// and count it in the descriptor's `uses`. Strings inside elements must be constructed before
// anything is assigned to them and destroyed before the memory is freed. Field access copies raw
// values where it can and otherwise goes through cvt().
static const c_struct_desc* struct_desc(unsigned id) { return c_data::ms_strucs->values[id]; }

// ---- elements in raw memory ----

// Calls f with the address and descriptor of each element of a STRUCT field.
template <class F>
static void each_nested(const c_struct_field& field, char* p, F f) {
  const c_struct_desc* d = struct_desc(field.proto.kind);
  for (int n = field.proto.nelem(); n > 0; --n, p += d->size) f(d, p);
}

void c_data::init_struct(const c_struct_desc* d, void* p) {
  // Settles numeric fields and padding at once, so the loop has just strings and nested structures
  // left to construct. The memory is taken as raw: a string already living there would be
  // overwritten without being destroyed.
  std::memset(p, 0, d->size);
  if (d->plain_init) return;
  for (const c_struct_field& field : d->fields) {
    char* at = static_cast<char*>(p) + field.offset;
    if (field.proto.type == STRING)
      std::uninitialized_value_construct_n(reinterpret_cast<std::string*>(at), field.proto.nelem());
    else if (field.proto.type == STRUCT) each_nested(field, at, init_struct);
  }
}

void c_data::tini_struct(const c_struct_desc* d, void* p) {
  if (d->plain_init) return;
  for (const c_struct_field& field : d->fields) {
    char* at = static_cast<char*>(p) + field.offset;
    if (field.proto.type == STRING) std::destroy_n(reinterpret_cast<std::string*>(at), field.proto.nelem());
    else if (field.proto.type == STRUCT) each_nested(field, at, tini_struct);
  }
}

// Needs an initialised structure. Strings are cleared in place, because zeroing a live std::string
// would lose its storage and leave an invalid object.
void c_data::reset_struct(const c_struct_desc* d, void* p) {
  if (d->plain_init) {
    std::memset(p, 0, d->size);
    return;
  }
  for (const c_struct_field& field : d->fields) {
    char* at = static_cast<char*>(p) + field.offset;
    if (field.proto.type == STRING)
      std::for_each_n(reinterpret_cast<std::string*>(at), field.proto.nelem(), [](std::string& s) { s.clear(); });
    else if (field.proto.type == STRUCT) each_nested(field, at, reset_struct);
    else std::memset(at, 0, size_t(field.proto.nelem()) * ms_types[field.proto.type].size);
  }
}

// Both sides must be initialised structures of type id, since string fields are assigned, not
// constructed.
void c_data::struct_assign(unsigned id, const void* src, void* dst) {
  if (src == dst) return;
  const c_struct_desc* d = struct_desc(id);
  if (d->plain_copy) {
    std::memcpy(dst, src, d->size);
    return;
  }
  for (const c_struct_field& field : d->fields) {
    const char* from = static_cast<const char*>(src) + field.offset;
    char* to = static_cast<char*>(dst) + field.offset;
    const int n = field.proto.nelem();
    if (field.proto.type == STRING) {
      std::copy_n(reinterpret_cast<const std::string*>(from), n, reinterpret_cast<std::string*>(to));
    } else if (field.proto.type == STRUCT) {
      // Nested elements lie back to back, so element i begins i * size bytes into the field.
      const int size = struct_desc(field.proto.kind)->size;
      for (int64_t i = 0; i < n; ++i) struct_assign(field.proto.kind, from + i * size, to + i * size);
    } else {
      std::memcpy(to, from, size_t(n) * ms_types[field.proto.type].size);
    }
  }
}

// A tmp from the caller must be an initialised structure of the same type. It spares an allocation
// for each swap, and holds the old value of a afterwards unless the type is plain, when it is not
// touched.
void c_data::struct_swap(unsigned id, void* a, void* b, int size, void* tmp) {
  const c_struct_desc* d = struct_desc(id);
  if (d->plain_copy) {
    std::swap_ranges(static_cast<char*>(a), static_cast<char*>(a) + d->size, static_cast<char*>(b));
    return;
  }
  c_data scratch;
  if (!tmp) {
    scratch.create_struct(id);
    tmp = scratch.value.mem.ptr;
  }
  struct_assign(id, a, tmp);
  struct_assign(id, b, a);
  struct_assign(id, tmp, b);
}

// ---- structure cells ----

static void* alloc_elements(const c_struct_desc* d, int64_t n, bool init, int64_t& capacity) {
  size_t usable;
  // Asks for at least one byte, so that zero elements or an empty structure still get a block. The
  // capacity handed back is in bytes, not elements.
  char* p = static_cast<char*>(c_util::alloc(std::max<int64_t>(n * d->size, 1), usable));
  capacity = usable;
  // Balanced by the decrement in del_st() or del_st_array().
  ++d->uses;
  if (d->plain_init && init) std::memset(p, 0, n * d->size);
  else if (init)
    for (int64_t i = 0; i < n; ++i) c_data::init_struct(d, p + i * d->size);
  return p;
}

void c_data::create_struct(unsigned id) {
  const c_struct_desc* d = struct_desc(id);
  // A cell that already holds this type keeps its memory and is just emptied, so pointers to its
  // data stay valid.
  if (type == STRUCT && is_scalar() && kind == id && value.mem.ptr) return reset_struct(d, value.mem.ptr);
  int64_t capacity;
  // Comes before free(): if the allocation throws, the cell still has its old value.
  void* p = alloc_elements(d, 1, true, capacity);
  free();
  set_form(STRUCT, SCALAR | ALLOC);
  kind = id;
  desc = nullptr;
  value.mem = {p, capacity};
}

// A scalar cell of the same type is assigned to directly, without a reset, as the copy replaces
// all fields.
void c_data::new_st(const c_data* src) {
  if (type != STRUCT || !is_scalar() || kind != src->kind) create_struct(src->kind);
  struct_assign(kind, src->data(), value.mem.ptr);
}

void c_data::clone_st(const c_data* src) {
  if (src->is_scalar()) return new_st(src);
  if (!src->is_array()) throw c_error(err_undefined, src);
  // no_zero saves clearing memory that the copy fills. Elements that are not plain are constructed
  // all the same, see alloc_array_st().
  create_array_st(src->kind, struct_desc(src->kind), src->desc, no_zero);
  clone_array_data(src);
}

void c_data::del_st() {
  tini_struct(struct_desc(kind), value.mem.ptr);
  c_util::free(value.mem.ptr);
  --struct_desc(kind)->uses;
}

void c_data::del_st_array() {
  const c_struct_desc* d = struct_desc(kind);
  char* p = static_cast<char*>(value.mem.ptr);
  if (!d->plain_copy)
    for (int64_t i = 0, n = nelem(); i < n; ++i) tini_struct(d, p + i * d->size);
  c_util::free(p);
  --d->uses;
}

void c_data::alloc_array_st(const c_struct_desc* d, int32_t n, e_zero z) {
  // Keeps the total byte size within int32_t. With 24-byte structures the limit is 2147483647 / 24
  // = 89478485 elements. The test for size 0 avoids a division by zero.
  if (d->size && n > std::numeric_limits<int32_t>::max() / d->size) throw c_error(err_too_many_elements);
  int64_t capacity;
  // Elements that are not plain to copy are initialised even for no_zero, because later
  // assignments and del_st_array() need live strings in them.
  void* p = alloc_elements(d, n, z == zero || !d->plain_copy, capacity);
  // An array that owns its data keeps its descriptor and gives up just the elements; other cells
  // are freed whole and get a new descriptor.
  if ((flags & (ARRAY | ALLOC)) == (ARRAY | ALLOC)) {
    if (value.mem.ptr) free_array_data();
  } else {
    free();
    desc = alloc_array_desc();
  }
  value.mem = {p, capacity};
}

void c_data::create_array_st(unsigned id, const c_struct_desc* d, const c_array_desc* shape, e_zero z) {
  check_misc(STRUCT, shape);
  alloc_array_st(d, shape->nelem, z);
  set_array_form(STRUCT, shape);
  // Set after the old elements are gone, since del_st() and del_st_array() find their descriptor
  // through the old kind.
  kind = id;
}

int c_data::get_elem_st(const c_struct_desc* d) { return d->size; }

int c_data::get_elem_gen() const { return type == STRUCT ? struct_desc(kind)->size : ms_types[type].size; }

// sd is null for types other than STRUCT, and the size then comes from the type table.
void c_data::get_type_info(e_type& t, unsigned& sid, const c_struct_desc*& sd, int& size) const {
  t = type;
  sid = kind;
  sd = type == STRUCT ? struct_desc(kind) : nullptr;
  size = sd ? sd->size : ms_types[type].size;
}

const std::string& c_data::get_struct_name() const { return struct_desc(kind)->name; }

// ---- fields ----

static const c_struct_field& field_at(const c_data* v, unsigned i) { return struct_desc(v->kind)->field(i); }

// Converts one element into each of n.
static void spread(int n, const c_data* src, const c_data& proto, char* to) {
  const int size = proto.get_elem_gen();
  for (int64_t i = 0; i < n; ++i)
    c_data::cvt(src->type, src->kind, src->data(), proto.type, proto.kind, to + i * size);
}

// Texts may turn out not to be numbers, so they are converted before anything is stored.
static const c_data* as_stored(const c_data* src, const c_data& proto, c_data& converted) {
  // The result may point into `converted`, which therefore has to outlive its use.
  if (src->type != c_data::STRING || proto.type == c_data::STRING) return src;
  arg_copy(src->type, const_cast<c_data*>(src), proto.type, &converted);
  return &converted;
}

// The quick path: when the field takes the value as it is, its bytes are stored without
// conversion. False means that nothing was stored.
static bool store_scalar(const c_struct_field& field, const c_data* src, char* element) {
  if (!field.takes(src)) return false;
  store_plain(element + field.offset, &src->value, c_data::ms_types[src->type].size);
  return true;
}

// Stores a whole value into a field of one element.
static void store_field(const c_struct_field& field, const c_data* src, char* element) {
  if (store_scalar(field, src, element)) return;
  const c_data& proto = field.proto;
  char* to = element + field.offset;
  if (proto.is_scalar()) src->check_size_one();
  // Fewer values than the field holds are accepted. For a field of 5, an array of 3 replaces the
  // first three and leaves the last two, while a scalar fills all five.
  if (src->nelem() > proto.nelem()) throw wrong_count(src->nelem(), proto.nelem());
  if (src->is_scalar()) spread(proto.nelem(), src, proto, to);
  else c_data::cvt(src->nelem(), src->type, src->kind, src->data(), proto.type, proto.kind, to);
}

void c_data::set_field(unsigned i, const c_data* src) {
  src->check_def();
  if (!is_defined()) throw c_error(err_undefined, this);
  const c_struct_field& field = field_at(this, i);
  char* element = static_cast<char*>(value.mem.ptr);
  if (is_scalar() && store_scalar(field, src, element)) return;
  c_data converted;
  src = as_stored(src, field.proto, converted);
  if (is_scalar()) return store_field(field, src, element);

  const c_data& proto = field.proto;
  const int32_t n = nelem(), m = proto.nelem();
  // For an array of structures the count must match exactly. With 4 structures and a field of 3
  // elements, 12 values are needed, and structure k takes those from 3k to 3k + 2.
  if (!src->is_scalar() && src->nelem() != int64_t(n) * m) throw wrong_count(src->nelem(), int64_t(n) * m);
  const int size = get_elem_gen();
  // Source bytes used up by one structure: 24 for a field of 3 filled from 8-byte values.
  const int64_t step = int64_t(src->get_elem_gen()) * m;
  const char* from = src->elems<char>();
  for (int32_t k = 0; k < n; ++k, element += size) {
    if (src->is_scalar()) {
      spread(m, src, proto, element + field.offset);
    } else {
      cvt(m, src->type, src->kind, from, proto.type, proto.kind, element + field.offset);
      from += step;
    }
  }
}

// Stores into the field of structure n alone, so an array shorter than the field is allowed here
// too. The subscript is checked before it becomes a byte offset.
void c_data::set_field(unsigned i, const c_data* src, int n) {
  check_def();
  src->check_def();
  const c_struct_field& field = field_at(this, i);
  subchk_size(n, nelem());
  c_data converted;
  src = as_stored(src, field.proto, converted);
  store_field(field, src, elems<char>() + int64_t(n) * get_elem_gen());
}

// Loads a field of one element.
static void load_field(const c_struct_field& field, const char* element, c_data* dst) {
  const c_data& proto = field.proto;
  if (proto.is_scalar()) {
    dst->check_misc(proto.type, nullptr);
    dst->un_to_scalar(proto.type, proto.kind, element + field.offset);
    return;
  }
  const c_struct_desc* sd = proto.type == c_data::STRUCT ? struct_desc(proto.kind) : nullptr;
  dst->create_array(proto.type, proto.kind, sd, proto.desc, c_data::no_zero);
  dst->copy_array_data(element + field.offset);
}

void c_data::get_field(unsigned i, c_data* dst) const {
  const c_struct_field& field = field_at(this, i);
  // One structure, even in an array, gives the field's own shape with no extra dimension.
  if (nelem() == 1) return load_field(field, elems<char>(), dst);

  // The field's extents come before those of the array.
  const c_data& proto = field.proto;
  // A field of 3 in an array of 4 structures gives 3 by 4, and a scalar field gives just 4. This
  // matches the copy below, which puts the whole field of one structure before that of the next.
  std::vector<int32_t> extents;
  if (proto.is_array()) extents.assign(proto.desc->dims.begin(), proto.desc->dims.begin() + proto.desc->ndim);
  extents.insert(extents.end(), desc->dims.begin(), desc->dims.begin() + desc->ndim);
  const c_struct_desc* sd = proto.type == STRUCT ? struct_desc(proto.kind) : nullptr;
  dst->create_array(proto.type, proto.kind, sd, extents.size(), extents.data(), no_zero);

  // The source advances by whole structures, the packed result by the bytes of one field.
  const int m = proto.nelem(), size = get_elem_gen();
  const int64_t step = int64_t(proto.get_elem_gen()) * m;
  const char* from = elems<char>() + field.offset;
  char* to = dst->elems<char>();
  for (int32_t k = 0, n = nelem(); k < n; ++k, from += size, to += step)
    cvt(m, proto.type, proto.kind, from, proto.type, proto.kind, to);
}

// Structures of different types are matched by field name. Fields of dst without a partner keep
// their values when no_init is set, and otherwise become zero or empty.
void c_data::struct_assign(const c_data* src, c_data* dst, int no_init, int) {
  if (src->kind == dst->kind) return struct_assign(src->kind, src->data(), dst->data());
  const c_struct_desc* from = struct_desc(src->kind);
  const c_struct_desc* to = struct_desc(dst->kind);
  // Built apart from dst, so an error in a conversion leaves dst unchanged.
  c_data result;
  result.create_struct(dst->kind);
  if (no_init) struct_assign(dst->kind, dst->data(), result.data());
  for (size_t i = 0; i < from->fields.size(); ++i) {
    unsigned k;
    if (!to->field_index.has(from->field_names[i], &k)) continue;
    const c_struct_field &a = from->fields[i], &b = to->fields[k];
    // Copies the elements that both fields have: from 5 to 3 the last two are dropped, from 3 to 5
    // the last two stay as they were in result.
    cvt(std::min(a.proto.nelem(), b.proto.nelem()), a.proto.type, a.proto.kind, src->elems<char>() + a.offset,
        b.proto.type, b.proto.kind, result.elems<char>() + b.offset);
  }
  struct_assign(dst->kind, result.data(), dst->data());
}

// ---- arguments of built-ins ----

void* arg_same(c_data::e_type have, c_data* arg, c_data::e_type want, int want_size, c_auto_mem_base& scratch) {
  // No copy in this case: writing through the returned pointer changes the argument itself.
  // Converted values are in memory from scratch instead.
  if (have == want) return arg->data();
  void* p = scratch.alloc(arg->nelem(), want_size);
  c_data::cvt(arg->nelem(), have, 0, arg->data(), want, 0, p);
  return p;
}

// Unlike arg_same(), gives dst a value of its own even when the types agree, with the shape of the
// argument.
void* arg_copy(c_data::e_type have, c_data* arg, c_data::e_type want, c_data* dst) {
  if (have == want) {
    dst->assign(arg);
  } else {
    if (arg->is_array()) dst->create_array(want, arg->desc, c_data::no_zero);
    else dst->create_scalar(want);
    c_data::cvt(arg->nelem(), have, 0, arg->data(), want, 0, dst->data());
  }
  return dst->data();
}

}  // namespace tq
