// Elementary functions of DOUBLE. The library SLEEF computes up to eight elements at a time, with errors below one unit
// of the last place, and gives a number alone the same result. The C library serves where it is missing, and for
// arguments for which it would raise floating-point flags that mean nothing.
#pragma once
#include <cstdint>

namespace tq::alu::vectors {

#define X(name)               \
  double name(double x);      \
  void name(const double* x, double* result, int32_t n);
X(acos) X(alog) X(alog10) X(asin) X(atan) X(cos) X(cosh) X(exp) X(sin) X(sinh) X(tan) X(tanh)
#undef X
double atan2(double y, double x);
void atan2(const double* y, const double* x, double* result, int32_t n);

}  // namespace tq::alu::vectors
