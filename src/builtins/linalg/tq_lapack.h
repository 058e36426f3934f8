// LAPACK's routines: each is one template over the four precisions, real and complex. It takes sizes and letters by
// value and arrays by their address, or as objects that have data(), and returns INFO.
#pragma once
#include <algorithm>
#include <cmath>
#include <complex>
#include <tuple>
#include <type_traits>
#include "alu/tq_blas.h"
#define lapack_complex_float std::complex<float>
#define lapack_complex_double std::complex<double>
#include <lapack.h>

namespace tq::lapack {

template <class T> using complex_of = std::complex<real_of<T>>;

// Arguments that only the routines for complex numbers have, or only those for real ones.
template <class A> struct complex_only {
  const A& value;
  explicit complex_only(const A& value) : value(value) {}
};
template <class A> struct real_only {
  const A& value;
  explicit real_only(const A& value) : value(value) {}
};

// What is passed for an argument.
template <class T, class A> auto pass(const A& a) {
  if constexpr (std::is_pointer_v<A>) return std::tuple(a);
  else if constexpr (std::is_arithmetic_v<A>) return std::tuple(&a);
  else return std::tuple(a.data());
}
template <class T, class A> auto pass(const complex_only<A>& a) {
  if constexpr (is_complex<T>) return pass<T>(a.value);
  else return std::tuple();
}
template <class T, class A> auto pass(const real_only<A>& a) {
  if constexpr (!is_complex<T>) return pass<T>(a.value);
  else return std::tuple();
}

// About as many multiplications as a square matrix of an argument's size needs.
template <class A> double work_of(const A& a) {
  if constexpr (requires { a.rows * a.columns; }) return std::pow(double(a.rows) * a.columns, 1.5);
  else return 0;
}

// Some routines have other names for complex numbers.
#define TQ_LAPACK_ROUTINE(name, complex_name, gains_by_threads)                                         \
  template <class T, class... A>                                                                        \
  int name(const A&... a) {                                                                             \
    prepare_blas(gains_by_threads ? std::max({work_of(a)...}) : 0);                                     \
    int info = 0;                                                                                       \
    const auto call = [](auto... p) {                                                                   \
      if constexpr (std::is_same_v<T, float>) LAPACK_s##name(p...);                                     \
      else if constexpr (std::is_same_v<T, double>) LAPACK_d##name(p...);                               \
      else if constexpr (std::is_same_v<T, std::complex<float>>) LAPACK_c##complex_name(p...);          \
      else LAPACK_z##complex_name(p...);                                                                \
    };                                                                                                  \
    std::apply(call, std::tuple_cat(pass<T>(a)..., std::tuple(&info)));                                 \
    return info;                                                                                        \
  }
#define TQ_LAPACK_PAIR(name, complex_name) TQ_LAPACK_ROUTINE(name, complex_name, false)
#define TQ_LAPACK(name) TQ_LAPACK_PAIR(name, name)
#define TQ_LAPACK_THREADS(name) TQ_LAPACK_ROUTINE(name, name, true)

// factors, solutions and inverses
TQ_LAPACK(getrf) TQ_LAPACK(getri) TQ_LAPACK_THREADS(getrs) TQ_LAPACK_THREADS(gerfs)
TQ_LAPACK_THREADS(potrf) TQ_LAPACK_THREADS(potrs) TQ_LAPACK_THREADS(porfs)
TQ_LAPACK(gttrf) TQ_LAPACK(gttrs) TQ_LAPACK(gtrfs)
// least squares and singular values
TQ_LAPACK(gels) TQ_LAPACK(gelsy) TQ_LAPACK(gelss) TQ_LAPACK(gelsd)
TQ_LAPACK(gglse) TQ_LAPACK(ggglm)
TQ_LAPACK(gesvd) TQ_LAPACK(gesdd)
// eigenvalues of any matrix
TQ_LAPACK(geevx) TQ_LAPACK(ggevx)
TQ_LAPACK(gebal) TQ_LAPACK(gehrd) TQ_LAPACK_PAIR(orghr, unghr)
TQ_LAPACK(hseqr) TQ_LAPACK(trevc) TQ_LAPACK(trsna) TQ_LAPACK(gebak)
// eigenvalues of symmetric ones
TQ_LAPACK_PAIR(syevx, heevx) TQ_LAPACK_PAIR(syevr, heevr) TQ_LAPACK_PAIR(syevd, heevd)
TQ_LAPACK_PAIR(sygvx, hegvx) TQ_LAPACK_PAIR(sygvd, hegvd)
TQ_LAPACK_PAIR(sytrd, hetrd) TQ_LAPACK_PAIR(orgtr, ungtr) TQ_LAPACK(steqr)

#undef TQ_LAPACK
#undef TQ_LAPACK_THREADS
#undef TQ_LAPACK_PAIR
#undef TQ_LAPACK_ROUTINE

}  // namespace tq::lapack
