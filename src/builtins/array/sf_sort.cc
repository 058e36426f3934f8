// SORT: the places of the elements in ascending order, or with /INPLACE the elements themselves.
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <memory>
#include <numeric>
#include "builtins/array/tq_in_place.h"

namespace tq {

TQ_KEYWORDS(sf_sort, inplace, l64);

namespace {

// An unsigned number in the order of v. Both zeros are equal, and NaN comes last.
template <class T>
auto sort_key(T v) {
  if constexpr (std::is_integral_v<T>) {
    using t_key = std::make_unsigned_t<T>;
    constexpr t_key offset = std::is_signed_v<T> ? t_key(1) << (8 * sizeof(T) - 1) : 0;
    return t_key(t_key(v) ^ offset);
  } else {
    using t_key = std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>;
    constexpr t_key sign = t_key(1) << (8 * sizeof(T) - 1);
    if (std::isnan(v)) return ~t_key(0);
    const t_key bits = std::bit_cast<t_key>(v + 0);
    return t_key(bits & sign ? ~bits : bits | sign);
  }
}

template <class K>
struct s_entry {
  K key;
  int32_t place;
  bool operator<(const s_entry& other) const { return key != other.key ? key < other.key : place < other.place; }
};

constexpr int digit_bits = 11, n_digits = 1 << digit_bits;

// Sorts by one digit after the other, the lowest first; `spare` is as long. Returns where the sorted entries are.
template <class K>
s_entry<K>* sort_by_digits(s_entry<K>* entries, s_entry<K>* spare, int32_t n) {
  constexpr int n_passes = (8 * sizeof(K) + digit_bits - 1) / digit_bits;
  const auto digit = [](K key, int pass) { return uint32_t(key >> (pass * digit_bits)) & (n_digits - 1); };
  std::vector<std::array<int32_t, n_digits>> counts(n_passes);
  for (int32_t i = 0; i < n; ++i)
    for (int pass = 0; pass < n_passes; ++pass) ++counts[pass][digit(entries[i].key, pass)];
  for (int pass = 0; pass < n_passes; ++pass) {
    auto& to = counts[pass];
    if (to[digit(entries[0].key, pass)] == n) continue;  // all alike
    std::exclusive_scan(to.begin(), to.end(), to.begin(), 0);
    for (int32_t i = 0; i < n; ++i) spare[to[digit(entries[i].key, pass)]++] = entries[i];
    std::swap(entries, spare);
  }
  return entries;
}

template <class T>
void sort_places(const T* v, int32_t n, int32_t* places) {
  if (std::is_sorted(v, v + n, [](T a, T b) { return sort_key(a) < sort_key(b); }))
    return std::iota(places, places + n, 0);
  using t_entry = s_entry<decltype(sort_key(*v))>;
  c_auto_mem<4> memory;
  auto* entries = static_cast<t_entry*>(memory.alloc(size_t(n) * 2 * sizeof(t_entry)));
  for (int32_t i = 0; i < n; ++i) entries[i] = {sort_key(v[i]), i};
  if (n < n_digits) std::sort(entries, entries + n);
  else entries = sort_by_digits(entries, entries + n, n);
  for (int32_t i = 0; i < n; ++i) places[i] = entries[i].place;
}

// The first bytes of a text as a number in the order of texts.
uint64_t first_bytes(const std::string& text) {
  uint64_t bytes = 0;
  text.copy(reinterpret_cast<char*>(&bytes), sizeof bytes);
  return __builtin_bswap64(bytes);
}

// Most texts differ in their first bytes, which lie beside the places. The others are compared whole.
void sort_places(const std::string* v, int32_t n, int32_t* places) {
  using t_entry = s_entry<uint64_t>;
  c_auto_mem<4> memory;
  auto* entries = static_cast<t_entry*>(memory.alloc(size_t(n) * sizeof(t_entry)));
  for (int32_t i = 0; i < n; ++i) entries[i] = {first_bytes(v[i]), i};
  std::sort(entries, entries + n, [v](const t_entry& a, const t_entry& b) {
    if (a.key != b.key) return a.key < b.key;
    const int order = v[a.place].compare(v[b.place]);
    return order ? order < 0 : a.place < b.place;
  });
  for (int32_t i = 0; i < n; ++i) places[i] = entries[i].place;
}

template <class F>
void with_sortable(const c_data* value, F f) {
  with_type(value->type, [&](auto e) {
    using T = decltype(e);
    if constexpr (std::is_arithmetic_v<T> || std::is_same_v<T, std::string>) f(e);
    else throw c_error(err_invalid_type, value);
  });
}

}  // namespace

void sf_sort(const s_arg& a) {
  c_data* const value = a.args[0];
  value->check_def(s_arg::pos(0));
  value->check_numstr(s_arg::pos(0));
  const int32_t n = value->nelem();
  const bool in_place = a.key_set(k_inplace);
  if (in_place) check_target(a, 0);
  if (in_place && value->is_variable()) value->check_misc(value->type, value->shape());
  with_sortable(value, [&](auto e) {
    auto* v = value->elems<decltype(e)>();
    a.result->create_vector(c_data::LONG, n, c_data::no_zero);
    const int32_t* places = a.result->elems<int32_t>();
    sort_places(v, n, a.result->elems<int32_t>());
    if (!in_place) return;
    if (value->is_variable()) {
      std::vector<decltype(e)> unsorted(std::make_move_iterator(v), std::make_move_iterator(v + n));
      for (int32_t i = 0; i < n; ++i) v[i] = std::move(unsorted[places[i]]);
    }
    a.result->set_i4(0);
  });
}

}  // namespace tq
