// SHIFT: moves the elements of an array cyclically, as one sequence or along each dimension.
#include "core/tq_thread.h"
#include "builtins/tq_args.h"

namespace tq {

static std::vector<int32_t> shift_args(const s_arg& a) {
  const c_data* first = a.args[1];
  if (a.count == 2 && first->is_array()) {
    if (first->desc->ndim > 1) throw c_error(err_invalid_dimension, s_arg::pos(1), int(first->desc->ndim));
    return numbers_of<int32_t>(first);
  }
  std::vector<int32_t> shifts;
  for (int i = 1; i < a.count; ++i) shifts.push_back(int_arg(a, i));
  return shifts;
}

void sf_shift(const s_arg& a) {
  c_data* const array = a.args[0];
  array->check_def(s_arg::pos(0));
  if (array->is_scalar()) return a.result->assign(array);
  std::vector<int32_t> shifts = shift_args(a);
  const c_array_desc& d = *array->desc;
  if (d.nelem == 1) return a.result->assign(array);
  if (shifts.size() > 1 && shifts.size() != d.ndim) throw c_error(err_invalid_dimension, s_arg::pos(0), int(d.ndim));

  // One shift treats the array as a vector.
  std::vector<int32_t> extents(d.dims.begin(), d.dims.begin() + d.ndim);
  if (shifts.size() == 1) extents.assign(1, d.nelem);
  for (size_t k = 0; k < shifts.size(); ++k) {
    shifts[k] %= extents[k];
    if (shifts[k] < 0) shifts[k] += extents[k];
  }

  c_data::e_type t;
  unsigned sid;
  const c_struct_desc* layout;
  int size;
  array->get_type_info(t, sid, layout, size);
  a.result->create_array(t, sid, layout, &d, c_data::no_zero);
  const int32_t width = extents[0], at = shifts[0];
  const auto copy = [&](int32_t n, int64_t from, int64_t to) {
    c_data::cvt(n, t, int(sid), array->elems<char>() + from * size, t, int(sid), a.result->elems<char>() + to * size);
  };
  const auto move_row = [&](int32_t row) {
    int64_t to = 0, stride = width;
    for (size_t k = 1, rest = row; k < extents.size(); ++k) {
      to += (int64_t(rest % extents[k]) + shifts[k]) % extents[k] * stride;
      rest /= extents[k];
      stride *= extents[k];
    }
    const int64_t from = int64_t(row) * width;
    copy(width - at, from, to + at);
    copy(at, from + width - at, to);
  };
  const int32_t rows = d.nelem / width, limit = layout ? INT32_MAX : 200000 / width + 2;
  run_blocks(rows, 1 + 16384 / width, limit, [&](int32_t, int32_t first, int32_t count) {
    for (int32_t i = 0; i < count; ++i) move_row(first + i);
  });
}

}  // namespace tq
