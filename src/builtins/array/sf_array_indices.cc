// ARRAY_INDICES: turns places that count through a whole array into one subscript for each dimension.
#include "session/tq_system.h"

namespace tq {

void sf_array_indices(const s_arg& a) {
  const c_data *array = a.args[0], *index = a.args[1];
  array->check_def(s_arg::pos(0));
  index->check_def(s_arg::pos(1));
  index->check_pod(s_arg::pos(1));
  const int32_t m = index->nelem();
  std::vector<int32_t> places(m);
  c_data::cvt(m, index->type, 0, index->data(), c_data::LONG, 0, places.data());
  for (int32_t place : places)
    if (uint32_t(place) >= uint32_t(array->nelem())) throw c_error(err_range);

  const c_array_desc* d = array->shape();
  const int32_t n = d ? int32_t(d->ndim) : 1;
  if (index->is_scalar() && n == 1) return a.result->set_i4(places[0]);
  const int32_t extents[] = {n, m};
  if (n == 1) a.result->create_vector(c_data::LONG, m, c_data::no_zero);
  else a.result->create_array(c_data::LONG, index->is_scalar() ? 1 : 2, extents, c_data::no_zero);
  int32_t* to = a.result->elems<int32_t>();
  for (int32_t place : places) {
    for (int32_t k = n; k-- > 0;) {
      const int32_t stride = k ? d->fac(k) : 1;
      to[k] = place / stride;
      place %= stride;
    }
    to += n;
  }
}

}  // namespace tq
