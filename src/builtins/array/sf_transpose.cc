// TRANSPOSE: the dimensions of an array in the opposite order, or in the one that a second argument gives.
#include <algorithm>
#include "builtins/array/tq_reorder.h"
#include "builtins/tq_args.h"

namespace tq {

// Which dimension of the array becomes dimension k of the result.
static std::vector<uint32_t> dimension_order(const s_arg& a, unsigned ndim) {
  if (a.count < 2) {
    std::vector<uint32_t> order(ndim);
    for (unsigned k = 0; k < ndim; ++k) order[k] = ndim - 1 - k;
    return order;
  }
  const c_data* given = a.args[1];
  given->check_array(s_arg::pos(1));
  if (given->nelem() != int32_t(ndim)) throw c_error(err_invalid_dimension, s_arg::pos(1), given->nelem());
  const std::vector<uint32_t> order = numbers_of<uint32_t>(given);
  for (auto k = order.begin(); k != order.end(); ++k) {
    if (*k >= ndim) throw c_error(err_range, s_arg::pos(1));
    if (std::find(order.begin(), k, *k) != k) throw c_error(err_invalid_dimension, s_arg::pos(1), int(*k));
  }
  return order;
}

void sf_transpose(const s_arg& a) {
  c_data* const array = a.args[0];
  array->check_array(s_arg::pos(0));
  const c_array_desc& d = *array->desc;
  if (d.ndim == 1 && a.count < 2) {
    const int32_t extents[] = {1, d.nelem};
    a.result->assign(array);
    a.result->desc->reform(2, extents, extents[1]);
    return;
  }
  const std::vector<uint32_t> order = dimension_order(a, d.ndim);
  if (std::is_sorted(order.begin(), order.end())) return a.result->assign(array);

  std::vector<int32_t> extents;
  std::vector<int64_t> steps;
  for (uint32_t k : order) {
    extents.push_back(d.extent(k));
    steps.push_back(d.fac(k));
  }
  c_array_desc shape;
  if (d.ndim == 2 && d.nelem > 1) shape = matrix_shape(array->type, extents[0], extents[1]);
  else shape.reform(d.ndim, extents.data(), d.nelem);
  reorder(array, 0, steps.data(), shape, a.result);
}

}  // namespace tq
