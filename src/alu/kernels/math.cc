// The elementary functions that have opcodes. Integers and texts are computed in FLOAT.
#include <cmath>
#include "alu/kernels/kernel.h"

namespace tq::alu {

struct c_math {
  static constexpr s_una_rule rule(e_type t) {
    if (is_integer(t) || t == c_data::STRING) t = c_data::FLOAT;
    return is_numeric(t) ? s_una_rule{t, t} : una_refused;
  }
};

#define TQ_MATH(name, function)                                               \
  struct c_##name : c_math {                                                  \
    template <class T> T operator()(const T& v) const { return std::function(v); } \
  };                                                                          \
  const t_una_table una_##name = una_table<c_##name>

TQ_MATH(alog, log);
TQ_MATH(cos, cos);
TQ_MATH(exp, exp);
TQ_MATH(sin, sin);
TQ_MATH(sqrt, sqrt);
TQ_MATH(tan, tan);

struct c_alog10 : c_math {
  template <class T>
  T operator()(const T& v) const {
    if constexpr (is_cplx<T>) return std::log(v) / typename T::value_type(M_LN10);
    else return std::log10(v);
  }
};
const t_una_table una_alog10 = una_table<c_alog10>;

}  // namespace tq::alu
