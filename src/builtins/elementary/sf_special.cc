// The error, gamma, beta and Bessel functions.
#include <cmath>
#include "builtins/elementary/tq_element_fun.h"
#include "host/tq_special.h"

namespace tq {

using t_c4 = std::complex<float>;
using t_c8 = std::complex<double>;

// real_fun1 takes the function as a template argument, so the three error functions differ in
// nothing but that name.
void sf_erf(const s_arg& a) { a.machine->una_minor_fun(real_fun1<std::erf>, a.args[0], a.result); }
void sf_erfc(const s_arg& a) { a.machine->una_minor_fun(real_fun1<std::erfc>, a.args[0], a.result); }
void sf_erfcx(const s_arg& a) { a.machine->una_minor_fun(real_fun1<special::erfcx>, a.args[0], a.result); }

// ---- gamma and beta ----

void sf_gamma(const s_arg& a) {
  // One entry for each type: float, double, then single and double complex. Single complex numbers
  // are widened to t_c8, computed there and narrowed at the end.
  static constexpr s_fun1 fun{[](float x) { return std::tgamma(x); }, [](double x) { return std::tgamma(x); },
                              [](t_c4 z) { return t_c4(special::gamma(t_c8(z))); }, special::gamma};
  a.machine->una_minor_fun(fun, a.args[0], a.result);
}

void sf_lngamma(const s_arg& a) {
  // Unlike in sf_gamma, float goes through double as well, so that only the final value is rounded
  // to single precision.
  static constexpr s_fun1 fun{[](float x) { return float(special::lngamma(double(x))); }, special::lngamma,
                              [](t_c4 z) { return t_c4(special::lngamma(t_c8(z))); }, special::lngamma};
  a.machine->una_minor_fun(fun, a.args[0], a.result);
}

void sf_igamma(const s_arg& a) {
  a.machine->bin_minor_fun(real_fun2<special::igamma>, a.args[0], a.args[1], a.result);
}

TQ_KEYWORDS(sf_beta, double);  // without effect: the arguments decide
void sf_beta(const s_arg& a) {
  // Both arguments are widened before the call, and only the result is narrowed. The bare
  // special::beta appears twice: the type of the entry it fills selects the real or the complex
  // form.
  static constexpr s_fun2 fun{[](float x, float y) { return float(special::beta(double(x), double(y))); },
                              special::beta,
                              [](t_c4 x, t_c4 y) { return t_c4(special::beta(t_c8(x), t_c8(y))); },
                              special::beta};
  a.machine->bin_minor_fun(fun, a.args[0], a.args[1], a.result);
}

TQ_KEYWORDS(sf_ibeta, double);
void sf_ibeta(const s_arg& a) { apply_fun3(a, special::ibeta); }

// ---- Bessel functions ----

template <double (*f)(double, double)>
static void bessel(const s_arg& a) {
  // The second argument is read just below, so a call with only one has to stop here.
  if (a.count < 2) throw c_error(err_too_few_args);
  // As f is a template argument, each Bessel function gets its own real_fun2 without a choice at
  // run time.
  a.machine->bin_minor_fun(real_fun2<f>, a.args[0], a.args[1], a.result);
}

TQ_KEYWORDS(sf_beseli, double, iter);
TQ_KEYWORDS(sf_beselj, double, iter);
TQ_KEYWORDS(sf_beselk, double, iter);
TQ_KEYWORDS(sf_besely, double, iter);
void sf_beseli(const s_arg& a) { bessel<special::bessel_i>(a); }
void sf_beselj(const s_arg& a) { bessel<special::bessel_j>(a); }
void sf_beselk(const s_arg& a) { bessel<special::bessel_k>(a); }
void sf_besely(const s_arg& a) { bessel<special::bessel_y>(a); }

}  // namespace tq
