// HISTOGRAM: counts how many elements fall into each of a row of equal intervals, and lists them by interval.
#include <cmath>
#include <limits>
#include <mutex>
#include <numeric>
#include "builtins/reduce/tq_lines.h"
#include "builtins/reduce/tq_minmax.h"
#include "builtins/tq_args.h"
#include "builtins/tq_excluded.h"
#include "builtins/tq_holds.h"

namespace tq {

TQ_KEYWORDS(sf_histogram, binsize, input, l64, locations, max, min, nan, nbins, omax, omin,
            reverse_indices);

namespace {

// Equal intervals from `min` on. Those of integers are computed exactly, whatever the range.
template <class T>
struct s_bins {
  static constexpr bool is_whole = std::is_integral_v<T>;
  using t_wide = std::conditional_t<is_whole, __int128, T>;
  // A size can be larger than any element. Only that of one interval for all numbers of a type does not fit: it is 0.
  using t_size = std::conditional_t<is_whole, std::conditional_t<sizeof(T) == 8, uint64_t, uint32_t>, T>;
  T min, max;
  t_size size;
  int32_t n;
  int32_t n_above = 0;  // those at the end that begin above the maximum, which count nothing

  // An interval holds the maximum, also where the size is cut or rounded.
  void set_size(int32_t wanted) {
    const t_wide range = t_wide(max) - t_wide(min);
    t_wide step = wanted > 1 ? range / t_wide(wanted - 1) : range + 1;
    if (is_whole ? range < 0 : step <= 0) throw c_error(err_range, "MAX must be above MIN");
    if (step * t_wide(wanted) <= range) {
      if constexpr (is_whole) n_above = wanted - 1 - int32_t(range / ++step);
      else step = std::nextafter(step, std::numeric_limits<T>::infinity());
    }
    size = t_size(step);
  }
  void set_count() {
    const t_wide steps = (t_wide(max) - t_wide(min)) / t_wide(size);
    if (!(steps > -1)) throw c_error(err_range, "MAX is below MIN");
    if (steps >= t_wide(std::numeric_limits<int32_t>::max() - 1)) throw c_error(err_too_many_elements);
    n = int32_t(steps) + 1;
    if (t_wide(max) > t_wide(min) + t_wide(n) * t_wide(size)) ++n;
  }

  static constexpr uint32_t none = ~0u;
  // The interval of an element.
  uint32_t operator()(T v) const {
    if constexpr (is_whole) {
      if (v < min) return none;
      const t_size k = size ? (t_size(v) - t_size(min)) / size : 0;
      return k < t_size(n - n_above) ? uint32_t(k) : none;
    } else {
      // No array has 2^30 intervals. Without jumps, the compiler can treat several elements at once.
      const T distance = v - min;
      T k = distance / size;
      k = distance >= 0 ? k : -1;
      k = k < (1 << 30) ? k : -1;
      const auto bin = uint32_t(int32_t(k));
      return bin < uint32_t(n) ? bin : none;
    }
  }

