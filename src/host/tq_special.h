// Special functions and probability distributions, over the library that computes them. Nothing here throws: outside of
// its range a function gives NaN or an infinity. All of it may run on several threads.
#pragma once
#include <complex>

namespace tq::special {

double erfcx(double x);  // exp(x^2) erfc(x)
double lngamma(double x);  // of the absolute value
std::complex<double> gamma(std::complex<double> z);
std::complex<double> lngamma(std::complex<double> z);  // cut along the negative numbers
double beta(double a, double b);
std::complex<double> beta(std::complex<double> a, std::complex<double> b);
double igamma(double a, double x);           // the lower incomplete gamma function over the whole one
double ibeta(double a, double b, double x);  // the same of the beta function

double bessel_i(double x, double order);
double bessel_j(double x, double order);
double bessel_k(double x, double order);
double bessel_y(double x, double order);

// Distributions: the probability of at most x, and the x that is exceeded with probability p.
double normal_cdf(double x);
double normal_cutoff(double p);
double t_cdf(double x, double df);
double t_cutoff(double p, double df);
double chisqr_cdf(double x, double df);
double chisqr_cutoff(double p, double df);
double f_cdf(double x, double dfn, double dfd);
double f_cutoff(double p, double dfn, double dfd);

}  // namespace tq::special
