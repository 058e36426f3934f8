// Loops that are worth compiling twice: for any processor, and for those with vectors of 32 bytes. The results are the
// same, since no operation is fused with another.
#pragma once

namespace tq {

template <class F> [[gnu::flatten, gnu::target("avx2")]] void run_wide(const F& f) { f(); }
template <class F> [[gnu::flatten]] void run_plain(const F& f) { f(); }

// Calls f in the form that suits the processor. All that f calls becomes part of it.
template <class F>
void run_vectors(const F& f) {
  if (__builtin_cpu_supports("avx2")) run_wide(f);
  else run_plain(f);
}

}  // namespace tq
