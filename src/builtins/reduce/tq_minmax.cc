// The search for extremes. Of equal ones the first counts. A NaN at the start stays, as nothing compares with it.
#include "builtins/reduce/tq_minmax.h"
#include <cmath>
#include <cstring>
#include "builtins/reduce/tq_lines.h"
#include "builtins/tq_wide.h"

namespace tq {

namespace {

constexpr int32_t block = 1 << 16, parallel_from = 100000;  // elements

template <class T, bool skip_nan>
struct s_extremes {
  T min, max;
  int32_t min_place, max_place;

  void start(T v, int32_t place) {
    min = max = v;
    min_place = max_place = place;
  }
  void add(T v, int32_t place) {
    if constexpr (skip_nan && std::is_floating_point_v<T>) {
      if (!is_finite(v)) return;
      if (!is_finite(min)) return start(v, place);
    }
    if (min > v) {
      min = v;
      min_place = place;
    } else if (v > max) {
      max = v;
      max_place = place;
    }
  }
  // New extremes are rare, so it pays to ask first whether any of a group is one.
  void add_all(const T* v, int32_t first, int32_t end) {
    constexpr int32_t group = 32;
    for (int32_t i = first; i < end;) {
      int news = end - i < group || (skip_nan && !is_finite(min));
      if (!news)
        for (int32_t k = 0; k < group; ++k) news |= (min > v[i + k]) | (v[i + k] > max);
      const int32_t next = std::min(group, end - i) + i;
      for (; news && i < next; ++i) add(v[i], i);
      i = next;
    }
  }
  // Takes in what was found in later elements.
  void join(const s_extremes& later) {
    if constexpr (skip_nan && std::is_floating_point_v<T>) {
      if (!is_finite(later.min)) return;
      if (!is_finite(min)) return void(*this = later);
    }
    if (min > later.min) {
      min = later.min;
      min_place = later.min_place;
    }
    if (later.max > max) {
      max = later.max;
      max_place = later.max_place;
    }
  }
};

// One extreme without its place. This is little enough for the compiler to treat many lines at once.
template <class T, bool largest, bool skip_nan>
struct s_extreme {
  T value;

