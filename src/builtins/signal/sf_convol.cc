// CONVOL: sums of the elements around each one, weighted by a kernel.
#include <algorithm>
#include <cmath>
#include <complex>
#include <limits>
#include "builtins/reduce/tq_lines.h"
#include "builtins/reduce/tq_minmax.h"
#include "builtins/tq_args.h"
#include "builtins/tq_holds.h"
#include "builtins/tq_wide.h"

namespace tq {

TQ_KEYWORDS(sf_convol, bias, center, invalid, missing, nan);

namespace {

// Sums of integers have a type that holds them. Only weights that fill 64 bits can make the widest one wrap.
template <class K> K add(K a, K b) {
  if constexpr (std::is_same_v<K, __int128>) return K((unsigned __int128)a + (unsigned __int128)b);
  else return a + b;
}
template <class K> K multiply(K a, K b) {
  if constexpr (std::is_same_v<K, __int128>) return K((unsigned __int128)a * (unsigned __int128)b);
  else return a * b;
}

// What a sum becomes, whose fraction integers lose before the bias is added.
template <class T, class K>
K scaled(K sum, K scale, K bias) {
  if constexpr (std::is_integral_v<T> && std::is_floating_point_v<K>) return std::trunc(sum / scale) + bias;
  else return add(sum / scale, bias);
}

// Integers end at their limits, so that a sharpened image has no bright dots in its dark places.
template <class T, class K>
T to_element(K v) {
  using limits = std::numeric_limits<T>;
  if constexpr (!std::is_integral_v<T>) return T(v);
  else if constexpr (std::is_integral_v<K> && sizeof(K) == sizeof(T)) return T(std::max(v, K(limits::min())));
  else return T(std::clamp(v, K(limits::min()), K(limits::max())));
}

// The step leads from an element to the next one in its row: 2 where the parts of complex numbers are taken one by one.
template <class T, class K, int step = 1>
struct s_convolution {
  bool center, skips_invalid, skips_nan;
  int32_t nx, ny, kx, ky;
  const T* from;
  const K* weights;
  T* to;
  T invalid, missing;
  K scale, bias;

  void run() const;

private:
  static constexpr int block = 128;  // results that are computed together
  static constexpr bool is_complex = !std::is_arithmetic_v<T>;

