// SIN, COS and TAN of one number. Those of the C library take four times as long for DOUBLE angles beyond 1e8, which
// phases such as omega * t reach, as they do for smaller ones.
#pragma once
#include <cmath>
#include <complex>
#include <type_traits>

namespace tq::alu::angle {

// Whether the functions of large angles serve. They are as exact as the others.
inline bool is_large(double x) { return std::fabs(x) > 1e8 && std::fabs(x) < 1e50; }
double large_sin(double x);
double large_cos(double x);
double large_tan(double x);

#define X(name)                                           \
  template <class T>                                      \
  T name(const T& x) {                                    \
    if constexpr (std::is_same_v<T, double>)              \
      if (is_large(x)) return large_##name(x);            \
    return std::name(x);                                  \
  }
X(sin) X(cos) X(tan)
#undef X

}  // namespace tq::alu::angle
