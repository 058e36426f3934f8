// LONG, FLOAT and their kin: a value in another type, or bytes of a value as elements of that type.
#include <algorithm>
#include "builtins/elementary/tq_elementary.h"

namespace tq {

// Bytes of the first argument from an offset on, as they are. Only numbers have bytes that mean something.
static void reinterpret(const s_arg& a, c_data::e_type t) {
  const c_data* source = a.args[0];
  const int64_t offset = int_arg(a, 1);
  c_array_desc shape;
  int64_t count = 1;
  if (a.count > 2) {
    shape = shape_arg(a, 2);
    count = shape.nelem;
  }
  const auto& from = c_data::ms_types[source->type];
  const int64_t available = from.is_numeric ? int64_t(source->nelem()) * from.size : 0;
  const int64_t bytes = count * c_data::ms_types[t].size;
  if (offset < 0 || offset + bytes > available) throw c_error(err_range, s_arg::pos(1));
  if (a.count > 2) a.result->create_array(t, &shape, c_data::no_zero);
  else a.result->create_scalar(t);
  std::memcpy(a.result->data(), source->elems<char>() + offset, bytes);
}

void convert_value(const s_arg& a, c_data::e_type t) {
  check_args(a);
  if (a.count > 1) return reinterpret(a, t);
  c_data* source = a.args[0];
  if (source->type == t) return a.result->assign(source);
  c_data* result = a.result;
  if (source->is_array()) result->create_array(t, source->desc, c_data::no_zero);
  else result->create_scalar(t);
  c_data::cvt(source->nelem(), source->type, source->kind, source->data(), t, 0, result->data());
}

// The codes of a string's characters; several strings give a row each, as long as the longest one.
static void character_codes(const c_data* source, c_data::e_type t, c_data* result) {
  const std::string* text = source->elems<std::string>();
  const int32_t n = source->nelem();
  size_t longest = 0;
  for (int32_t i = 0; i < n; ++i) longest = std::max(longest, text[i].size());
  if (longest > INT32_MAX) throw c_error(err_too_many_elements);
  if (source->is_scalar()) {
    result->create_vector(t, std::max<int32_t>(longest, 1), c_data::zero);
  } else {
    if (!longest) throw c_error(err_never_happens);
    std::vector<int32_t> extents{int32_t(longest)};
    extents.insert(extents.end(), source->desc->dims.begin(), source->desc->dims.begin() + source->desc->ndim);
    result->create_array(t, extents.size(), extents.data(), c_data::zero);
  }
  char* row = result->elems<char>();
  for (int32_t i = 0; i < n; ++i, row += longest) std::copy(text[i].begin(), text[i].end(), row);
}

static void convert_bytes(const s_arg& a, c_data::e_type t) {
  if (a.count != 1 || a.args[0]->type != c_data::STRING) return convert_value(a, t);
  check_args(a);
  character_codes(a.args[0], t, a.result);
}

void sf_ubyte(const s_arg& a) { convert_bytes(a, c_data::BYTE); }
void sf_sbyte(const s_arg& a) { convert_bytes(a, c_data::SBYTE); }
void sf_uint(const s_arg& a) { convert_value(a, c_data::UINT); }
void sf_long(const s_arg& a) { convert_value(a, c_data::LONG); }
void sf_ulong(const s_arg& a) { convert_value(a, c_data::ULONG); }
void sf_long64(const s_arg& a) { convert_value(a, c_data::LONG64); }
void sf_ulong64(const s_arg& a) { convert_value(a, c_data::ULONG64); }
void sf_float(const s_arg& a) { convert_value(a, c_data::FLOAT); }
void sf_double(const s_arg& a) { convert_value(a, c_data::DOUBLE); }

}  // namespace tq
