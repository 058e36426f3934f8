// Values between the samples of an array, made from those around them. Serves INTERPOLATE and POLY_2D, which
// differ in where an array ends.
#pragma once
#include <algorithm>
#include <cmath>
#include <complex>
#include <cstring>
#include <limits>
#include <type_traits>
#include "builtins/tq_args.h"
#include "builtins/tq_holds.h"
#include "convert/tq_convert.h"

namespace tq {

// Where a coordinate lies on its axis. Only between two samples is something interpolated.
enum e_region { below, inside, last_sample, beyond };

// The samples along an axis that take part, and their weights.
struct s_taps {
  int count;
  int64_t at[4];
  double weight[4];
};

struct s_sample_axis {
  int32_t n;       // samples
  int64_t stride;  // elements between them

  // From the first to the last sample. Rounding puts places at the edge a little outside, which doesn't count.
  bool covers(double x) const { return x >= -0.001 && x <= n - 1 + 0.001; }
};

// The keyword CUBIC: the parameter of the kernel, from -1 to 0. Without it 1.
inline double cubic_parameter(const c_data* key, int position) {
  if (!key) return 1;
  c_data v;
  number_as(key, position, c_data::DOUBLE, v);
  return v.value.f8 < -1 || v.value.f8 > 0 ? -1 : v.value.f8;
}

// The keyword MISSING, which becomes an element of type t.
inline void read_missing(const s_arg& a, int key, c_data::e_type t, c_data& missing) {
  if (!a.key(key)) return;
  number_as(a.key(key), s_arg::key_pos(key), t, missing);
  if (!holds(t, missing.data(), a.key(key)))
    a.machine->warning("the type of the array can't hold MISSING, which becomes another number");
}

// The cubic kernel of Keys: one piece for the two nearest samples, one for the two beyond them.
inline double near_weight(double a, double t) { return ((a + 2) * t - (a + 3)) * (t * t) + 1; }
inline double far_weight(double a, double u) { return a * ((u - 5) * (u * u) + 4 * (2 * u - 1)); }

// The samples around x, of which number i is the first of the nearest two. Where one is missing at an end, its
// neighbour stands in.
template <bool cubic>
[[gnu::always_inline]] inline s_taps taps_inside(const s_sample_axis& axis, double x, int32_t i, double a) {
  const double after = x - i, before = (i + 1.0) - x;
  const int64_t at = i * axis.stride, next = at + axis.stride;
  if constexpr (!cubic) return {2, {at, next}, {before, after}};
  const double t = std::fabs(after), d = std::fabs(before);
  return {4,
          {i ? at - axis.stride : at, at, next, i + 2 < axis.n ? next + axis.stride : next},
          {far_weight(a, 1 + t), near_weight(a, t), near_weight(a, d), far_weight(a, 1 + d)}};
}
// On a sample it counts alone: a weight of 0 would not keep a NaN beside it out. A coordinate that is no number lies
// beyond and has no value.
template <bool cubic>
[[gnu::always_inline]] inline s_taps taps(const s_sample_axis& axis, e_region region, double x, double a) {
  if (region == inside && x != int32_t(x)) return taps_inside<cubic>(axis, x, int32_t(x), a);
  if (std::isnan(x)) return {4, {}, {x, x, x, x}};
  const int32_t i = region == inside ? int32_t(x) : region == below ? 0 : axis.n - 1;
  return {1, {i * axis.stride}, {1}};
}

template <class T> struct s_weighted { using type = double; };
template <class T> struct s_weighted<std::complex<T>> { using type = std::complex<double>; };
template <class T> using weighted_t = typename s_weighted<T>::type;

// Sums of weighted integers that should be whole may fall short of it by a few rounding errors. These are brought back,
// or they would be cut to the integer below.
inline double settled(double v) { return std::fabs(v) < 0x1p46 ? v * (1 + 0x1p-47) : v; }

// Sums can lie beyond a type: the cubic kernel overshoots beside steep edges, and doubles round the limits of 64 bits
// up. There integers end at their limits: wrapped around, they would be black dots in a white place, and white ones in
// a black place. What is no number becomes 0.
template <class T>
T to_sample(const weighted_t<T>& v) {
  if constexpr (std::is_integral_v<T>) {
    using limits = std::numeric_limits<T>;
    const double whole = settled(v);
    if (whole >= std::ldexp(1.0, limits::digits)) return limits::max();
    if (whole > double(limits::min())) return real_to_int<T>(whole);
    return std::isnan(whole) ? 0 : limits::min();
  } else {
    return T(v);
  }
}

// The weighted sum of the samples at p. `all`: both axes have the taps of their method.
template <bool cubic, bool all, class T>
[[gnu::always_inline]] inline weighted_t<T> weigh(const T* p, const s_taps& x, const s_taps& y) {
  using A = weighted_t<T>;
  const int nx = all ? cubic ? 4 : 2 : x.count, ny = all ? cubic ? 4 : 2 : y.count;
  A sum{};
#pragma GCC unroll 4
  for (int i = 0; i < nx; ++i) {
    A column{};
#pragma GCC unroll 4
    for (int j = 0; j < ny; ++j) {
      const A v = A(p[x.at[i] + y.at[j]]);
      if constexpr (cubic) column = j ? column + y.weight[j] * v : y.weight[j] * v;
      else sum = i || j ? sum + v * (x.weight[i] * y.weight[j]) : v * (x.weight[i] * y.weight[j]);
    }
    if constexpr (cubic) sum = i ? sum + x.weight[i] * column : x.weight[i] * column;
  }
  return sum;
}

// The same for four real samples of each row that lie side by side, whose columns are summed at once.
template <class T>
[[gnu::always_inline]] inline double weigh_rows(const T* p, const s_taps& x, const s_taps& y) {
  typedef T t_samples __attribute__((vector_size(4 * sizeof(T))));
  typedef double t_columns __attribute__((vector_size(32)));
  t_columns columns;
#pragma GCC unroll 4
  for (int j = 0; j < 4; ++j) {
    t_samples v;
    std::memcpy(&v, p + x.at[0] + y.at[j], sizeof v);
    const t_columns row = y.weight[j] * __builtin_convertvector(v, t_columns);
    columns = j ? columns + row : row;
  }
  return x.weight[0] * columns[0] + x.weight[1] * columns[1] + x.weight[2] * columns[2] + x.weight[3] * columns[3];
}

// The value of n elements that lie side by side at each place. Samples at corners are copied as they are.
template <bool cubic, class T>
[[gnu::always_inline]] inline void sample(const T* from, const s_taps& x, const s_taps& y, T* to, int64_t n) {
  if (x.count == 1 && y.count == 1) {
    for (int64_t e = 0; e < n; ++e) to[e] = from[x.at[0] + y.at[0] + e];
  } else if (x.count > 1 && y.count > 1) {
    if constexpr (cubic && std::is_arithmetic_v<T>)
      if (n == 1 && x.at[3] - x.at[0] == 3) {
        *to = to_sample<T>(weigh_rows(from, x, y));
        return;
      }
    for (int64_t e = 0; e < n; ++e) to[e] = to_sample<T>(weigh<cubic, true>(from + e, x, y));
  } else {
    for (int64_t e = 0; e < n; ++e) to[e] = to_sample<T>(weigh<cubic, false>(from + e, x, y));
  }
}

}  // namespace tq
