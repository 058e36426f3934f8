// SLEEF's functions must be found under their names: without them all results would be right, but late.
#include <cmath>
#include <gtest/gtest.h>
#include "alu/kernels/vectors.h"

namespace vectors = tq::alu::vectors;

// Calls each function through vectors and through the C library and counts differing results. A
// name that wasn't found would fall back to the same digits everywhere.
TEST(Vectors, AreFoundForEachFunction) {
  if (!__builtin_cpu_supports("avx2") || !__builtin_cpu_supports("fma")) GTEST_SKIP() << "this processor has none";
  static constexpr struct {
    const char* name;
    // Both pointers take one double, so atan2 is wrapped in lambdas that fix its second argument
    // at 0.3.
    double (*fast)(double);
    double (*usual)(double);
  } functions[] = {
      {"acos", vectors::acos, std::acos}, {"alog", vectors::alog, std::log}, {"alog10", vectors::alog10, std::log10},
      {"asin", vectors::asin, std::asin}, {"atan", vectors::atan, std::atan}, {"cos", vectors::cos, std::cos},
      {"cosh", vectors::cosh, std::cosh}, {"exp", vectors::exp, std::exp}, {"sin", vectors::sin, std::sin},
      {"sinh", vectors::sinh, std::sinh}, {"tan", vectors::tan, std::tan}, {"tanh", vectors::tanh, std::tanh},
      {"atan2", [](double x) { return vectors::atan2(x, 0.3); }, [](double x) { return std::atan2(x, 0.3); }}};
  for (const auto& f : functions) {
    int n = 0;
    // The arguments run from 0.0001 to 0.9999, inside the domains of acos, asin and the
    // logarithms, so no NaN, which differs even from itself, can count as a difference.
    for (int i = 1; i < 10000; ++i) n += f.fast(i / 10000.) != f.usual(i / 10000.);
    EXPECT_GT(n, 0) << f.name << " gives the C library's last digits everywhere";
  }
}
