// ARRAY_INDICES: turns places that count through a whole array into one subscript for each dimension.
#include "core/tq_thread.h"
#include "builtins/tq_args.h"

namespace tq {

void sf_array_indices(const s_arg& a) {
  const c_data *array = a.args[0], *index = a.args[1];
  array->check_def(s_arg::pos(0));
  index->check_def(s_arg::pos(1));
  index->check_pod(s_arg::pos(1));
  const c_array_desc* d = array->shape();
  const int32_t n = d ? int32_t(d->ndim) : 1, m = index->nelem();
  const int32_t extents[] = {n, m};
  if (index->is_scalar() && n == 1) a.result->set_i4(0);
  else if (n == 1) a.result->create_vector(c_data::LONG, m, c_data::no_zero);
  else a.result->create_array(c_data::LONG, index->is_scalar() ? 1 : 2, extents, c_data::no_zero);

  constexpr int32_t block = 2000;
  run_blocks(m, block, 100000, [&](int32_t, int32_t first, int32_t count) {
    int64_t places[block];  // as wide as any index, so that none wraps around into the array
    const char* from = index->elems<char>() + int64_t(first) * c_data::ms_types[index->type].size;
    c_data::cvt(count, index->type, 0, from, c_data::LONG64, 0, places);
    int32_t* to = a.result->elems<int32_t>() + int64_t(first) * n;
    for (int32_t i = 0; i < count; ++i, to += n) {
      if (uint64_t(places[i]) >= uint64_t(array->nelem())) throw c_error(err_range, s_arg::pos(1));
      int32_t rest = int32_t(places[i]);
      for (int32_t k = n - 1; k > 0; --k) {
        to[k] = rest / d->fac(k);
        rest -= to[k] * d->fac(k);
      }
      to[0] = rest;
    }
  });
}

}  // namespace tq
