// REFORM: an array with other dimensions, or without those of extent 1. The elements stay where they are.
#include "builtins/array/tq_in_place.h"

namespace tq {

TQ_KEYWORDS(sf_reform, overwrite);

void sf_reform(const s_arg& a) {
  const c_data* const array = a.args[0];
  array->check_def(s_arg::pos(0));
  c_array_desc shape;
  if (a.count > 1) {
    shape.init(a.count - 1, a.args + 1, c_array_desc::keep_trailing);
    if (shape.nelem != array->nelem())
      throw c_error(err_size_mismatch,
                    std::to_string(array->nelem()) + " elements can't fill " + std::to_string(shape.nelem));
  } else if (array->is_array()) {
    shape = *array->desc;
    shape.reform();
  } else {
    const int32_t one = 1;
    shape.reform(1, &one, 1);
  }
  c_data* const value = value_to_change(a, a.key_set(k_overwrite), &shape);
  if (value->is_scalar()) {
    c_data vector;
    vector.scalar_to_array(value);
    value->free_and_move(&vector);
  }
  *value->desc = shape;
}

}  // namespace tq
