// The inverse trigonometric functions ACOS, ASIN and ATAN, and the hyperbolic ones.
#include "session/tq_system.h"

namespace tq {

using t_c4 = std::complex<float>;
using t_c8 = std::complex<double>;

// COMPLEX values are computed in double precision, except by ATAN of two numbers.
template <t_c8 (*f)(t_c8)>
static t_c4 in_double(t_c4 z) { return t_c4(f(t_c8(z))); }

// On the branch cuts a negative zero counts as positive, which adding zero makes it.
static t_c8 above_cut(t_c8 z) { return {z.real(), z.imag() + 0.0}; }
static t_c8 acos_c8(t_c8 z) { return std::acos(above_cut(z)); }
static t_c8 asin_c8(t_c8 z) { return std::asin(above_cut(z)); }
static t_c8 atan_c8(t_c8 z) { return std::atan(z); }

// The angle of the point (x, y) continued to complex coordinates.
template <class T>
static std::complex<T> atan2_complex(std::complex<T> y, std::complex<T> x) {
  const std::complex<T> radius = std::sqrt(y * y + x * x);
  const std::complex<T> point(x.real() - y.imag(), x.imag() + y.real());
  const std::complex<T> l = std::log(point / radius);
  return {l.imag(), -l.real()};
}

static constexpr auto acos_real = [](auto v) { return std::acos(v); };
static constexpr auto asin_real = [](auto v) { return std::asin(v); };
static constexpr auto atan_real = [](auto v) { return std::atan(v); };
static constexpr auto atan2_real = [](auto y, auto x) { return std::atan2(y, x); };
static constexpr auto cosh_any = [](auto v) { return std::cosh(v); };
static constexpr auto sinh_any = [](auto v) { return std::sinh(v); };
static constexpr auto tanh_any = [](auto v) { return std::tanh(v); };

template <class F>
static void apply(F f, const s_arg& a) {
  a.machine->una_minor_fun({f, f, f, f}, a.args[0], a.result);
}

void sf_acos(const s_arg& a) {
  a.machine->una_minor_fun({acos_real, acos_real, in_double<acos_c8>, acos_c8}, a.args[0], a.result);
}
void sf_asin(const s_arg& a) {
  a.machine->una_minor_fun({asin_real, asin_real, in_double<asin_c8>, asin_c8}, a.args[0], a.result);
}
void sf_cosh(const s_arg& a) { apply(cosh_any, a); }
void sf_sinh(const s_arg& a) { apply(sinh_any, a); }
void sf_tanh(const s_arg& a) { apply(tanh_any, a); }

void sf_atan(const s_arg& a) {
  if (a.count == 1)
    return a.machine->una_minor_fun({atan_real, atan_real, in_double<atan_c8>, atan_c8}, a.args[0], a.result);
  a.machine->bin_minor_fun({atan2_real, atan2_real, atan2_complex<float>, atan2_complex<double>}, a.args[0], a.args[1],
                           a.result);
}

}  // namespace tq
