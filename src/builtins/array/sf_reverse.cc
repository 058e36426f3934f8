// REVERSE: the elements along one dimension in the opposite order.
#include <algorithm>
#include "builtins/array/tq_in_place.h"

namespace tq {

TQ_KEYWORDS(sf_reverse, overwrite);

// Exchanges the runs of `inner` elements at both ends of each line, and so on towards its middle.
template <class F>
static void reverse_runs(const c_array_desc& d, unsigned k, F exchange) {
  const int64_t inner = d.fac(k), n = d.extent(k);
  for (int64_t line = 0; line < d.nelem; line += inner * n)
    for (int64_t i = 0; i < n / 2; ++i) exchange(line + i * inner, line + (n - 1 - i) * inner, inner);
}

template <class T>
static void reverse(c_data* array, unsigned k) {
  T* const v = array->elems<T>();
  reverse_runs(*array->desc, k, [v](int64_t i, int64_t j, int64_t n) { std::swap_ranges(v + i, v + i + n, v + j); });
}

static void reverse_structs(c_data* array, unsigned k) {
  char* const v = array->elems<char>();
  const int size = array->get_elem_gen();
  c_data scratch;
  scratch.create_struct(array->kind);
  reverse_runs(*array->desc, k, [&](int64_t i, int64_t j, int64_t n) {
    for (; n-- > 0; ++i, ++j) c_data::struct_swap(array->kind, v + i * size, v + j * size, size, scratch.data());
  });
}

void sf_reverse(const s_arg& a) {
  const c_data* const array = a.args[0];
  array->check_def(s_arg::pos(0));
  unsigned k = 0;
  if (a.count > 1) {
    a.args[1]->check_scalar(s_arg::pos(1));
    k = a.args[1]->cvt_u4_conv() - 1;
    if (k >= (array->is_array() ? array->desc->ndim : 0))
      throw c_error(err_invalid_dimension, s_arg::pos(1), int(k + 1));
  }
  c_data* const value = value_to_change(a, a.key_set(k_overwrite), array->shape());
  if (!value->is_array()) return;
  if (value->type == c_data::STRING) return reverse<std::string>(value, k);
  if (value->type == c_data::STRUCT) return reverse_structs(value, k);
  switch (c_data::ms_types[value->type].size) {
    case 1: return reverse<uint8_t>(value, k);
    case 2: return reverse<uint16_t>(value, k);
    case 4: return reverse<uint32_t>(value, k);
    case 8: return reverse<uint64_t>(value, k);
    default: return reverse<std::complex<double>>(value, k);
  }
}

}  // namespace tq