  void start(T v, int32_t) { value = v; }
  void add(T v, int32_t) {
    const bool first = skip_nan && !is_finite(value), ignored = skip_nan && !is_finite(v);
    const bool beyond = largest ? v > value : value > v;
    value = !ignored && (first || beyond) ? v : value;
  }
};

template <class T, bool largest, bool skip_nan>
void find_values(const s_lines& lines, const T* v, T* to) {
  if (to) fold_lines<s_extreme<T, largest, skip_nan>>(lines, v, [to](int32_t k, const auto& e) { to[k] = e.value; });
}

// Every block begins with the first element of all, so that one NaN at the start of a block does not hide the others.
template <class T, bool skip_nan>
s_extremes<T, skip_nan> search(int32_t n, const T* v) {
  std::vector<s_extremes<T, skip_nan>> found((n - 1) / block + 1);
  run_blocks(n, block, parallel_from, [&](int32_t number, int32_t first, int32_t count) {
    s_extremes<T, skip_nan> e;
    e.start(v[0], 0);
    run_vectors([&] { e.add_all(v, first, first + count); });
    found[number] = e;
  });
  for (size_t k = 1; k < found.size(); ++k) found[0].join(found[k]);
  return found[0];
}

// Widens the range by n real numbers, many at a time. False when there are too few, and where a negative zero makes
// their order visible.
template <class T>
bool widen_fast(s_range<T>& range, int32_t n, const T* v) {
  typedef T t_lanes __attribute__((vector_size(32)));
  typedef std::conditional_t<sizeof(T) == 4, int32_t, int64_t> t_bits __attribute__((vector_size(32)));
  constexpr int width = sizeof(t_lanes) / sizeof(T), rows = 4;  // rows do not wait for each other
  if (n < width * rows) return false;
  const t_bits negative_zero = t_bits(-t_lanes{});
  t_lanes low[rows], high[rows];
  std::fill_n(low, rows, t_lanes{} + range.min);
  std::fill_n(high, rows, t_lanes{} + range.max);
  t_bits special{};
  for (int32_t i = 0; i < n; i += width * rows) {
    const T* const from = v + std::min(i, n - width * rows);  // the last ones may take part twice
#pragma GCC unroll 4
    for (int k = 0; k < rows; ++k) {
      t_lanes x;
      std::memcpy(&x, from + k * width, sizeof x);
      low[k] = x < low[k] ? x : low[k];
      high[k] = x > high[k] ? x : high[k];
      special |= t_bits(x) == negative_zero;
    }
  }
  int any = 0;
  for (int k = 0; k < width; ++k) any |= special[k] != 0;
  if (any) return false;
  for (int k = 0; k < width; ++k)
    for (int r = 0; r < rows; ++r) range = {std::min(range.min, low[r][k]), std::max(range.max, high[r][k])};
  return true;
}

// The extremes without their places. Blocks begin like those of search().
template <class T>
s_range<T> search_range(int32_t n, const T* v) {
  std::vector<s_range<T>> found((n - 1) / block + 1, {v[0], v[0]});
  run_blocks(n, block, parallel_from, [&](int32_t number, int32_t first, int32_t count) {
    run_vectors([&] {
      if constexpr (std::is_floating_point_v<T>)
        if (widen_fast(found[number], count, v + first)) return;
      T low = v[0], high = v[0];
      for (int32_t i = first, end = first + count; i < end; ++i) {
        low = std::min(low, v[i]);
        high = std::max(high, v[i]);
      }
      found[number] = {low, high};
    });
  });
  s_range<T> all = found[0];
  for (const s_range<T>& r : found) all = {std::min(all.min, r.min), std::max(all.max, r.max)};
  return all;
}

template <class T>
void store(const c_data* value, T extreme, c_data* to) {
  if (!to) return;
  to->create_scalar(value->type);
  *to->elems<T>() = extreme;
}

template <class T, bool skip_nan>
void find_extremes(const c_data* value, c_data* min, c_data* max, c_data* min_place, c_data* max_place, unsigned dim) {
  if (!dim) {
    const auto e = search<T, skip_nan>(value->nelem(), value->elems<T>());
    store(value, e.min, min);
    store(value, e.max, max);
    if (min_place) min_place->set_i4(e.min_place);
    if (max_place) max_place->set_i4(e.max_place);
    return;
  }
  const c_array_desc shape = s_lines::shape(*value->desc, dim - 1);
  const auto create = [&](c_data* to, c_data::e_type t) {
    if (to) to->create_array(t, &shape, c_data::no_zero);
    return to ? to->data() : nullptr;
  };
  T* const mins = static_cast<T*>(create(min, value->type));
  T* const maxs = static_cast<T*>(create(max, value->type));
  auto* const min_places = static_cast<int32_t*>(create(min_place, c_data::LONG));
  auto* const max_places = static_cast<int32_t*>(create(max_place, c_data::LONG));
  const s_lines lines(*value->desc, dim - 1);
  const T* const v = value->elems<T>();
  // In a long line by itself new extremes are rare, and the jumps around them cost less.
  if (!min_places && !max_places && (lines.inner > 1 || lines.n < 32)) {
    find_values<T, false, skip_nan>(lines, v, mins);
    find_values<T, true, skip_nan>(lines, v, maxs);
    return;
  }
  fold_lines<s_extremes<T, skip_nan>>(lines, v, [&](int32_t k, const auto& e) {
    if (mins) mins[k] = e.min;
    if (maxs) maxs[k] = e.max;
    if (min_places) min_places[k] = e.min_place;
    if (max_places) max_places[k] = e.max_place;
  });
}

}  // namespace

template <class T>
s_range<T> minmax(int32_t n, const T* v, bool skip_nan) {
  if (n < 1) throw c_error(err_positive_required);
  if (skip_nan) {
    const c_expect_nan expected;
    const auto e = search<T, true>(n, v);
    return {e.min, e.max};
  }
  return search_range(n, v);
}
template s_range<double> minmax(int32_t, const double*, bool);

void minimaxi(const c_data* value, c_data* min, c_data* max, c_data* min_place, c_data* max_place, unsigned dim,
              bool skip_nan) {
  value->check_def(0);
  value->check_pod(0);
  const unsigned ndim = value->is_array() ? value->desc->ndim : 1;
  if (ndim == 1) dim = 0;
  if (dim > ndim) throw c_error(err_invalid_dimension);
  with_type(value->type, [&](auto e) {
    using T = decltype(e);
    if constexpr (std::is_arithmetic_v<T>) {
      if (skip_nan) {
        const c_expect_nan expected;
        return find_extremes<T, true>(value, min, max, min_place, max_place, dim);
      }
      if (dim || min_place || max_place) return find_extremes<T, false>(value, min, max, min_place, max_place, dim);
      const s_range<T> range = search_range(value->nelem(), value->elems<T>());
      store(value, range.min, min);
      store(value, range.max, max);
    }
  });
}

void find_limits(const c_data* value, c_data* min, c_data* max, bool skip_nan) {
  double first;
  c_data::cvt(value->type, 0, value->data(), c_data::DOUBLE, 0, &first);
  minimaxi(value, min, max, nullptr, nullptr, 0, skip_nan || std::isnan(first));
}

}  // namespace tq
