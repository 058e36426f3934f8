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
  for (int i : {0, 2}) array_arg(a, i, 2);
  const int32_t n = v[0]->desc->extent(0), m = v[0]->nelem() / n;
  check_length(array_arg(a, 1, 1), n, s_arg::pos(1));
  check_extents(v[2], n, n, s_arg::pos(2));
  check_length(array_arg(a, 3, 1), m, s_arg::pos(3));
  const double zero = largest_zero(a);
  with_precision(working_type(a.key(k_double), {v[0], v[1], v[2], v[3]}), [&]<class T>() {
    c_auto_mem<8> memory[4];
    const auto elements = [&](int i) {
      return static_cast<const T*>(arg_same(v[i]->type, v[i], type_of<T>(), sizeof(T), memory[i]));
    };
    const T *const left = elements(0), *const values = elements(1), *const right = elements(2), *const b = elements(3);
    const c_scratch<T> parts(n);  // how much of each right vector the solution holds
    share_work(n, 128, 16.0 * m, [&](int32_t first, int32_t count) {
      multiply(false, count, 1, m, T(1), left + first, n, b, m, T(0), &parts[first], n);
    });
    for (int32_t k = 0; k < n; ++k) parts[k] = zero < std::abs(values[k]) ? parts[k] / values[k] : T(0);
    a.result->create_vector(type_of<T>(), n, c_data::no_zero);
    share_work(n, 128, 16.0 * n, [&](int32_t first, int32_t count) {
      multiply(true, count, 1, n, T(1), right + int64_t(first) * n, n, parts.data(), n, T(0),
               a.result->elems<T>() + first, n);
    });
  });
}

}  // namespace tq
