// What everybody who calls BLAS or LAPACK needs of them.
#pragma once

namespace tq {

// To be called first. BLAS takes a buffer for its first work; where the address space is limited and used up, it never
// stops asking for one.
void check_room_for_buffer();

// BLAS gets no more threads than it started with: where the system refuses some, the program has asked for one only.
void set_blas_threads(int n);

}  // namespace tq
