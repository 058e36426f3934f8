// The discrete Fourier transform of any length, by passes for the factors of the length. Serves FFT.
#pragma once
#include <complex>
#include <cstdint>

namespace tq {

// One dimension of an array of `count` values: sequences of n values that lie `inner` apart.
struct s_fft_line {
  int32_t n;
  int64_t inner, count;
  bool forward;
};

// Transforms every sequence in place and multiplies the results by `scale`. Numbers in single precision are treated in
// it throughout, but for the angles. The steps for each value are fixed, whatever threads and vectors do the work, since
// users see the rounding errors.
template <class R> void fft(const s_fft_line& line, std::complex<R>* data, R scale);

extern template void fft(const s_fft_line&, std::complex<float>*, float);
extern template void fft(const s_fft_line&, std::complex<double>*, double);

}  // namespace tq
