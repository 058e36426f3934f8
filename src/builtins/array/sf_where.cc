// WHERE: the places of the elements that are true, and of those that are not.
#include <boost/container/small_vector.hpp>
#include <numeric>
#include "core/tq_thread.h"
#include "builtins/tq_args.h"

namespace tq {

TQ_KEYWORDS(sf_where, complement, ncomplement);

namespace {

constexpr int32_t block = 1 << 16, parallel_from = 100000;  // elements

template <class T>
bool is_true(const T& v) {
  if constexpr (std::is_same_v<T, std::string>) return !v.empty();
  else return v != T();
}

struct s_counts {
  boost::container::small_vector<int32_t, 8> of_block;  // true elements
  int32_t total = 0;
};

template <class T>
s_counts count_true(const T* v, int32_t n) {
  s_counts counts;
  counts.of_block.resize((n - 1) / block + 1);
  run_blocks(n, block, parallel_from, [&](int32_t number, int32_t first, int32_t count) {
    int32_t sum = 0;
    for (const T *p = v + first, *end = p + count; p != end;) {
      uint8_t part = 0;  // as narrow as the answers of comparisons
      for (const T* const next = p + std::min<int64_t>(end - p, 128); p != next; ++p) part += is_true(*p);
      sum += part;
    }
    counts.of_block[number] = sum;
  });
  counts.total = std::accumulate(counts.of_block.begin(), counts.of_block.end(), 0);
  return counts;
}

// The places of the elements whose truth is `wanted`; -1 when there are none.
template <bool wanted, class T>
void find(const T* v, int32_t n, const s_counts& counts, c_data* result) {
  const int32_t total = wanted ? counts.total : n - counts.total;
  if (total == 0) return result->set_i4(-1);
  result->create_vector(c_data::LONG, total, c_data::no_zero);
  int32_t* const places = result->elems<int32_t>();
  boost::container::small_vector<int32_t, 9> starts(counts.of_block.size() + 1);
  for (size_t k = 0; k < counts.of_block.size(); ++k) {
    const int32_t length = std::min(block, n - int32_t(k) * block);
    starts[k + 1] = starts[k] + (wanted ? counts.of_block[k] : length - counts.of_block[k]);
  }
  // Every place is written, but it stays only where the element is a wanted one: no jump depends on the data.
  // Where they are few, groups without any are left out.
  constexpr int32_t group = 64;
  const bool few = total < n / group;
  const auto has_any = [v](int32_t i) {
    int any = 0;
    for (int32_t k = 0; k < group; ++k) any |= is_true(v[i + k]) == wanted;
    return any;
  };
  run_blocks(n, block, parallel_from, [&](int32_t number, int32_t first, int32_t) {
    int32_t* to = places + starts[number];
    int32_t* const end = places + starts[number + 1];
    int32_t i = first;
    const auto take = [&] {
      *to = i;
      to += is_true(v[i++]) == wanted;
    };
    while (!few && to != end) take();
    while (to != end) {
      while (i % group == 0 && i < n - group && !has_any(i)) i += group;
      take();
    }
  });
}

}  // namespace

void sf_where(const s_arg& a) {
  check_target(a, 1);
  c_data* const value = a.args[0];
  value->check_def(s_arg::pos(0));
  if (value->type == c_data::STRUCT) throw c_error(err_invalid_type, s_arg::pos(0));
  const int32_t n = value->nelem();
  c_data count, others, n_others;
  const auto search = [&](auto e) {
    const auto* v = value->elems<decltype(e)>();
    const s_counts counts = count_true(v, n);
    find<true>(v, n, counts, a.result);
    if (a.key(k_complement)) find<false>(v, n, counts, &others);
    count.set_i4(counts.total);
    n_others.set_i4(n - counts.total);
  };
  if (c_data::ms_types[value->type].is_heap_ref) search(int32_t());
  else with_type(value->type, search);
  a.put({{a.arg(1), &count}, {a.key(k_complement), &others}, {a.key(k_ncomplement), &n_others}});
}

}  // namespace tq
