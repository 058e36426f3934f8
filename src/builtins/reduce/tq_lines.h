// The lines along one dimension of an array, for everything that makes one value of each: sums, products and extremes.
#pragma once
#include <algorithm>
#include <bit>
#include <cfenv>
#include <complex>
#include <limits>
#include "builtins/tq_wide.h"
#include "core/tq_data.h"
#include "core/tq_thread.h"

namespace tq {

// Looks at the bits: the comparisons that the compiler makes of std::isfinite raise the flag of invalid operations.
template <class T>
bool is_finite(const T& v) {
  if constexpr (std::is_integral_v<T>) return true;
  else {
    using t_bits = std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>;
    constexpr t_bits exponent = std::bit_cast<t_bits>(std::numeric_limits<T>::infinity());
    return (std::bit_cast<t_bits>(v) & exponent) != exponent;
  }
}
template <class T>
bool is_finite(const std::complex<T>& v) { return is_finite(v.real()) && is_finite(v.imag()); }

// Comparing with a NaN raises that flag too. Where NaNs are expected to be there, the flag stays as it was.
class c_expect_nan {
public:
  ~c_expect_nan() {
    if (!m_before && std::fetestexcept(FE_INVALID)) std::feclearexcept(FE_INVALID);
  }

private:
  const int m_before = std::fetestexcept(FE_INVALID);
};

// Element t of line (o, i) lies at place (o * n + t) * inner + i.
struct s_lines {
  int32_t inner, n, outer;

  s_lines(const c_array_desc& d, unsigned k) : inner(d.fac(k)), n(d.extent(k)), outer(d.nelem / inner / n) {}
  // The shape of the results: that of the array without the dimension.
  static c_array_desc shape(const c_array_desc& d, unsigned k) {
    c_array_desc rest;
    rest.init(&d, k);
    return rest;
  }
};

// Folds each line into an A, which begins with start(element, place), goes on with add(element, place) and is handed to
// done(number of the line, a). Lines that lie side by side are folded together, so that memory is read in its order.
// If A has add_all(v, first place, end), that takes the rest of a line whose elements are neighbours.
template <class A, class T, class F>
void fold_lines(const s_lines& l, const T* v, F done) {
  constexpr int32_t width = 64;
  const int32_t groups = (l.inner - 1) / width + 1;  // for each outer index
  const int64_t group_size = int64_t(l.n) * std::min(l.inner, width);
  const auto fold_group = [&](int32_t number) {
    const int32_t o = number / groups, i = number % groups * width, w = std::min(width, l.inner - i);
    int32_t place = o * l.n * l.inner + i;
    if (w == 1) {
      A a;
      a.start(v[place], place);
      if constexpr (requires { a.add_all(v, 0, 0); })
        if (l.inner == 1) {
          a.add_all(v, place + 1, place + l.n);
          return done(o, a);
        }
      for (int32_t t = 1; t < l.n; ++t) {
        place += l.inner;
        a.add(v[place], place);
      }
      return done(o * l.inner + i, a);
    }
    A a[width];
    for (int32_t j = 0; j < w; ++j) a[j].start(v[place + j], place + j);
    for (int32_t t = 1; t < l.n; ++t) {
      place += l.inner;
      for (int32_t j = 0; j < w; ++j) a[j].add(v[place + j], place + j);
    }
    for (int32_t j = 0; j < w; ++j) done(o * l.inner + i + j, a[j]);
  };
  run_blocks(l.outer * groups, int32_t(1 + 16384 / group_size), int32_t(2 + 200000 / group_size),
             [&](int32_t, int32_t first, int32_t count) {
               run_vectors([&] {
                 for (int32_t k = 0; k < count; ++k) fold_group(first + k);
               });
             });
}

}  // namespace tq
