// RANDOMU and RANDOMN: uniform and normal random numbers from the machine's generator. A number as first argument seeds
// it; a variable receives its state, which starts the same sequence again when it is passed later.
#include <algorithm>
#include <bit>
#include <cmath>
#include <type_traits>
#include "builtins/tq_args.h"
#include "core/tq_random.h"

namespace tq {

static constexpr int n_entries = std::extent_v<decltype(c_random::table)>;

// A state that the generator did not write could lead it out of its table.
static void restore(c_random& r, const int32_t* state) {
  const auto is_entry = [](int32_t v) { return v >= 1 && v <= c_random::modulus; };
  if (!std::all_of(state, state + n_entries, is_entry) || state[n_entries] < 0 || state[n_entries] > n_entries)
    throw c_error(err_range, s_arg::pos(0));
  std::copy_n(state, n_entries, r.table);
  r.index = state[n_entries];
}

static void start(c_random& r, const c_data* seed) {
  if (seed->is_array()) {
    const bool is_state = seed->is_variable() && seed->type == c_data::LONG && seed->nelem() == n_entries + 1;
    if (is_state) restore(r, seed->elems<int32_t>());
  } else if (seed->is_scalar() && c_data::ms_types[seed->type].is_numeric) {
    int64_t value;
    c_data::cvt(seed->type, 0, seed->data(), c_data::LONG64, 0, &value);
    if (!c_data::ms_types[seed->type].is_integer) {
      double number;
      c_data::cvt(seed->type, 0, seed->data(), c_data::DOUBLE, 0, &number);
      if (!(std::abs(number) < 0x1p63)) value = std::bit_cast<int64_t>(number);  // which LONG64 can't hold
    }
    // The generator takes 30 bits. Those of larger numbers, such as the time in milliseconds, all count.
    if (value != int32_t(value)) value ^= value >> 30 ^ value >> 60;
    r.init(int32_t(value));
  }
}

static void save(const c_random& r, c_data* seed) {
  c_data state;
  state.create_vector(c_data::LONG, n_entries + 1, c_data::no_zero);
  int32_t* p = static_cast<int32_t*>(state.value.mem.ptr);
  std::copy_n(r.table, n_entries, p);
  p[n_entries] = r.index;
  s_arg::put(seed, std::move(state));
}

template <class T>
static double uniform(c_random& r) {
  return std::is_same_v<T, float> ? r.float4() : r.float8();
}

// The polar method makes two deviates at a time; the second one waits for the next draw.
template <class T>
static T normal(c_random& r, T& waiting, int32_t& is_waiting) {
  if (is_waiting) {
    is_waiting = 0;
    return waiting;
  }
  const auto draw = [&r](T& x, T& y) {
    x = T(2 * uniform<T>(r) - 1);
    y = T(2 * uniform<T>(r) - 1);
    return double(x) * x + double(y) * y;
  };
  T u, v;
  double s;
  do s = draw(u, v);
  while (!(s < 1 && s > 0));
  // Pairs near the centre make the largest deviates. Drawing goes on after them, so that the numbers behind them stay
  // those that each seed has always given.
  T x, y;
  for (double last = s; !(last < 1 && last > 0.0001);) last = draw(x, y);
  const T f = T(std::sqrt(-2 * std::log(s) / s));
  waiting = u * f;
  is_waiting = 1;
  return v * f;
}

static float normal(c_random& r, float) { return normal(r, r.gauss_f, r.have_gauss_f); }
static double normal(c_random& r, double) { return normal(r, r.gauss_d, r.have_gauss_d); }

// draw(generator, T()) gives one number.
template <class T, class F>
static void fill(const s_arg& a, c_data::e_type t, F&& draw) {
  c_random& r = *a.machine->random;
  c_array_desc shape;
  if (a.count > 1) shape = shape_arg(a, 1);
  start(r, a.args[0]);
  if (a.count > 1) a.result->create_array(t, &shape, c_data::no_zero);
  else a.result->create_scalar(t);
  T* p = a.result->elems<T>();
  for (int32_t i = 0, n = a.result->nelem(); i < n; ++i) p[i] = draw(r, T());
  if (a.args[0]->is_variable()) save(r, a.args[0]);
}

template <class F>
static void fill(const s_arg& a, bool is_double, F&& draw) {
  if (is_double) fill<double>(a, c_data::DOUBLE, draw);
  else fill<float>(a, c_data::FLOAT, draw);
}

TQ_KEYWORDS(sf_randomu, double);
void sf_randomu(const s_arg& a) {
  fill(a, a.key_set(sf_randomu_key::k_double),
       [](c_random& r, auto t) { return decltype(t)(uniform<decltype(t)>(r)); });
}

TQ_KEYWORDS(sf_randomn, double);
void sf_randomn(const s_arg& a) {
  fill(a, a.key_set(sf_randomn_key::k_double), [](c_random& r, auto t) { return normal(r, t); });
}

}  // namespace tq
