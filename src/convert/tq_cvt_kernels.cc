// The element conversions of all pairs of numbers and STRING, made from one rule for each kind of pair.
#include "convert/tq_cvt_kernels.h"
#include <emmintrin.h>
#include <algorithm>
#include "convert/tq_convert.h"

namespace tq {

namespace {

// For each pair of types, s_pair wraps the element rule convert in the three forms the table
// holds: chunk calls many, and many loops over convert. Equal types other than STRING are copied
// as a block, and real numbers cut to small integers go through cut_all, so both shortcuts have to
// give what convert gives. The macros at the end fill the table.
template <class T> constexpr bool is_complex = false;
template <class T> constexpr bool is_complex<std::complex<T>> = true;
template <class T> constexpr bool is_string = std::is_same_v<T, std::string>;

// The order of the branches matters: strings are tested first, so that a complex number goes to
// num_to_str whole, while real and integer targets take only its real part: (2.7, 5) to int32_t
// gives 2.
template <class S, class D>
inline void convert(const S& s, D& d) {
  if constexpr (is_string<S> && is_string<D>) d = s;
  else if constexpr (is_string<S>) c_cvt_util::str_to_num_throw(s.c_str(), d);
  else if constexpr (is_string<D>) num_to_str(&s, d, nullptr);
  else if constexpr (is_complex<S> && is_complex<D>) d = D(s);
  else if constexpr (is_complex<S>) convert(s.real(), d);
  else if constexpr (is_complex<D>) d = D(typename D::value_type(s));
  else if constexpr (std::is_floating_point_v<S> && std::is_integral_v<D>) d = real_to_int<D>(s);
  else d = D(s);
}

// Real numbers whose integers fit in 32 bits on the way go through the processor's vector conversions, which round
// and fail like real_to_int.
template <class S, class D>
constexpr bool has_vector_rule = std::is_floating_point_v<S> && std::is_integral_v<D> && sizeof(D) <= 4 &&
                                 !std::is_same_v<D, uint32_t>;

inline void cut4(const float* s, int32_t* d) {
  _mm_storeu_si128(reinterpret_cast<__m128i*>(d), _mm_cvttps_epi32(_mm_loadu_ps(s)));
}
inline void cut4(const double* s, int32_t* d) {
  __m128i low = _mm_cvttpd_epi32(_mm_loadu_pd(s)), high = _mm_cvttpd_epi32(_mm_loadu_pd(s + 2));
  _mm_storeu_si128(reinterpret_cast<__m128i*>(d), _mm_unpacklo_epi64(low, high));
}

// Works in blocks of at most 512 and leaves the remainder to real_to_int: 1030 elements are cut as
// 512, 512 and 4, then 2 singly.
template <class S, class D>
void cut_all(int n, const S* __restrict s, D* __restrict d) {
  constexpr int block = 512;
  alignas(32) int32_t cut[block];
  for (; n >= 4; ) {
    int m = std::min(n & ~3, block);
    for (int i = 0; i < m; i += 4) cut4(s + i, cut + i);
    if constexpr (sizeof(D) == 1 || std::is_same_v<D, int16_t>) {
      int outside = 0;  // of 16 bits
      for (int i = 0; i < m; ++i) {
        // All ones when the value does not fit in 16 signed bits, else 0: 40000 becomes -32768,
        // while 300 stays and gives 44 as a uint8_t.
        int32_t wrong = -int32_t(cut[i] != int16_t(cut[i]));
        outside |= wrong;
        cut[i] = (cut[i] & ~wrong) | (-32768 & wrong);
      }
      if (outside) feraiseexcept(FE_INVALID);
    }
    for (int i = 0; i < m; ++i) d[i] = D(cut[i]);
    s += m;
    d += m;
    n -= m;
  }
  for (int i = 0; i < n; ++i) d[i] = real_to_int<D>(s[i]);
}

template <class S, class D>
struct s_pair {
  static void one(const void* src, void* dst) { convert(*static_cast<const S*>(src), *static_cast<D*>(dst)); }

  static void many(int n, const void* src, void* dst) {
    const S* __restrict s = static_cast<const S*>(src);
    D* __restrict d = static_cast<D*>(dst);
    // Strings own their memory and need real assignments, so they stay out of the memcpy.
    if constexpr (std::is_same_v<S, D> && !is_string<S>) {
      if (n > 0) memcpy(dst, src, size_t(n) * sizeof(S));
    } else if constexpr (has_vector_rule<S, D>) {
      cut_all(n, s, d);
    } else {
      for (int i = 0; i < n; ++i) convert(s[i], d[i]);
    }
  }
  static void chunk(s_chunk* c) { many(c->count, c->ptr[0], c->ptr[1]); }
};

}  // namespace

#define TQ_PAIR(from, to) \
  {s_pair<el_t<from>, el_t<to>>::one, s_pair<el_t<from>, el_t<to>>::many, s_pair<el_t<from>, el_t<to>>::chunk}
#define TQ_ROW(from) \
  {TQ_PAIR(from, 0), TQ_PAIR(from, 1), TQ_PAIR(from, 2), TQ_PAIR(from, 3), TQ_PAIR(from, 4), TQ_PAIR(from, 5), \
   TQ_PAIR(from, 6), TQ_PAIR(from, 7), TQ_PAIR(from, 8), TQ_PAIR(from, 9), TQ_PAIR(from, 10), TQ_PAIR(from, 11), \
   TQ_PAIR(from, 12)}

// Rows and columns follow the numeric order of e_type. cvt_kernels tests only the bounds, so a
// pair left out here would be a null function that still gets called.
const s_cvt_kernels cvt_table[n_convertible][n_convertible] = {
  TQ_ROW(0), TQ_ROW(1), TQ_ROW(2), TQ_ROW(3), TQ_ROW(4), TQ_ROW(5), TQ_ROW(6),
  TQ_ROW(7), TQ_ROW(8), TQ_ROW(9), TQ_ROW(10), TQ_ROW(11), TQ_ROW(12),
};

}  // namespace tq
