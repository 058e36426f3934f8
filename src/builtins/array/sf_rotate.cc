// ROTATE: a vector or matrix turned by multiples of 90 degrees, transposed first for the directions from 4 on.
#include "builtins/array/tq_reorder.h"
#include "builtins/tq_args.h"

namespace tq {

// How the result walks through the array for each direction.
static constexpr struct { bool transposed, x_backwards, y_backwards; } directions[] = {
    {false, false, false}, {true, true, false}, {false, true, true}, {true, false, true},
    {true, false, false}, {false, true, false}, {true, true, true}, {false, false, true}};

void sf_rotate(const s_arg& a) {
  const c_data* const array = a.args[0];
  array->check_array(s_arg::pos(0));
  if (array->desc->ndim > 2) throw c_error(err_invalid_dimension, s_arg::pos(0), int(array->desc->ndim));
  const auto turn = directions[int_arg(a, 1) & 7];

  int32_t width = array->desc->extent(0), height = array->desc->nelem / width;
  int64_t steps[] = {1, width};
  if (turn.transposed) {
    std::swap(steps[0], steps[1]);
    std::swap(width, height);
  }
  int64_t first = 0;
  if (turn.x_backwards) {
    first += (width - 1) * steps[0];
    steps[0] = -steps[0];
  }
  if (turn.y_backwards) {
    first += (height - 1) * steps[1];
    steps[1] = -steps[1];
  }
  reorder(array, first, steps, matrix_shape(array->type, width, height), a.result);
}

}  // namespace tq
