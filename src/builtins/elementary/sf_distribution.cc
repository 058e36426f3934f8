// Probability distributions: NAME_PDF gives the probability of at most a value, NAME_CVF the value that is exceeded
// with a probability.
#include <cmath>
#include "builtins/elementary/tq_element_fun.h"
#include "host/tq_special.h"

namespace tq {

// Comparisons are written so that NaN passes and gives NaN.
static void check_positive(double df, int argument) {
  if (df <= 0) throw c_error(err_range, s_arg::pos(argument));
}
static void check_value(double x) {
  if (x < 0) throw c_error(err_range, s_arg::pos(0));
}
static void check_probability(double p) {
  if (p < 0 || p > 1) throw c_error(err_range, s_arg::pos(0));
}
// Between the extreme probabilities every cut-off value is a number.
static double check_cutoff(double x, double p, const char* name) {
  // At p = 0 or p = 1 an infinite cut-off is a legitimate result and is passed on; strictly
  // between them it means that the computation has failed.
  if (p > 0 && p < 1 && !std::isfinite(x)) throw c_error(err_operation_failed, name);
  return x;
}

// Ranges are checked before NaN is looked for, so a df of 0 is an error even when x is NaN. After
// the checks neither number is negative, so their sum is NaN just when one of them is.
static double chisqr_pdf(double x, double df) {
  check_value(x);
  check_positive(df, 1);
  return std::isnan(x + df) ? x + df : special::chisqr_cdf(x, df);
}
static double chisqr_cvf(double p, double df) {
  check_probability(p);
  check_positive(df, 1);
  // A NaN argument is returned before the cut-off is computed; otherwise check_cutoff could take a
  // NaN result that comes from the df for a failure.
  return std::isnan(p + df) ? p + df : check_cutoff(special::chisqr_cutoff(p, df), p, "chisqr");
}
// There is no check_value here, unlike in chisqr_pdf and f_pdf, because the t distribution extends
// over negative values too.
static double t_pdf(double x, double df) {
  check_positive(df, 1);
  return std::isnan(x + df) ? x + df : special::t_cdf(x, df);
}
static double t_cvf(double p, double df) {
  check_probability(p);
  check_positive(df, 1);
  return std::isnan(p + df) ? p + df : check_cutoff(special::t_cutoff(p, df), p, "T");
}
// The degrees of freedom are checked one by one, dfn as argument 1 and dfd as argument 2, so that
// the error points at the wrong one.
static double f_pdf(double x, double dfn, double dfd) {
  check_value(x);
  check_positive(dfn, 1);
  check_positive(dfd, 2);
  const double sum = x + dfn + dfd;
  return std::isnan(sum) ? sum : special::f_cdf(x, dfn, dfd);
}
static double f_cvf(double p, double dfn, double dfd) {
  check_probability(p);
  check_positive(dfn, 1);
  check_positive(dfd, 2);
  const double sum = p + dfn + dfd;
  return std::isnan(sum) ? sum : check_cutoff(special::f_cutoff(p, dfn, dfd), p, "F");
}
static double gauss_cvf(double p) {
  check_probability(p);
  return std::isnan(p) ? p : check_cutoff(special::normal_cutoff(p), p, "normal");
}

// Runs before the machine gets the arguments, so that an unsuitable one is reported with its own
// position.
static void check_reals(const s_arg& a) {
  for (int i = 0; i < a.count; ++i) {
    a.args[i]->check_def(s_arg::pos(i));
    a.args[i]->check_pod(s_arg::pos(i));
  }
}

// The two templates named apply differ only in the signature of f. The number of its parameters
// picks the overload: gauss_cvf takes this one, t_cvf the one for two arguments.
template <double (*f)(double)>
static void apply(const s_arg& a) {
  check_reals(a);
  a.machine->una_minor_fun(real_fun1<f>, a.args[0], a.result);
}
template <double (*f)(double, double)>
static void apply(const s_arg& a) {
  check_reals(a);
  a.machine->bin_minor_fun(real_fun2<f>, a.args[0], a.args[1], a.result);
}

void sf_chisqr_cvf(const s_arg& a) { apply<chisqr_cvf>(a); }
void sf_chisqr_pdf(const s_arg& a) { apply<chisqr_pdf>(a); }
// Functions of three numbers go through apply_fun3, which gets the function as an ordinary
// parameter; check_reals is not part of this path.
void sf_f_cvf(const s_arg& a) { apply_fun3(a, f_cvf); }
void sf_f_pdf(const s_arg& a) { apply_fun3(a, f_pdf); }
void sf_gauss_cvf(const s_arg& a) { apply<gauss_cvf>(a); }
void sf_gauss_pdf(const s_arg& a) { apply<special::normal_cdf>(a); }
// The same function as for GAUSS_PDF, so the two must be changed together if they are to stay
// equal.
void sf_gaussint(const s_arg& a) { apply<special::normal_cdf>(a); }
void sf_t_cvf(const s_arg& a) { apply<t_cvf>(a); }
void sf_t_pdf(const s_arg& a) { apply<t_pdf>(a); }

}  // namespace tq