  bool skips() const { return skips_invalid || skips_nan; }
  bool counts(const T& v) const { return !(skips_invalid && v == invalid) && !(skips_nan && !is_finite(v)); }
  void run_row(int32_t y) const;
  void sum_all(const T* x, int n, T* y) const;
  void sum_valid(const T* x, int n, T* y) const;
  const T* partner(const T* x, int32_t jx, int32_t jy) const;
};

// The element that weight (jx, jy) meets in the window of x: from the first one on, or back from x.
template <class T, class K, int step>
const T* s_convolution<T, K, step>::partner(const T* x, int32_t jx, int32_t jy) const {
  if (center) return x + (int64_t(jy) - ky / 2) * nx + (jx - kx / 2) * step;
  return x - int64_t(jy) * nx - jx * step;
}

// Centred windows join four products of a row before they are added to the sum.
template <class T, class K, int step>
void s_convolution<T, K, step>::sum_all(const T* x, int n, T* y) const {
  K sum[block] = {};
  const K* w = weights;
  for (int32_t jy = 0; jy < ky; ++jy) {
    int32_t jx = 0;
    if (center)
      for (; jx + 4 <= kx; jx += 4, w += 4) {
        const T* const v = partner(x, jx, jy);
        const K a = w[0], b = w[1], c = w[2], d = w[3];
        for (int i = 0; i < n; ++i)
          sum[i] = add(sum[i], add(add(add(multiply(a, K(v[i])), multiply(b, K(v[i + step]))),
                                       multiply(c, K(v[i + 2 * step]))), multiply(d, K(v[i + 3 * step]))));
      }
    for (; jx < kx; ++jx, ++w) {
      const T* const v = partner(x, jx, jy);
      const K a = *w;
      for (int i = 0; i < n; ++i) sum[i] = add(sum[i], multiply(a, K(v[i])));
    }
  }
  if (scale == K(1) && !is_complex)
    for (int i = 0; i < n; ++i) y[i] = to_element<T>(add(sum[i], bias));
  else
    for (int i = 0; i < n; ++i) y[i] = to_element<T>(scaled<T>(sum[i], scale, bias));
}

template <class T, class K, int step>
void s_convolution<T, K, step>::sum_valid(const T* x, int n, T* y) const {
  K sum[block] = {};
  uint8_t any[block] = {};
  const K* w = weights;
  for (int32_t jy = 0; jy < ky; ++jy)
    for (int32_t jx = 0; jx < kx; ++jx, ++w) {
      const T* const v = partner(x, jx, jy);
      const K a = *w;
      for (int i = 0; i < n; ++i)
        if (counts(v[i])) {
          sum[i] = add(sum[i], multiply(a, K(v[i])));
          any[i] = 1;
        }
    }
  for (int i = 0; i < n; ++i) y[i] = any[i] ? to_element<T>(scaled<T>(sum[i], scale, bias)) : missing;
}

template <class T, class K, int step>
void s_convolution<T, K, step>::run_row(int32_t y) const {
  T edge = to_element<T>(bias);
  if constexpr (std::is_integral_v<T>)
    if (skips()) edge = T(int64_t(bias));
  const int32_t above = center ? ky / 2 : ky - 1, left = (center ? kx / 2 : kx - 1) * step;
  T* const row = to + int64_t(y) * nx;
  if (y < above || y > above + ny - ky) {
    std::fill_n(row, nx, edge);
    return;
  }
  const int32_t end = left + nx - (kx - 1) * step;
  std::fill_n(row, left, edge);
  std::fill_n(row + end, nx - end, edge);
  for (int32_t x = left; x < end; x += block) {
    const T* const v = from + int64_t(y) * nx + x;
    if (skips()) sum_valid(v, std::min(block, end - x), row + x);
    else sum_all(v, std::min(block, end - x), row + x);
  }
}

template <class T, class K, int step>
void s_convolution<T, K, step>::run() const {
  const int64_t work = int64_t(nx) * kx * ky;  // of a row
  run_blocks(ny, int32_t(1 + 100000 / work), int32_t(2 + 400000 / work), [&](int32_t, int32_t first, int32_t count) {
    run_vectors([&] {
      for (int32_t y = first; y < first + count; ++y) run_row(y);
    });
  });
}

// The kernel may have dimensions of extent 1 beyond those of the array.
void check_kernel(const c_array_desc& array, const c_array_desc& kernel) {
  for (unsigned k = 0; k < kernel.ndim; ++k)
    if (kernel.extent(k) > (k < array.ndim ? array.extent(k) : 1)) throw c_error(err_range, s_arg::pos(1));
  if (array.ndim > 2) throw c_error(err_not_implemented, "N-dim convol");
}

// What no number can exceed on the way to the results of an array of integers.
template <class T>
double find_limit(const c_data* array, const std::vector<int64_t>& weights, int64_t scale, int64_t bias) {
  c_data min, max;
  minimaxi(array, &min, &max, nullptr, nullptr, 0, false);
  const double largest = std::max(std::abs(double(*min.elems<T>())), std::abs(double(*max.elems<T>())));
  double sum = std::abs(double(bias));
  for (int64_t w : weights) sum += std::abs(double(w)) * largest;
  return std::max(sum, std::abs(double(scale)));
}

}  // namespace

void sf_convol(const s_arg& a) {
  c_data *const array = a.args[0], *const kernel = a.args[1];
  for (int i = 0; i < 2; ++i) {
    a.args[i]->check_array(s_arg::pos(i));
    a.args[i]->check_num(s_arg::pos(i));
  }
  const c_data::e_type t = array->type, k = c_data::ms_types[t].is_integer ? c_data::LONG64 : t;
  c_data scale, bias, invalid, missing;
  if (a.count > 2) scalar_as(a.args[2], s_arg::pos(2), k, scale);
  const c_data* const center = a.key(k_center);
  const bool is_centered = !center || center->is_array() || !center->is_zero();
  if (a.key(k_invalid)) scalar_as(a.key(k_invalid), s_arg::key_pos(k_invalid), t, invalid);
  if (a.key(k_missing)) scalar_as(a.key(k_missing), s_arg::key_pos(k_missing), t, missing);
  // No element has a value that the type can't hold.
  const bool skips_invalid = a.key(k_invalid) && holds(t, invalid.data(), a.key(k_invalid));
  if (skips_invalid && a.key(k_missing) && !holds(t, missing.data(), a.key(k_missing)))
    throw c_error(err_range, s_arg::key_pos(k_missing));
  if (a.key(k_bias)) scalar_as(a.key(k_bias), s_arg::key_pos(k_bias), k, bias);
  const c_array_desc &d = *array->desc, &kd = *kernel->desc;
  check_kernel(d, kd);

  // Such a kernel often becomes 0 altogether, and so does the image.
  if (c_data::ms_types[t].is_integer && (has_fractions(kernel) || (a.count > 2 && has_fractions(a.args[2]))))
    a.machine->warning("fractions in the kernel or scale are cut for an array of integers, FLOAT(array) keeps them");

  a.result->create_array(t, &d, c_data::no_zero);
  with_type(t, [&](auto e) {
    using T = decltype(e);
    if constexpr (!std::is_same_v<T, std::string>) {
      using K = std::conditional_t<std::is_integral_v<T>, int64_t, T>;
      const std::vector<K> weights = numbers_of<K>(kernel);
      const K divisor = *scale.elems<K>() == K(0) ? K(1) : *scale.elems<K>();  // cells without a value hold zero
      const auto set_size = [&](auto& c, int32_t step) {
        c.nx = d.extent(0) * step;
        c.ny = d.ndim > 1 ? d.extent(1) : 1;
        c.kx = kd.extent(0);
        c.ky = kd.ndim > 1 ? kd.extent(1) : 1;
      };
      const auto run = [&]<class S>(const std::vector<S>& w) {
        s_convolution<T, S> c{is_centered, skips_invalid, a.key_set(k_nan)};
        set_size(c, 1);
        c.from = array->elems<T>();
        c.weights = w.data();
        c.to = a.result->elems<T>();
        c.invalid = *invalid.elems<T>();
        c.missing = *missing.elems<T>();
        c.scale = S(divisor);
        c.bias = S(*bias.elems<K>());
        c.run();
      };
      if constexpr (std::is_integral_v<T>) {
        const double limit = find_limit<T>(array, weights, divisor, *bias.elems<K>());
        if constexpr (sizeof(T) == 8) {
          if (limit < 0x1p62) return run(weights);
        } else {
          if (limit < 0x1p31) return run(std::vector<int32_t>(weights.begin(), weights.end()));
          // Exact, and faster than longer integers.
          if (limit < 0x1p53) return run(std::vector<double>(weights.begin(), weights.end()));
        }
        run(std::vector<__int128>(weights.begin(), weights.end()));
      } else {
        if constexpr (!std::is_arithmetic_v<T>) {  // real weights treat both parts alike, and many times faster
          using R = typename T::value_type;
          const auto is_real = [](const T& v) { return v.imag() == 0; };
          const bool is_plain = !a.key(k_bias) && !skips_invalid && !a.key_set(k_nan);
          if (is_plain && std::ranges::all_of(weights, is_real) && is_real(divisor)) {
            const std::vector<R> w = numbers_of<R>(kernel);
            s_convolution<R, R, 2> c{is_centered};
            set_size(c, 2);
            c.from = reinterpret_cast<const R*>(array->elems<T>());
            c.weights = w.data();
            c.to = reinterpret_cast<R*>(a.result->elems<T>());
            c.scale = divisor.real();
            c.bias = 0;
            return c.run();
          }
        }
        run(weights);
      }
    }
  });
}

}  // namespace tq
