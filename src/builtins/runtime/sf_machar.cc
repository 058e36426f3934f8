// MACHAR: the parameters of floating-point arithmetic.
#include <limits>
#include "session/tq_fields.h"
#include "builtins/tq_args.h"
#include "session/tq_session.h"

namespace tq {

TQ_KEYWORDS(sf_machar, double);

template <class T>
static c_fields parameters(int exponent_bits) {
  using limits = std::numeric_limits<T>;
  constexpr int rounds_and_underflows_gradually = 5;
  c_fields f;
  f.add("IBETA", 2).add("IT", limits::digits).add("IRND", rounds_and_underflows_gradually).add("NGRD", 0);
  f.add("MACHEP", 1 - limits::digits).add("NEGEP", -limits::digits).add("IEXP", exponent_bits);
  f.add("MINEXP", limits::min_exponent).add("MAXEXP", limits::max_exponent);
  f.add("EPS", limits::epsilon()).add("EPSNEG", limits::epsilon() / 2).add("XMIN", limits::min());
  f.add("XMAX", limits::max());
  return f;
}

// A structure of that name that the program has defined before is filled field by field.
void sf_machar(const s_arg& a) {
  const bool is_double = a.key_set(k_double);
  const c_fields f = is_double ? parameters<double>(11) : parameters<float>(8);
  a.session->make_struct(is_double ? "DMACHAR" : "MACHAR", f, a.result);
}

}  // namespace tq
