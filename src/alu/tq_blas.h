// What everybody who calls BLAS or LAPACK needs of them.
#pragma once

namespace tq {

// To be called before each use. `work`: the multiplications, about, or 0 where threads don't help. Threads of BLAS wait
// for each other all the time, which costs more than they save with small matrices, and very much more when one of them
// has to share its processor with another program. Nothing but the work decides about them: results differ in the last
// bits.
void prepare_blas(double work);

// The most threads that BLAS uses. It gets no more than it started with: where the system refuses some, the program has
// asked for one only.
void set_blas_threads(int n);

}  // namespace tq