  // Where interval k begins. Integers end at their limits, beyond which there are no elements.
  T begin(int32_t k) const {
    const t_wide v = t_wide(k) * t_wide(size) + t_wide(min);
    if constexpr (is_whole) return T(std::min(v, t_wide(std::numeric_limits<T>::max())));
    else return v;
  }
};

// Returns how many elements were counted.
template <class T, class W>
int32_t count(const s_bins<T>& bins, const T* v, int32_t n, W* counts) {
  int32_t counted = 0;
  uint32_t in_bin[512];
  while (n > 0) {
    const int32_t m = std::min<int32_t>(n, std::size(in_bin));
    for (int32_t i = 0; i < m; ++i) in_bin[i] = bins(v[i]);
    for (int32_t i = 0; i < m; ++i) {
      if (in_bin[i] == bins.none) continue;
      ++counts[in_bin[i]];
      ++counted;
    }
    v += m;
    n -= m;
  }
  return counted;
}

// The same on several threads, when there are many elements for each interval.
template <class T, class W>
int32_t count_all(const s_bins<T>& bins, const T* v, int32_t n, W* counts) {
  const int32_t block = std::max(1 << 17, bins.n);
  if (n < 2 * block) return count(bins, v, n, counts);
  int32_t counted = 0;
  std::mutex mutex;
  run_blocks(n, block, 0, [&](int32_t, int32_t first, int32_t size) {
    std::vector<W> part(bins.n);
    const int32_t in_part = count(bins, v + first, size, part.data());
    const std::lock_guard lock(mutex);
    counted += in_part;
    for (int32_t k = 0; k < bins.n; ++k) counts[k] += part[k];
  });
  return counted;
}

// First where the list of each interval begins and ends, then the lists of places one after the other.
template <class T, class W>
void list_by_bin(const s_bins<T>& bins, const T* v, int32_t n, const W* counts, int32_t counted, c_data* result) {
  const int64_t size = int64_t(bins.n) + 1 + counted;
  if (size > std::numeric_limits<int32_t>::max()) throw c_error(err_too_many_elements);
  result->create_vector(sizeof(W) == 8 ? c_data::LONG64 : c_data::LONG, int32_t(size), c_data::no_zero);
  W* const list = result->elems<W>();
  std::vector<int32_t> next(bins.n + 1, bins.n + 1);
  for (int32_t k = 0; k < bins.n; ++k) next[k + 1] = next[k] + int32_t(counts[k]);
  std::copy(next.begin(), next.end(), list);
  for (int32_t i = 0; i < n; ++i) {
    const uint32_t k = bins(v[i]);
    if (k != bins.none) list[next[k]++] = i;
  }
}

// A limit or size, which the type must hold.
template <class T>
void read_key(const s_arg& a, int key, c_data::e_type t, T& v) {
  const c_data* value = a.key(key);
  c_data::cvt(value->type, int(value->kind), value->data(), t, 0, &v);
  if (!holds(t, &v, value)) throw c_error(err_range, s_arg::key_pos(key));
}

// The number of intervals that the program wants, or 0.
int32_t bins_key(const s_arg& a) {
  const c_data* key = a.key(k_nbins);
  if (!key) return 0;
  key->check_scalar(s_arg::key_pos(k_nbins));
  const int32_t n = key->cvt_i4();
  if (n < 1) throw c_error(err_positive_required, s_arg::key_pos(k_nbins));
  if (a.key(k_binsize) && a.key(k_max)) throw excluded_keys(a, {}, {k_binsize, k_max, k_nbins});
  return n;
}

template <class T>
s_bins<T> find_bins(const s_arg& a) {
  const c_data* const array = a.args[0];
  s_bins<T> bins;
  for (int key : {k_min, k_max}) {
    if (!a.key(key)) continue;
    a.key(key)->check_scalar(s_arg::key_pos(key));
    read_key(a, key, array->type, key == k_min ? bins.min : bins.max);
  }
  T size = 1;
  if (a.key(k_binsize)) {
    a.key(k_binsize)->check_def(s_arg::key_pos(k_binsize));
    read_key(a, k_binsize, array->type, size);
  }
  bins.n = bins_key(a);

  c_data min, max;
  if (!a.key(k_min) || !a.key(k_max))
    find_limits(array, a.key(k_min) ? nullptr : &min, a.key(k_max) ? nullptr : &max, a.key_set(k_nan));
  if (!a.key(k_min)) bins.min = *min.elems<T>();
  if (!a.key(k_max)) bins.max = *max.elems<T>();
  if (size <= 0) throw c_error(err_range, s_arg::key_pos(k_binsize));
  bins.size = typename s_bins<T>::t_size(size);
  if (!bins.n) bins.set_count();
  else if (!a.key(k_binsize)) bins.set_size(bins.n);
  if (s_bins<T>::is_whole && a.key(k_binsize) && has_fractions(a.key(k_binsize)))
    a.machine->warning("fractions of BINSIZE are cut for an array of integers, FLOAT(array) keeps them");
  return bins;
}

template <class T>
c_data scalar(c_data::e_type t, T v) {
  c_data s;
  s.create_scalar(t);
  *s.elems<T>() = v;
  return s;
}

template <class T, class W>
void histogram(const s_arg& a) {
  c_data* const array = a.args[0];
  const s_bins<T> bins = find_bins<T>(a);
  const T* v = array->elems<T>();
  const c_expect_nan expected;  // a NaN is in no interval
  c_data lists, locations;
  a.result->create_vector(sizeof(W) == 8 ? c_data::LONG64 : c_data::LONG, bins.n, c_data::zero);
  const int32_t counted = count_all(bins, v, array->nelem(), a.result->elems<W>());
  if (a.key(k_reverse_indices)) list_by_bin(bins, v, array->nelem(), a.result->elems<W>(), counted, &lists);

  if (c_data* before = a.key(k_input)) {
    before->check_array(s_arg::key_pos(k_input));
    if (before->nelem() < bins.n) throw c_error(err_range, s_arg::key_pos(k_input));
    a.machine->bin_minor_add(a.result, before, a.result);
  }
  c_data min = scalar(array->type, bins.min), max = scalar(array->type, bins.max);
  if (a.key(k_locations)) {
    locations.create_vector(array->type, bins.n, c_data::no_zero);
    for (int32_t k = 0; k < bins.n; ++k) locations.elems<T>()[k] = bins.begin(k);
  }
  a.put({{a.key(k_reverse_indices), &lists}, {a.key(k_locations), &locations}, {a.key(k_omax), &max}, {a.key(k_omin), &min}});
}

}  // namespace

void sf_histogram(const s_arg& a) {
  a.args[0]->check_array(s_arg::pos(0));
  a.args[0]->check_pod(s_arg::pos(0));
  with_type(a.args[0]->type, [&](auto e) {
    using T = decltype(e);
    if constexpr (std::is_arithmetic_v<T>) {
      if (a.key_set(k_l64)) histogram<T, int64_t>(a);
      else histogram<T, int32_t>(a);
    }
  });
}

}  // namespace tq
