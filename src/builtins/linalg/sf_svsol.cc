// SVSOL: solves a linear system by its singular values and vectors. Small singular values don't count.
#include "builtins/linalg/tq_linalg.h"

namespace tq {

TQ_KEYWORDS(sf_svsol, double, zero);

// The singular values up to this one are taken for 0.
static double largest_zero(const s_arg& a) {
  const c_data* const zero = a.key(k_zero);
  if (!zero) return 0;
  zero->check_scalar(s_arg::key_pos(k_zero));
  zero->check_num(s_arg::key_pos(k_zero));
  double value;
  c_data::cvt(zero->type, 0, zero->data(), c_data::DOUBLE, 0, &value);
  return value < 0 ? 0 : value;
}

void sf_svsol(const s_arg& a) {
  using namespace linalg;
  c_data** const v = a.args;
  const c_array_desc& d = *array_arg(a, 0, 2)->desc;
  const int32_t n = d.extent(0), m = d.extent(1);
  check_length(array_arg(a, 1, 1), n, s_arg::pos(1));
  check_extents(array_arg(a, 2, 2), n, n, s_arg::pos(2));
  check_length(array_arg(a, 3, 1), m, s_arg::pos(3));
  const double zero = largest_zero(a);
  with_precision(working_type(a.key(k_double), {v[0], v[1], v[2], v[3]}), [&]<class T>() {
    const c_columns<T> left(v[0]), values(v[1]), right(v[2]), b(v[3]);
    a.result->create_vector(type_of<T>(), n, c_data::zero);
    T* const x = a.result->elems<T>();
    for (int32_t k = 0; k < n; ++k) {
      const T value = values(k, 0);
      if (!(zero < std::abs(value))) continue;
      T sum = 0;
      for (int32_t i = 0; i < m; ++i) sum += left(i, k) * b(i, 0);
      const T part = sum / value;
      for (int32_t i = 0; i < n; ++i) x[i] += right(i, k) * part;
    }
  });
}

}  // namespace tq
