// Every change of element type: picks the kernel of a pair of types, copies structures and heap ids, and refuses the rest.
#include "convert/tq_convert.h"
#include "convert/tq_cvt_kernels.h"

namespace tq {

namespace {

// Conversions first look up their pair of types in the kernel table, which has entries for numbers
// and STRING. Pairs outside it are copied as raw bytes where byte_size allows it, else element by
// element through cvt_special, which throws for what it cannot copy. Arrays above a size limit are
// handed to run_kernel instead of being converted in one call. In cvt_to_string, BYTE and SBYTE
// take a path of their own, where the values are characters and not numbers.
[[noreturn]] void refuse(c_data::e_type from, c_data::e_type to) {
  throw c_error(err_invalid_conversion,
                std::string(c_data::ms_types[from].name) + " -> " + c_data::ms_types[to].name);
}

// Two different structure types pass when they share a layout_id, which is why the source's
// descriptor alone is enough for the assignment.
void copy_struct(int from, const void* src, int to, void* dst) {
  auto& all = c_data::ms_strucs->values;
  if (from != to && all[size_t(from)]->layout_id != all[size_t(to)]->layout_id) throw c_error(err_different_structs);
  c_data::struct_assign(unsigned(from), src, dst);
}

// Converts element by element where there is no kernel.
void cvt_special(int n, c_data::e_type from, int from_struct, const void* src, c_data::e_type to, int to_struct,
                 void* dst) {
  if (from == c_data::STRUCT && to == c_data::STRUCT) {
    // With no elements the descriptor is not looked up. The source's size steps both pointers,
    // since copy_struct throws at the first element when the layouts differ.
    const int64_t size = n > 0 ? c_data::ms_strucs->values[size_t(from_struct)]->size : 0;
    for (int i = 0; i < n; ++i)
      copy_struct(from_struct, static_cast<const char*>(src) + i * size, to_struct, static_cast<char*>(dst) + i * size);
  } else if (from == to && c_data::ms_types[from].is_heap_ref) {
    memcpy(dst, src, size_t(n) * 4);
  } else {
    refuse(from, to);
  }
}

// The size of elements that are copied as they are, many at once; else 0.
int byte_size(c_data::e_type from, int from_struct, c_data::e_type to, int to_struct) {
  if (from != to) return 0;
  if (c_data::ms_types[from].is_heap_ref) return c_data::ms_types[from].size;
  if (from != c_data::STRUCT || from_struct != to_struct) return 0;
  const c_struct_desc* d = c_data::ms_strucs->values[size_t(from_struct)];
  return d->plain_copy ? d->size : 0;
}

// The string up to its first zero byte.
std::string bytes_to_text(const char* bytes, int n) { return std::string(bytes, strnlen(bytes, size_t(n))); }

void rows_to_strings(const c_data* src, c_data* dst) {
  const c_array_desc& shape = *src->desc;
  const char* bytes = src->elems<char>();
  int length = shape.extent(0);
  if (shape.ndim < 2) return dst->set_sg(bytes_to_text(bytes, shape.nelem));
  // The first dimension is the string length: a 5 by 3 array gives 3 strings of at most 5
  // characters. A zero length gives 0 rows and so the error, not a division by zero.
  int rows = length ? shape.nelem / length : 0;
  if (rows < 1) throw c_error(err_array_size, 0, rows);
  dst->create_array(c_data::STRING, shape.ndim - 1, shape.dims.data() + 1, c_data::zero);
  auto* text = dst->elems<std::string>();
  for (int r = 0; r < rows; ++r) text[r] = bytes_to_text(bytes + int64_t(r) * length, length);
}

}  // namespace

t_kernel cvt_kernel(c_data::e_type from, c_data::e_type to) {
  const s_cvt_kernels* k = cvt_kernels(from, to);
  return k ? k->chunk : nullptr;
}

void c_data::cvt(e_type from, int from_struct, const void* src, e_type to, int to_struct, void* dst) {
  if (const s_cvt_kernels* k = cvt_kernels(from, to)) return k->one(src, dst);
  if (from == UNDEFINED || to == UNDEFINED) throw c_error(err_undefined);
  cvt_special(1, from, from_struct, src, to, to_struct, dst);
}

void c_data::cvt(int n, e_type from, int from_struct, const void* src, e_type to, int to_struct, void* dst) {
  const s_cvt_kernels* k = cvt_kernels(from, to);
  if (!k) {
    if (const int size = byte_size(from, from_struct, to, to_struct)) memmove(dst, src, size_t(n) * size);
    else cvt_special(n, from, from_struct, src, to, to_struct, dst);
    return;
  }
  // 9999 elements are still converted here in one call, 10000 go to run_kernel. The cast only fits
  // the pointer type of kernels; chunk reads ptr[0] and does not write it.
  if (n <= 9999) return k->many(n, src, dst);
  run_kernel(k->chunk, n, const_cast<void*>(src), ms_types[from].size, dst, ms_types[to].size);
}

void c_data::cvt_to_string(const c_data* src, c_data* dst) {
  if (src->type == BYTE || src->type == SBYTE) {
    if (src->is_array()) rows_to_strings(src, dst);
    else dst->set_sg(bytes_to_text(src->elems<char>(), 1));
    return;
  }
  if (src->is_array()) {
    // Checked before create_array, so that a refused type leaves dst as it was.
    if (!cvt_kernels(src->type, STRING)) refuse(src->type, STRING);
    dst->create_array(STRING, src->desc, no_zero);
    return cvt(src->nelem(), src->type, int(src->kind), src->data(), STRING, 0, dst->data());
  }
  std::string text;
  cvt(src->type, int(src->kind), src->data(), STRING, 0, &text);
  dst->set_sg(std::move(text));
}

}  // namespace tq
