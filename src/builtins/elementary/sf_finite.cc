// FINITE: whether numbers are finite, or infinite, or no numbers, the latter two also by their sign.
#include <cmath>
#include "builtins/tq_args.h"

namespace tq {

// Chooses a test from the keywords and lets the machine apply it to the argument. The test travels
// as an s_test1, which test_of fills with one instance of answer for each real and complex
// floating type, and with a fixed number for integers. The predicates are lambdas without
// captures, so their type alone is enough to call them.
TQ_KEYWORDS(sf_finite, infinity, nan, sign);

static constexpr auto is_finite = [](auto v) { return std::isfinite(v); };
static constexpr auto is_inf = [](auto v) { return std::isinf(v); };
static constexpr auto is_pos_inf = [](auto v) { return std::isinf(v) && !std::signbit(v); };
static constexpr auto is_neg_inf = [](auto v) { return std::isinf(v) && std::signbit(v); };
static constexpr auto is_nan = [](auto v) { return std::isnan(v); };
static constexpr auto is_pos_nan = [](auto v) { return std::isnan(v) && !std::signbit(v); };
static constexpr auto is_neg_nan = [](auto v) { return std::isnan(v) && std::signbit(v); };

// F() makes a new predicate from its type, which works only while the lambdas capture nothing.
template <class F, class T>
static void answer(const T* v, uint8_t* answers, int32_t n) {
  for (int32_t i = 0; i < n; ++i) answers[i] = F()(v[i]);
}

// F tests real elements and Complex whole complex ones. The value of integers is 1 for the test
// for finite numbers and 0 for the others, since an integer is neither infinite nor NaN.
template <class F, class Complex>
static constexpr s_test1 test_of(F, Complex, uint8_t integers) {
  return {answer<F, float>, answer<F, double>, answer<Complex, std::complex<float>>,
          answer<Complex, std::complex<double>>, integers};
}

// A complex number passes if one of its parts does.
template <class F>
static constexpr s_test1 test_of(F f) {
  return test_of(f, [](auto z) { return F()(z.real()) || F()(z.imag()); }, 0);
}

static s_test1 wanted_test(const s_arg& a) {
  int sign = 0;
  if (a.has_key(k_sign)) {
    a.key(k_sign)->check_scalar(s_arg::key_pos(k_sign));
    // A SIGN that is given yields -1 or 1, so 0 below means that the keyword is absent.
    sign = a.key(k_sign)->is_neg() ? -1 : 1;
  }
  switch (chosen_key(a, {k_infinity, k_nan})) {
    case k_infinity: return sign == 0 ? test_of(is_inf) : sign > 0 ? test_of(is_pos_inf) : test_of(is_neg_inf);
    case k_nan: return sign == 0 ? test_of(is_nan) : sign > 0 ? test_of(is_pos_nan) : test_of(is_neg_nan);
  }
  // Reached only without INFINITY and NAN, where a sign has nothing to select.
  if (sign) throw c_error(err_keyword_combination, "SIGN needs INFINITY or NAN");
  // Finite needs both parts, whereas the other tests need just one: a number with parts 1 and
  // infinity is infinite and not finite.
  return test_of(is_finite, [](auto z) { return std::isfinite(z.real()) && std::isfinite(z.imag()); }, 1);
}

void sf_finite(const s_arg& a) { a.machine->una_minor_test(wanted_test(a), a.args[0], a.result); }

}  // namespace tq
