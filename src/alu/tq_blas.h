// What everybody who calls BLAS or LAPACK needs of them.
#pragma once

namespace tq {

// To be called before each use. Threads that wait for each other cost more than they save with small matrices, above all
// on a busy machine: they are used where the caller says so.
void prepare_blas(bool with_threads);

// The most threads that BLAS uses. It gets no more than it started with: where the system refuses some, the program has
// asked for one only.
void set_blas_threads(int n);

}  // namespace tq
