// The driver for functions of three numbers.
#include "builtins/elementary/tq_element_fun.h"
#include "core/tq_thread.h"

namespace tq {

// Goes over the arguments twice: the first pass checks them and settles shape and type, the second
// converts each to DOUBLE, so that f sees nothing else and a FLOAT result is rounded at the very
// end. No conversion starts before all three have passed their checks. Among arrays of equal
// length the first gives the shape: lengths 5, 3 and 3 take that of the second argument. The
// result is created before the blocks run, because they write straight into its elements.
void apply_fun3(const s_arg& a, double (*f)(double, double, double)) {
  c_auto_mem<4> values[3];
  const double* p[3];
  const c_data* shape = nullptr;
  bool is_double = false;
  for (int i = 0; i < 3; ++i) {
    const c_data* v = a.args[i];
    v->check_def(s_arg::pos(i));
    v->check_pod(s_arg::pos(i));
    if (v->is_array() && (!shape || v->nelem() < shape->nelem())) shape = v;
    if (v->type == c_data::DOUBLE) is_double = true;
  }
  for (int i = 0; i < 3; ++i) {
    const c_data* v = a.args[i];
    values[i].alloc(v->nelem(), sizeof(double));
    c_data::cvt(v->nelem(), v->type, 0, v->data(), c_data::DOUBLE, 0, values[i].data);
    p[i] = static_cast<const double*>(values[i].data);
  }
  const c_data::e_type t = is_double ? c_data::DOUBLE : c_data::FLOAT;
  if (shape) a.result->create_array(t, shape->desc, c_data::no_zero);
  else a.result->create_scalar(t);
  int step[3];  // a scalar stays at its only element
  for (int i = 0; i < 3; ++i) step[i] = a.args[i]->is_array();
  run_blocks(a.result->nelem(), 1 << 12, 30000, [&](int32_t, int32_t first, int32_t count) {
    for (int32_t i = first; i < first + count; ++i) {
      const double value = f(p[0][i * step[0]], p[1][i * step[1]], p[2][i * step[2]]);
      if (is_double) a.result->elems<double>()[i] = value;
      else a.result->elems<float>()[i] = float(value);
    }
  });
}

}  // namespace tq
