// MAKE_ARRAY: an array of any type and shape, cleared, filled with a value or with its indices.
#include "builtins/tq_args.h"
#include "builtins/tq_excluded.h"
#include "subscript/tq_subscript.h"

namespace tq {

// Settles type and shape separately from the arguments and keywords, then creates the array and
// gives it its contents. The type comes from wanted_type and the shape from wanted_shape; SIZE can
// supply both. VALUE and SIZE are checked before that, because wanted_type reads them directly.
// What happens to the elements depends on the type too, as references are neither filled nor
// numbered.
TQ_KEYWORDS(sf_make_array, byte, complex, dcomplex, dimension, double, float, index, integer, l64, long, nozero, obj,
            ptr, size, string, type, uint, ul64, ulong, value);

// By a keyword of its own, by TYPE, by the value, or by the code that follows the extents in SIZE. Of the first two
// only one is taken.
static c_data::e_type wanted_type(const s_arg& a) {
  static constexpr struct { int key; c_data::e_type type; } selectors[] = {
      {k_byte, c_data::BYTE},       {k_uint, c_data::UINT},         {k_integer, c_data::INT},
      {k_long, c_data::LONG},       {k_ulong, c_data::ULONG},       {k_l64, c_data::LONG64},
      {k_ul64, c_data::ULONG64},    {k_float, c_data::FLOAT},       {k_double, c_data::DOUBLE},
      {k_complex, c_data::COMPLEX}, {k_dcomplex, c_data::DCOMPLEX}, {k_string, c_data::STRING},
      {k_ptr, c_data::POINTER},     {k_obj, c_data::OBJREF}};
  c_data::e_type type = c_data::FLOAT;
  int chosen = 0;
  for (const auto& s : selectors) {
    if (!a.key_set(s.key)) continue;
    type = s.type;
    ++chosen;
  }
  // TYPE counts as a choice even when it is 0, so TYPE = 0 with a VALUE of any type gives FLOAT.
  if (a.key(k_type)) {
    const int32_t n = int_key(a, k_type, 0, 0, 15);
    if (n > 0) type = c_data::get_type_public(n);
    ++chosen;
  } else if (a.key(k_value) && !chosen) {
    type = a.key(k_value)->type;
  } else if (a.key(k_size) && !chosen) {
    const std::vector<int32_t> size = numbers_of<int32_t>(a.key(k_size));
    // The code follows the extents: in 2, 3, 4, 5 the count 2 leads to place 3, where the code 5
    // stands. The sum is formed in 64 bits so that a huge count cannot overflow. A vector that
    // ends with its extents leaves the type FLOAT.
    const int64_t place = int64_t(size[0]) + 1;
    if (place > 1 && place < int64_t(size.size())) {
      if (size[place] < 1 || size[place] > 15) throw c_error(err_range, s_arg::key_pos(k_size));
      type = c_data::get_type_public(size[place]);
    }
  }
  if (chosen >= 2)
    throw excluded_keys(a,
                        {k_byte, k_uint, k_integer, k_long, k_ulong, k_l64, k_ul64, k_float, k_double, k_complex,
                         k_dcomplex, k_string, k_ptr, k_obj},
                        {k_type});
  return type;
}

// The shape in a vector as SIZE returns it: the number of dimensions, then their extents, all of which are kept.
static c_array_desc shape_of_size(const c_data* size) {
  const std::vector<int32_t> values = numbers_of<int32_t>(size);
  // The count must be smaller than the vector's length, or copy_n below would read past its end.
  if (values[0] < 1 || size_t(values[0]) >= values.size()) throw c_error(err_range, s_arg::key_pos(k_size));
  c_data extents(c_data::seg_temp);
  extents.create_vector(c_data::LONG, values[0], c_data::no_zero);
  std::copy_n(values.begin() + 1, values[0], extents.elems<int32_t>());
  c_data* list = &extents;
  c_array_desc shape;
  try {
    shape.init(1, &list, c_array_desc::keep_trailing);
  } catch (c_error& e) {
    e.data = nullptr;  // the error outlives the list, so it names the keyword
    e.position = s_arg::key_pos(k_size);
    throw;
  }
  return shape;
}

static c_array_desc wanted_shape(const s_arg& a) {
  const c_data* size = a.key(k_size);
  c_data* dimension = a.key(k_dimension);
  // Both sides equal means that the shape is given twice or not at all. SIZE together with
  // DIMENSION passes, and SIZE then gives the shape.
  if ((a.count > 0) == (size || dimension))
    throw c_error(err_keyword_combination, a.count ? "dimensions are given twice" : "no dimensions are given");
  if (a.count) return shape_arg(a, 0);
  if (size) return shape_of_size(size);
  c_array_desc shape;
  shape.init(1, &dimension, c_array_desc::drop_trailing);
  return shape;
}

void sf_make_array(const s_arg& a) {
  const c_data* value = a.key(k_value);
  if (value) value->check_scalar(s_arg::key_pos(k_value));
  if (const c_data* size = a.key(k_size)) {
    size->check_array(s_arg::key_pos(k_size));
    size->check_num(s_arg::key_pos(k_size));
  }
  const c_data::e_type type = wanted_type(a);
  const bool is_heap = type == c_data::POINTER || type == c_data::OBJREF;
  const bool index = a.key_set(k_index);
  const c_array_desc shape = wanted_shape(a);
  if (index && value) throw excluded_keys(a, {k_index}, {k_value});
  if (index && is_heap) throw c_error(err_keyword_combination, "INDEX needs numbers");
  if (type == c_data::STRUCT) throw c_error(err_invalid_type, c_data::ms_types[type].name);

  // For pointers and objects VALUE can decide the type but is not copied; their elements stay
  // cleared.
  const bool fill = value && !is_heap;
  c_data element;
  if (fill) {
    element.create_scalar(type, 0);
    // The value is converted once, and fill then repeats the finished element.
    c_data::cvt(value->type, value->kind, value->data(), type, 0, element.data());
  }
  // Clearing is left out where INDEX or the fill writes the elements anyway, or where NOZERO
  // allows arbitrary contents. References are cleared even with NOZERO, so that no element holds
  // an arbitrary id.
  const bool clear = is_heap || !(index || fill || a.key_set(k_nozero));
  a.result->create_array(type, &shape, clear ? c_data::zero : c_data::no_zero);
  if (index) a.result->indgen();
  if (fill) c_view(a.result).fill(element.data());
}

}  // namespace tq
