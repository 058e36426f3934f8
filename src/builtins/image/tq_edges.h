// What the edge filters ROBERTS and SOBEL share: all but the formula of a pixel.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <type_traits>
#include "builtins/tq_args.h"
#include "builtins/tq_wide.h"

namespace tq {

// Results have a type in which the sums of small integers fit.
template <class T> struct s_edge { using type = T; };
template <class T> requires std::is_integral_v<T>
struct s_edge<T> {
  using type = std::conditional_t<sizeof(T) == 1, int16_t, std::conditional_t<sizeof(T) == 2, int32_t, int64_t>>;
};

inline c_data::e_type edge_type(c_data::e_type t) {
  const c_data::s_type& type = c_data::ms_types[t];
  return !type.is_integer ? t : type.size == 1 ? c_data::INT : type.size == 2 ? c_data::LONG : c_data::LONG64;
}

// Pixels are numbers that wrap where they have 64 bits; differences count by their size.
template <class T>
using pixel_t = std::conditional_t<!std::is_integral_v<T>, T, std::conditional_t<sizeof(T) < 4, int32_t, uint64_t>>;
template <class P>
P size_of(P difference) {
  if constexpr (std::is_same_v<P, uint64_t>) return int64_t(difference) < 0 ? -difference : difference;
  else return std::abs(difference);
}

// Filter::edge(at) gives the value of a pixel, at(x, y) its neighbours. Pixels before Filter::first and the last ones
// of each dimension are 0.
template <class Filter>
void find_edges(const s_arg& a) {
  c_data* const image = a.args[0];
  image->check_array(s_arg::pos(0));
  image->check_pod(s_arg::pos(0));
  const c_array_desc& d = *image->desc;
  if (d.ndim != 2) throw c_error(err_invalid_dimension, s_arg::pos(0), int(d.ndim));
  a.result->create_array(edge_type(image->type), &d, c_data::no_zero);
  const int32_t nx = d.extent(0), ny = d.extent(1);
  with_type(image->type, [&](auto e) {
    using T = decltype(e);
    if constexpr (std::is_arithmetic_v<T>) {
      using P = pixel_t<T>;
      using R = typename s_edge<T>::type;
      run_vectors([&] {
        for (int32_t y = 0; y < ny; ++y) {
          const T* const from = image->elems<T>() + int64_t(y) * nx;
          R* const to = a.result->elems<R>() + int64_t(y) * nx;
          const bool is_border = y < Filter::first || y == ny - 1;
          std::fill_n(to, is_border ? nx : Filter::first, R());
          to[nx - 1] = 0;
          if (!is_border)
            for (int32_t x = Filter::first; x < nx - 1; ++x)
              to[x] = R(Filter::edge([&](int i, int j) { return P(from[x + i + j * int64_t(nx)]); }));
        }
      });
    }
  });
}

}  // namespace tq
