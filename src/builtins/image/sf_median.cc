// MEDIAN: the middle value of an array, or of the window around each element.
#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>
#include <optional>
#include <type_traits>
#include <utility>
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

// Brings the value that belongs there to place `at`, with no larger one before and no smaller one behind it. Many
// numbers of a narrow type are sorted by counting them.
template <class K>
void put_in_place(K* v, int64_t n, int64_t at) {
  if constexpr (sizeof(K) <= 2)
    if (n >= (sizeof(K) == 1 ? 2000 : 60000)) {
      constexpr int lowest = std::numeric_limits<K>::min(), highest = std::numeric_limits<K>::max();
      std::vector<int32_t> counts(highest - lowest + 1);
      for (int64_t i = 0; i < n; ++i) ++counts[v[i] - lowest];
      for (int k = lowest; k <= highest; ++k) v = std::fill_n(v, counts[k - lowest], K(k));
      return;
    }
  std::nth_element(v, v + at, v + n);
}

// The middle value of n, the lower one of two, or with `even` the mean of both. Changes their order.
template <class T>
T select(key_t<T>* v, int64_t n, bool even) {
  key_t<T>* const at = v + (n - 1) / 2;
  put_in_place(v, n, at - v);
  return even && n % 2 == 0 ? middle<T>(*at, *std::min_element(at + 1, v + n)) : from_key<T>(*at);
}

// Every element's place in the order of all, and the values in that order.
template <class K>
struct s_ranks {
  std::vector<int32_t> of;
  std::vector<K> values;

  s_ranks(const K* v, int32_t n) : of(n), values(n) {
    std::vector<std::pair<K, int32_t>> sorted(n);
    for (int32_t i = 0; i < n; ++i) sorted[i] = {v[i], i};
    std::sort(sorted.begin(), sorted.end());
    for (int32_t i = 0; i < n; ++i) {
      values[i] = sorted[i].first;
      of[sorted[i].second] = i;
    }
  }
};

// A window that moves on: a bit for each rank that is in it, with their number in each block of 64 words. The middle one
// is never far from where it was.
class c_rank_window {
public:
  explicit c_rank_window(size_t n) : m_words((n / block_size + 1) * 64), m_counts(n / block_size + 1) {}

  void put(int32_t rank, int change) {  // 1: it comes, -1: it goes
    m_words[size_t(rank) / 64] ^= uint64_t(1) << rank % 64;
    m_counts[size_t(rank) / block_size] += change;
    if (rank / block_size < m_block) m_below += change;
  }
  // The rank that has k others below it.
  int32_t find(int32_t k) {
    while (m_below > k) m_below -= m_counts[--m_block];
    while (m_below + m_counts[m_block] <= k) m_below += m_counts[m_block++];
    k -= m_below;
    const uint64_t* word = &m_words[size_t(m_block) * 64];
    for (int n; (n = std::popcount(*word)) <= k; ++word) k -= n;
    uint64_t bits = *word;
    for (; k > 0; --k) bits &= bits - 1;
    return int32_t(word - m_words.data()) * 64 + std::countr_zero(bits);
  }

private:
  static constexpr int32_t block_size = 64 * 64;
  std::vector<uint64_t> m_words;
  std::vector<int32_t> m_counts;
  int32_t m_block = 0, m_below = 0;  // where the last one was, and how many lie in the blocks before
};

// The windows around the elements of one array; a vector is an image whose windows are one row high.
template <class T>
struct s_median {
  using K = key_t<T>;
  int32_t nx, ny, width, height;
  bool even;
  const K* from;
  T* to;
  const s_ranks<K>* ranks = nullptr;  // for large windows

  bool is_large() const { return int64_t(width) * height > largest; }
  void run_row(int32_t y) const;

private:
  typedef K V __attribute__((vector_size(32)));
  static constexpr int block = 32 / sizeof(K);     // results that are found together
  // Windows for which this pays.
  static constexpr int largest = sizeof(K) == 1 ? 380 : sizeof(K) == 2 ? 260 : sizeof(K) == 4 ? 180 : 130;

  static void order(V& a, V& b) {
    const V smaller = a < b ? a : b;
    b = a < b ? b : a;
    a = smaller;
  }
  void select_block(const K* window, int n, T* result) const;
  void select_row(int64_t first, int32_t n, T* result) const;
};

// Of a little more than half of the values, neither the smallest nor the largest can be in the middle. Both make room
// for the next value, until no more than two are left.
template <class T>
void s_median<T>::select_block(const K* window, int n, T* result) const {
  const int32_t size = width * height;
  V v[largest / 2 + 2];
  // How a vector of this size is returned would depend on the processor that the caller is compiled for.
  const auto load = [&](int32_t i, V& values) {
    values = V{};
    std::memcpy(&values, window + i / width * int64_t(nx) + i % width, n == block ? sizeof values : n * sizeof(K));
  };
  int32_t first = 0, next = std::min(size / 2 + 2, size), last = next - 1;
  for (int32_t i = 0; i <= last; ++i) load(i, v[i]);
  while (last - first > 1) {
    V smallest = v[first++];
    for (int32_t i = first; i <= last; ++i) order(smallest, v[i]);
    V largest = v[last];
    for (int32_t i = first; i < last; ++i) order(v[i], largest);
    if (next < size) load(next++, v[last]);
    else --last;
  }
  V a = v[first], b = v[last];
  order(a, b);
  for (int k = 0; k < n; ++k) result[k] = even ? middle<T>(a[k], b[k]) : from_key<T>(a[k]);
}

// The windows of n neighbours, from the one that begins at element `first`.
template <class T>
void s_median<T>::select_row(int64_t first, int32_t n, T* result) const {
  c_rank_window window(ranks->of.size());
  const auto put_column = [&](int64_t column, int change) {
    for (int32_t j = 0; j < height; ++j) window.put(ranks->of[first + column + j * int64_t(nx)], change);
  };
  for (int32_t i = 0; i < width; ++i) put_column(i, 1);
  const int32_t middle_one = int32_t((int64_t(width) * height - 1) / 2);
  for (int32_t x = 0; x < n; ++x) {
    const K low = ranks->values[window.find(middle_one)];
    result[x] = even ? middle<T>(low, ranks->values[window.find(middle_one + 1)]) : from_key<T>(low);
    if (x + 1 == n) return;
    put_column(x, -1);
    put_column(x + width, 1);
  }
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
  if (is_large()) return select_row(window + width / 2 - from, end - width / 2, result + width / 2);
  for (int32_t x = width / 2; x < end; x += block) select_block(window + x, std::min(block, end - x), result + x);
}

template <class T>
void filter(s_median<T> m) {
  if (m.width > m.nx || m.height > m.ny) {  // no window lies within the array
    std::transform(m.from, m.from + int64_t(m.nx) * m.ny, m.to, from_key<T>);
    return;
  }
  std::optional<s_ranks<key_t<T>>> ranks;
  if (m.is_large()) m.ranks = &ranks.emplace(m.from, m.nx * m.ny);
  const int64_t work = int64_t(m.nx) * m.width * m.height;  // of a row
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
  if (width < 1) throw c_error(err_positive_required, s_arg::pos(1));
  return width;
}

void refuse_dimension(const c_data* key) {
  if (!key) return;
  key->check_scalar(s_arg::key_pos(k_dimension));
  if (key->cvt_i4() < 0) throw c_error(err_invalid_dimension, s_arg::key_pos(k_dimension), key->cvt_i4());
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
