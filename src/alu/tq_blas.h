// What everybody who calls BLAS or LAPACK needs of them.
#pragma once
#include <cstdint>

namespace tq {

// Lives while BLAS or LAPACK works. `work`: the multiplications, about, or 0 where threads don't help.
// Its threads wait for each other all the time. That costs more than they save with small matrices, and very much more
// when one of them has to share its processor with another program: then one thread does the work for a while. The
// results are the same.
class c_blas_use {
public:
  explicit c_blas_use(double work);
  ~c_blas_use();
  c_blas_use(const c_blas_use&) = delete;

private:
  int64_t m_start;
  double m_longest;  // seconds that the work may take with threads; 0 without
};

// The most threads that BLAS uses. It gets no more than it started with: where the system refuses some, the program has
// asked for one only.
void set_blas_threads(int n);

}  // namespace tq
