// What everybody who calls BLAS or LAPACK needs of them.
#pragma once

namespace tq {

// To be called before each use. `work`: the multiplications, about, or 0 where threads don't help, since they would have
// to wait for each other too often. Nothing but the work decides about them: results differ in the last bits.
void prepare_blas(double work);

// The most threads that BLAS uses. It gets no more than it started with: where address space is short, the program has
// asked for one only.
void set_blas_threads(int n);

}  // namespace tq
