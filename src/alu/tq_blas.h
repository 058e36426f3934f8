// BLAS: what everybody who calls it or LAPACK needs, and the routines that several of them use, for all precisions.
#pragma once
#include <cblas.h>
#include <algorithm>
#include <complex>
#include <cstdint>
#include <type_traits>
#include "core/tq_thread.h"

namespace tq {

// To be called before each use. `work`: the multiplications, about, or 0 where threads don't help, since they would
// have to wait for each other too often. Nothing but the work decides about them: results differ in the last bits.
void prepare_blas(double work);

// The most threads that BLAS uses. It gets no more than it started with: where address space is short, the program has
// asked for one only.
void set_blas_threads(int n);

// Whether the pool's threads may use BLAS at the same time. Each needs a buffer of its own.
bool may_share_blas();

// Calls f(first, count) for each block of n items, which take about so many multiplications each. f uses BLAS. The
// pool's threads wait for each other without keeping processors busy, and change no bit of the results. An element that
// comes from memory for one multiplication takes the time of 16.
template <class F>
void share_work(int32_t n, int32_t block, double work, F&& f) {
  prepare_blas(0);
  if (n * work < 1e7 || !may_share_blas()) {
    for (int32_t first = 0; first < n; first += block) f(first, std::min(block, n - first));
    return;
  }
  run_blocks(n, block, 1, [&](int32_t, int32_t first, int32_t count) {
    prepare_blas(0);
    f(first, count);
  });
}

template <class T> struct s_real { using type = T; };
template <class R> struct s_real<std::complex<R>> { using type = R; };
template <class T> using real_of = typename s_real<T>::type;
template <class T> constexpr bool is_complex = !std::is_same_v<T, real_of<T>>;

// Factors of complex numbers are passed by their address.
#define TQ_BLAS(name, ...)                                                                                      \
  [[maybe_unused]] const auto pass = [](const T& v) { if constexpr (is_complex<T>) return &v; else return v; }; \
  if constexpr (std::is_same_v<T, float>) cblas_s##name(CblasColMajor, __VA_ARGS__);                            \
  else if constexpr (std::is_same_v<T, double>) cblas_d##name(CblasColMajor, __VA_ARGS__);                      \
  else if constexpr (std::is_same_v<T, std::complex<float>>) cblas_c##name(CblasColMajor, __VA_ARGS__);         \
  else cblas_z##name(CblasColMajor, __VA_ARGS__)

// c = keep * c + factor * a * b. c has m rows and n columns, a has k columns. Matrices lie column after column, na, nb
// and nc elements apart, but a with `turned` row after row.
template <class T>
void multiply(bool turned, int m, int n, int k, T factor, const T* a, int na, const T* b, int nb, T keep, T* c,
              int nc) {
  const CBLAS_TRANSPOSE turn = turned ? CblasTrans : CblasNoTrans;
  if (n == 1) {
    TQ_BLAS(gemv, turn, turned ? k : m, turned ? m : k, pass(factor), a, na, b, 1, pass(keep), c, 1);
  } else {
    TQ_BLAS(gemm, turn, CblasNoTrans, m, n, k, pass(factor), a, na, b, nb, pass(keep), c, nc);
  }
}

// Replaces the n columns of b by what solves a triangle of m rows for them. The lower one has ones in its diagonal.
template <class T>
void solve_triangle(CBLAS_UPLO triangle, int m, int n, const T* a, int na, T* b, int nb) {
  const T one = 1;
  const CBLAS_DIAG diagonal = triangle == CblasLower ? CblasUnit : CblasNonUnit;
  if (n == 1) {
    TQ_BLAS(trsv, triangle, CblasNoTrans, diagonal, m, a, na, b, 1);
  } else {
    TQ_BLAS(trsm, CblasLeft, triangle, CblasNoTrans, diagonal, m, n, pass(one), a, na, b, nb);
  }
}
#undef TQ_BLAS

}  // namespace tq
