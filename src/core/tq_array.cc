// Shapes of arrays, and the storage of their elements: created, used again, cleared, filled and released.
#include <algorithm>
#include <limits>
#include <memory>
#include "core/tq_data.h"
#include "core/tq_thread.h"

namespace tq {

static constexpr int max_elems = std::numeric_limits<int32_t>::max();

// ---- shapes ----

[[noreturn]] static void bad_extent(c_array_desc* d, const c_data* value, int32_t extent) {
  d->reset();
  c_error e(err_invalid_dimension, value);
  e.number = extent;
  throw e;
}

void c_array_desc::init(unsigned n, c_data** values, e_trailing trailing) {
  const c_data* first = n ? values[0] : nullptr;
  std::vector<int32_t> extents;
  if (n >= 2) {
    for (unsigned i = 0; i < n; ++i) {
      values[i]->check_scalar();
      extents.push_back(values[i]->cvt_i4());
    }
  } else if (!first || !first->is_defined()) {
    throw c_error(err_undefined, first);
  } else if (first->is_scalar()) {
    extents.push_back(first->cvt_i4());
    if (extents[0] < 1) {
      reset();
      c_error e(err_invalid_size, first);
      e.number = extents[0];
      throw e;
    }
  } else {
    if (first->desc->ndim != 1) bad_extent(this, first, first->desc->ndim);
    const int32_t n_extents = first->desc->nelem;
    extents.resize(n_extents);
    c_data::cvt(n_extents, first->type, first->kind, first->data(), c_data::LONG, 0, extents.data());
    std::vector<double> given(n_extents);
    c_data::cvt(n_extents, first->type, first->kind, first->data(), c_data::DOUBLE, 0, given.data());
    if (std::ranges::any_of(given, [](double extent) { return extent < INT32_MIN || extent > max_elems; })) {
      reset();
      throw c_error(err_range, first);
    }
  }

  int64_t count = 1;
  for (unsigned i = 0; i < extents.size(); ++i) {
    if (extents[i] < 1) bad_extent(this, n >= 2 ? values[i] : first, extents[i]);
    count *= extents[i];
    if (count > max_elems) {
      reset();
      throw c_error(err_too_many_elements);
    }
  }
  unsigned kept = extents.size();
  if (trailing == drop_trailing)
    while (kept > 1 && extents[kept - 1] == 1) --kept;
  reform(kept, extents.data(), count);
}

void c_array_desc::init(const c_array_desc* src, unsigned k) {
  const int32_t count = src->nelem / src->dims[k];
  const unsigned n = src->ndim - 1;
  resize(n);
  for (unsigned i = 0; i < n; ++i) dims[i] = src->dims[i < k ? i : i + 1];
  ndim = n;
  nelem = count;
  cc = 0;
  calc_facs();
}

void c_array_desc::calc_facs() {
  if (ndim <= 1) {
    dims[1] = dims[2] = 1;
    return;
  }
  int32_t* fac = &dims[ndim];
  fac[0] = 1;
  for (unsigned k = 1; k < ndim; ++k) fac[k] = fac[k - 1] * dims[k - 1];
}

int c_array_desc::check() const {
  if (ndim == 0) return 1;
  if (nelem < 1) return 2;
  if (ndim == 1 && fac(0) != 1) return 3;
  if (ndim == 1 && dims[2] != 1) return 4;
  int64_t product = 1;
  for (unsigned k = 0; k < ndim; ++k) {
    if (fac(k) != product) return 5;
    product *= extent(k);
  }
  return product == nelem ? 0 : 6;
}

void c_array_desc::reform() {
  unsigned n = 0;
  for (unsigned k = 0; k < ndim; ++k)
    if (dims[k] != 1) dims[n++] = dims[k];
  if (n == 0) dims[n++] = 1;
  if (n == ndim) return;
  ndim = n;
  calc_facs();
}

void c_array_desc::reform(unsigned n, const int32_t* extents, int32_t count) {
  resize(n);
  std::copy_n(extents, n, dims.begin());
  ndim = n;
  cc = 0;
  nelem = count;
  calc_facs();
}

void c_array_desc::resize(unsigned n) {
  if (dims.size() < 2 * size_t(n)) dims.resize(2 * size_t(n));
}

void c_array_desc::reset() {
  ndim = cc = 0;
  nelem = 0;
  if (dims.size() != 16) dims.resize(16);
}

bool c_array_desc::same_extents(const c_array_desc& other) const {
  return ndim == other.ndim && std::equal(dims.begin(), dims.begin() + ndim, other.dims.begin());
}

std::string c_array_desc::get_desc() const {
  std::string text = "Array[";
  for (unsigned k = 0; k < ndim; ++k) text += (k ? ", " : "") + std::to_string(dims[k]);
  return text + "]";
}

// ---- element storage ----

void c_data::free_array_desc(c_array_desc* d) {
  d->reset();
  ms_array_pool.free(d);
}

bool c_data::fits(e_type t, int32_t n, int size) const {
  const int64_t capacity = value.mem.capacity;
  if (t == STRING && type == STRING) return capacity - 32 <= n && n <= capacity;
  if (!ms_types[t].is_plain || !ms_types[type].is_plain) return false;
  const int64_t need = int64_t(n) * size;
  const int64_t slack = capacity / 128 | 0x200;
  return capacity - slack <= need && need <= capacity;
}

static void zero_num(s_chunk* c) { std::memset(c->ptr[0], 0, c->count); }

// Large blocks are cleared by all threads, which share the work of mapping fresh pages.
static void clear_bytes(void* p, size_t n) {
  if (n < size_t(1) << 22) std::memset(p, 0, n);
  else run_kernel(zero_num, int32_t(n), p, 1);
}

void c_data::alloc_array(e_type t, int32_t n, int size, e_zero z) {
  if (size > 1 && n > max_elems / size) throw c_error(err_too_many_elements);
  const size_t bytes = size_t(n) * size;
  const bool owner = (flags & (ARRAY | ALLOC)) == (ARRAY | ALLOC);
  if (owner && fits(t, n, size)) {
    kind = 0;
    if (z != zero) return;
    if (t == STRING) std::for_each_n(static_cast<std::string*>(value.mem.ptr), n, [](std::string& s) { s.clear(); });
    else clear_bytes(value.mem.ptr, bytes);
    return;
  }

  // The old value is released when nothing can fail any more.
  int64_t capacity = n;
  void* p;
  if (t == STRING) {
    p = c_util::alloc(bytes);
    std::uninitialized_value_construct_n(static_cast<std::string*>(p), n);
  } else {
    capacity = bytes + std::max(std::min<size_t>(512, bytes), bytes >> 7);
    p = c_util::alloc(capacity);
    if (z == zero) clear_bytes(p, bytes);
  }
  if (owner) {
    if (value.mem.ptr) free_array_data();
  } else {
    free();
    desc = alloc_array_desc();
  }
  kind = 0;
  value.mem.ptr = p;
  value.mem.capacity = capacity;
}

void c_data::free_array_data() {
  if (type == UNDEFINED) throw c_error(err_undefined);
  if (type == STRUCT) {
    del_st_array();
  } else {
    if (type == STRING) std::destroy_n(static_cast<std::string*>(value.mem.ptr), value.mem.capacity);
    c_util::free(value.mem.ptr);
  }
  value.mem.ptr = nullptr;
}

// A new array is none that brackets have made, whatever it takes its shape from.
void c_data::set_array_form(e_type t, const c_array_desc* d) {
  if (desc != d) *desc = *d;
  desc->cc = 0;
  set_form(t, ARRAY | ALLOC);
}

void c_data::create_array(e_type t, const c_array_desc* d, e_zero z) {
  check_misc(t, d);
  alloc_array(t, d->nelem, ms_types[t].size, z);
  set_array_form(t, d);
}

// Puts the shape into the scratch descriptor, without extents of 1 at its end.
static const c_array_desc* scratch_shape(unsigned ndim, const int32_t* extents) {
  int64_t count = 1;
  for (unsigned k = 0; k < ndim; ++k) {
    if (extents[k] < 1) throw c_error(err_array_size, 0, int(std::max<int64_t>(count * extents[k], -max_elems)));
    count *= extents[k];
    if (count > max_elems) throw c_error(err_too_many_elements);
  }
  while (ndim > 1 && extents[ndim - 1] == 1) --ndim;
  const int32_t one = 1;
  c_data::ms_adesc.reform(std::max(ndim, 1u), ndim ? extents : &one, count);
  return &c_data::ms_adesc;
}

void c_data::create_array(e_type t, unsigned ndim, const int32_t* extents, e_zero z) {
  create_array(t, scratch_shape(ndim, extents), z);
}

void c_data::create_array(e_type t, unsigned sid, const c_struct_desc* sd, const c_array_desc* d, e_zero z) {
  if (t == STRUCT) create_array_st(sid, sd, d, z);
  else create_array(t, d, z);
}

void c_data::create_array(e_type t, unsigned sid, const c_struct_desc* sd, unsigned ndim, const int32_t* extents,
                          e_zero z) {
  create_array(t, sid, sd, scratch_shape(ndim, extents), z);
}

void c_data::create_array_st(unsigned id, const c_struct_desc* d, unsigned ndim, const int32_t* dims, e_zero z) {
  create_array_st(id, d, scratch_shape(ndim, dims), z);
}

void c_data::create_array_desc(const c_array_desc* d) {
  if (!is_array()) {
    desc = alloc_array_desc();
    value.mem = {nullptr, 0};
    set_form(UNDEFINED, ARRAY | ALLOC);
  }
  if (desc != d) *desc = *d;
  desc->cc = 0;
}

void c_data::copy_array_data(const void* src) {
  const int32_t n = desc->nelem;
  if (type == STRING) std::copy_n(static_cast<const std::string*>(src), n, static_cast<std::string*>(value.mem.ptr));
  else if (type == STRUCT) cvt(n, STRUCT, kind, src, STRUCT, kind, value.mem.ptr);
  else std::memcpy(value.mem.ptr, src, size_t(n) * ms_types[type].size);
}

void c_data::clone_array_data(const c_data* src) {
  if (!is_defined()) return;
  if (type != STRING && type != STRUCT) throw c_error(err_never_happens, "clone data");
  const int32_t n = nelem();
  if (type == STRING) {
    std::copy_n(src->elems<std::string>(), n, elems<std::string>());
    return;
  }
  const int size = src->get_elem_gen();
  for (int64_t i = 0; i < n; ++i) struct_assign(src->kind, src->elems<char>() + i * size, elems<char>() + i * size);
}

}  // namespace tq
