// MAKE_ARRAY: an array of any type and shape, cleared, filled with a value or with its indices.
#include "builtins/tq_args.h"
#include "subscript/tq_subscript.h"

namespace tq {

TQ_KEYWORDS(sf_make_array, byte, complex, dcomplex, dimension, double, float, index, integer, l64,
            long, nozero, obj, ptr, size, string, type, uint, ul64, ulong, value);
enum e_key {
  key_byte, key_complex, key_dcomplex, key_dimension, key_double, key_float, key_index, key_integer, key_l64, key_long,
  key_nozero, key_obj, key_ptr, key_size, key_string, key_type, key_uint, key_ul64, key_ulong, key_value
};

static std::vector<int32_t> size_numbers(const c_data* size) {
  std::vector<int32_t> numbers(size->nelem());
  c_data::cvt(size->nelem(), size->type, size->kind, size->data(), c_data::LONG, 0, numbers.data());
  return numbers;
}

// By a keyword of its own, by TYPE, by the value, or by the code that follows the extents in SIZE. Of the first two
// only one is taken.
static c_data::e_type wanted_type(const s_arg& a) {
  static constexpr struct { int key; c_data::e_type type; } selectors[] = {
      {key_byte, c_data::BYTE},       {key_uint, c_data::UINT},         {key_integer, c_data::INT},
      {key_long, c_data::LONG},       {key_ulong, c_data::ULONG},       {key_l64, c_data::LONG64},
      {key_ul64, c_data::ULONG64},    {key_float, c_data::FLOAT},       {key_double, c_data::DOUBLE},
      {key_complex, c_data::COMPLEX}, {key_dcomplex, c_data::DCOMPLEX}, {key_string, c_data::STRING},
      {key_ptr, c_data::POINTER},     {key_obj, c_data::OBJREF}};
  c_data::e_type type = c_data::FLOAT;
  int chosen = 0;
  for (const auto& s : selectors) {
    if (!a.key_set(s.key)) continue;
    type = s.type;
    ++chosen;
  }
  if (const c_data* code = a.key(key_type)) {
    code->check_scalar(s_arg::key_pos(key_type));
    const int32_t n = code->cvt_im();
    if (n < 0 || n > 15) throw c_error(err_range, s_arg::key_pos(key_type));
    if (n > 0) type = c_data::get_type_public(n);
    ++chosen;
  } else if (a.key(key_value) && !chosen) {
    type = a.key(key_value)->type;
  } else if (a.key(key_size) && !chosen) {
    const std::vector<int32_t> size = size_numbers(a.key(key_size));
    const int64_t place = int64_t(size[0]) + 1;
    if (place > 1 && place < int64_t(size.size())) {
      if (size[place] < 1 || size[place] > 15) throw c_error(err_range, s_arg::key_pos(key_size));
      type = c_data::get_type_public(size[place]);
    }
  }
  if (chosen >= 2) throw c_error(err_keyword_combination);
  return type;
}

// The shape in a vector as SIZE returns it: the number of dimensions, then their extents, all of which are kept.
static c_array_desc shape_of_size(const c_data* size) {
  const std::vector<int32_t> values = size_numbers(size);
  if (values[0] < 1 || size_t(values[0]) >= values.size()) throw c_error(err_range, s_arg::key_pos(key_size));
  c_data extents(c_data::seg_temp);
  extents.create_vector(c_data::LONG, values[0], c_data::no_zero);
  std::copy_n(values.begin() + 1, values[0], extents.elems<int32_t>());
  c_data* list = &extents;
  c_array_desc shape;
  try {
    shape.init(1, &list, c_array_desc::keep_trailing);
  } catch (c_error& e) {
    e.data = nullptr;  // the error outlives the list, so it names the keyword
    e.position = s_arg::key_pos(key_size);
    throw;
  }
  return shape;
}

static c_array_desc wanted_shape(const s_arg& a) {
  const c_data* size = a.key(key_size);
  c_data* dimension = a.key(key_dimension);
  if ((a.count > 0) == (size || dimension)) throw c_error(err_keyword_combination);
  if (a.count) return shape_arg(a, 0);
  if (size) return shape_of_size(size);
  c_array_desc shape;
  shape.init(1, &dimension, c_array_desc::drop_trailing);
  return shape;
}

void sf_make_array(const s_arg& a) {
  const c_data* value = a.key(key_value);
  if (value) value->check_scalar(s_arg::key_pos(key_value));
  if (const c_data* size = a.key(key_size)) {
    size->check_array(s_arg::key_pos(key_size));
    size->check_num(s_arg::key_pos(key_size));
  }
  const c_data::e_type type = wanted_type(a);
  const bool is_heap = type == c_data::POINTER || type == c_data::OBJREF;
  const bool index = a.key_set(key_index);
  const c_array_desc shape = wanted_shape(a);
  if (index && (value || is_heap)) throw c_error(err_keyword_combination);
  if (type == c_data::STRUCT) throw c_error(err_invalid_type, c_data::ms_types[type].name);

  const bool fill = value && !is_heap;
  c_data element;
  if (fill) {
    element.create_scalar(type, 0);
    c_data::cvt(value->type, value->kind, value->data(), type, 0, element.data());
  }
  const bool clear = is_heap || !(index || fill || a.key_set(key_nozero));
  a.result->create_array(type, &shape, clear ? c_data::zero : c_data::no_zero);
  if (index) a.result->indgen();
  if (fill) c_view(a.result).fill(element.data());
}

}  // namespace tq
