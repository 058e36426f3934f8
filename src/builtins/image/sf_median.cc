// MEDIAN: the middle value of an array, or of the window around each element.
#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>
#include <type_traits>
#include <vector>
#include "builtins/tq_args.h"
#include "builtins/tq_wide.h"
#include "core/tq_thread.h"

namespace tq {

TQ_KEYWORDS(sf_median, dimension, double, even);

namespace {

// Real numbers are compared as integers of the same order, to which also NaNs belong: at the ends.
template <class T> struct s_key { using type = T; };
template <> struct s_key<float> { using type = int32_t; };
template <> struct s_key<double> { using type = int64_t; };
template <class T> using key_t = typename s_key<T>::type;

template <class K> K flip(K k) { return k < 0 ? k ^ std::numeric_limits<K>::max() : k; }
template <class T>
key_t<T> to_key(T v) {
  if constexpr (std::is_integral_v<T>) return v;
  else return flip(std::bit_cast<key_t<T>>(v));
}
template <class T>
T from_key(key_t<T> k) {
  if constexpr (std::is_integral_v<T>) return k;
  else return std::bit_cast<T>(flip(k));
}

// The mean of the two middle values. Those of integers are cut towards zero.
template <class T>
T middle(key_t<T> a, key_t<T> b) {
  using W = std::conditional_t<!std::is_integral_v<T>, long double,
                               std::conditional_t<sizeof(T) == 8, __int128, int64_t>>;
  return T((W(from_key<T>(a)) + W(from_key<T>(b))) / 2);
}

// The middle value of n, the lower one of two, or with `even` the mean of both. Changes their order.
template <class T>
T select(key_t<T>* v, int64_t n, bool even) {
  key_t<T>* const at = v + (n - 1) / 2;
  std::nth_element(v, at, v + n);
  return even && n % 2 == 0 ? middle<T>(*at, *std::min_element(at + 1, v + n)) : from_key<T>(*at);
}

// The windows around the elements of one array; a vector is an image whose windows are one row high.
template <class T>
struct s_median {
  using K = key_t<T>;
  int32_t nx, ny, width, height;
  bool even;
  const K* from;
  T* to;

  void run_row(int32_t y) const;

private:
  typedef K V __attribute__((vector_size(32)));
  static constexpr int block = 32 / sizeof(K);     // results that are found together
  static constexpr int largest = 900 / sizeof(K);  // windows for which this pays

  static void order(V& a, V& b) {
    const V smaller = a < b ? a : b;
    b = a < b ? b : a;
    a = smaller;
  }
  void select_block(const K* window, int n, T* result) const;
  T select_one(const K* window, std::vector<K>& values) const;
};

// Of a little more than half of the values, neither the smallest nor the largest can be in the middle. Both make room
// for the next value, until no more than two are left.
template <class T>
void s_median<T>::select_block(const K* window, int n, T* result) const {
  const int32_t size = width * height;
  V v[largest / 2 + 2];
  const auto load = [&](int32_t i) {
    V values{};
    std::memcpy(&values, window + i / width * int64_t(nx) + i % width, n == block ? sizeof values : n * sizeof(K));
    return values;
  };
  int32_t first = 0, next = std::min(size / 2 + 2, size), last = next - 1;
  for (int32_t i = 0; i <= last; ++i) v[i] = load(i);
  while (last - first > 1) {
    V smallest = v[first++];
    for (int32_t i = first; i <= last; ++i) order(smallest, v[i]);
    V largest = v[last];
    for (int32_t i = first; i < last; ++i) order(v[i], largest);
    if (next < size) v[last] = load(next++);
    else --last;
  }
  V a = v[first], b = v[last];
  order(a, b);
  for (int k = 0; k < n; ++k) result[k] = even ? middle<T>(a[k], b[k]) : from_key<T>(a[k]);
}

template <class T>
T s_median<T>::select_one(const K* window, std::vector<K>& values) const {
  values.resize(size_t(width) * height);
  for (int32_t j = 0; j < height; ++j) std::copy_n(window + j * int64_t(nx), width, &values[size_t(width) * j]);
  return select<T>(values.data(), int64_t(values.size()), even);
}

// Elements whose windows would reach beyond the array stay as they are.
template <class T>
void s_median<T>::run_row(int32_t y) const {
  const K* const row = from + int64_t(y) * nx;
  T* const result = to + int64_t(y) * nx;
  std::transform(row, row + nx, result, from_key<T>);
  const int32_t end = nx - width / 2;
  if (y < height / 2 || y >= ny - height / 2) return;
  const K* const window = row - height / 2 * int64_t(nx) - width / 2;
  if (int64_t(width) * height <= largest) {
    for (int32_t x = width / 2; x < end; x += block) select_block(window + x, std::min(block, end - x), result + x);
  } else {
    std::vector<K> values;
    for (int32_t x = width / 2; x < end; ++x) result[x] = select_one(window + x, values);
  }
}

template <class T>
void filter(const s_median<T>& m) {
  const int64_t work = int64_t(m.nx) * std::min(m.width, m.nx) * std::min(m.height, m.ny);  // of a row
  run_blocks(m.ny, int32_t(1 + 50000 / work), int32_t(2 + 100000 / work), [&](int32_t, int32_t y, int32_t count) {
    run_vectors([&] {
      for (const int32_t end = y + count; y < end; ++y) m.run_row(y);
    });
  });
}

// The width of the windows, 0 without any.
int32_t get_width(const s_arg& a) {
  if (a.count < 2) return 0;
  const int32_t width = int_arg(a, 1);
  if (width < 1) throw c_error(err_positive_required);
  return width;
}

void refuse_dimension(const c_data* key) {
  if (!key) return;
  key->check_scalar(s_arg::key_pos(k_dimension));
  if (key->cvt_i4() < 0) throw c_error(err_invalid_dimension);
  throw c_error(err_not_implemented, "DIMENSION keyword");
}

}  // namespace

void sf_median(const s_arg& a) {
  c_data* const array = a.args[0];
  array->check_array(s_arg::pos(0));
  array->check_pod(s_arg::pos(0));
  const int32_t width = get_width(a);
  refuse_dimension(a.key(k_dimension));
  const c_array_desc& d = *array->desc;
  if (width && d.ndim > 2) throw c_error(err_invalid_dimensions, s_arg::pos(0));
  const bool even = a.key_set(k_even);
  if (width) a.result->create_array(array->type, &d, c_data::no_zero);
  else a.result->create_scalar(array->type);
  with_type(array->type, [&](auto e) {
    using T = decltype(e);
    if constexpr (std::is_arithmetic_v<T>) {
      using K = key_t<T>;
      const T* const v = array->elems<T>();
      T* const result = a.result->elems<T>();
      c_auto_mem<1> memory;
      auto* const keys = static_cast<K*>(memory.alloc(size_t(d.nelem), sizeof(K)));
      std::transform(v, v + d.nelem, keys, to_key<T>);
      if (!width) *result = select<T>(keys, d.nelem, even);
      else filter(s_median<T>{d.extent(0), d.ndim > 1 ? d.extent(1) : 1, width, d.ndim > 1 ? width : 1,
                              even && width % 2 == 0, keys, result});
    }
  });
}

}  // namespace tq
