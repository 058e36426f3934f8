// Functions that are computed in DOUBLE, made ready for the machine's drivers over whole arrays, and the driver for
// functions of three numbers. Serves the special functions and the distributions.
#pragma once
#include "builtins/tq_args.h"

namespace tq {

template <double (*f)(double)>
constexpr s_fun1 real_fun1{[](float x) { return float(f(x)); }, f};

template <double (*f)(double, double)>
constexpr s_fun2 real_fun2{[](float x, float y) { return float(f(x, y)); }, f};

// Applies f to the elements of three arguments. The shortest array gives the shape; a scalar meets every element. The
// result is DOUBLE where an argument is, else FLOAT.
void apply_fun3(const s_arg& a, double (*f)(double, double, double));

}  // namespace tq
