// BYTSCL: scales the numbers of an array to bytes, for display.
#include <algorithm>
#include <cmath>
#include <type_traits>
#include "builtins/reduce/tq_lines.h"
#include "builtins/reduce/tq_minmax.h"
#include "builtins/tq_args.h"
#include "builtins/tq_holds.h"
#include "builtins/tq_wide.h"
#include "core/tq_thread.h"

namespace tq {

TQ_KEYWORDS(sf_bytscl, max, min, nan, top);

namespace {

// Elements up to `min` become 0, those from `max` on become `top`.
template <class T>
class c_scale {
public:
  c_scale(T min, T max, uint8_t top)
      : m_min(min), m_max(max), m_top(top), m_factor(factor(min, max, top)), m_range(is_real ? W() : W(max) - W(min)),
        m_is_fast(is_real ? m_factor > 0 : sizeof(T) < 8) {}
  void run(const T* from, int32_t n, uint8_t* to) const;

private:
  static constexpr bool is_real = std::is_floating_point_v<T>;
  static constexpr int block = 128;
  // The type for fast results. It holds every integer that can occur, but for those of 64 bits, and quotients below 256
  // are never rounded up to the next integer. Real numbers can be, so that close ones are computed again.
  using W = std::conditional_t<std::is_same_v<T, float> || sizeof(T) <= 2, float, double>;
  static constexpr W margin = sizeof(W) == 4 ? W(5e-5) : W(1e-9);

  W fast(T v) const {
    if constexpr (is_real) return (v - m_min) * m_factor;
    else return ((W(v) - W(m_min)) * m_factor - 1) / m_range;
  }
  // Without jumps, so that many are computed at once.
  int is_inside(T v) const { return (v > m_min) & (v < m_max); }
  int is_close(T v) const {
    const W x = fast(v), rest = x - W(int32_t(x));
    return is_inside(v) & ((rest < margin) | (rest > 1 - margin));
  }
  uint8_t exact(T v) const;
  static W factor(T min, T max, uint8_t top);

  const T m_min, m_max;
  const uint8_t m_top;
  const W m_factor, m_range;
  const bool m_is_fast;
};

// Real numbers end just below the next byte, so that each byte gets an equal share of the range. 0 where the range is
// so narrow or wide that the type for fast results would fail.
template <class T>
typename c_scale<T>::W c_scale<T>::factor(T min, T max, uint8_t top) {
  if constexpr (!is_real) return W(top + 1);
  const long double range = (long double)max - min;
  if (!(range > 1024 * std::numeric_limits<W>::min() && range < std::numeric_limits<W>::max())) return 0;
  return W((top + 0.9999L) / range);
}

template <class T>
uint8_t c_scale<T>::exact(T v) const {
  if (v <= m_min) return 0;
  if (v >= m_max) return m_top;
  if constexpr (is_real) {
    const long double x = (m_top + 0.9999L) * ((long double)v - m_min) / ((long double)m_max - m_min);
    return x == x ? uint8_t(x) : 0;
  } else {
    return uint8_t(((__int128(v) - m_min) * (m_top + 1) - 1) / (__int128(m_max) - m_min));
  }
}

template <class T>
void c_scale<T>::run(const T* from, int32_t n, uint8_t* to) const {
  if (!m_is_fast) {
    for (int32_t i = 0; i < n; ++i) to[i] = exact(from[i]);
    return;
  }
  for (; n > 0; n -= block, from += block, to += block) {
    const int m = std::min(n, block);
    for (int i = 0; i < m; ++i) {
      const T v = from[i];
      const int is_above = (v > m_min) & (v >= m_max);
      to[i] = uint8_t((int32_t(fast(v)) & -is_inside(v)) | (m_top & -is_above));
    }
    if constexpr (!is_real) continue;
    uint8_t close[block];
    for (int i = 0; i < m; ++i) close[i] = uint8_t(is_close(from[i]));
    int any = 0;
    for (int i = 0; i < m; ++i) any |= close[i];
    for (int i = 0; any && i < m; ++i)
      if (close[i]) to[i] = exact(from[i]);
  }
}

template <class T>
void scale(const c_data* from, const c_data& min, const c_data& max, uint8_t top, uint8_t* to) {
  const c_scale<T> s(*min.elems<T>(), *max.elems<T>(), top);
  const T* const v = from->elems<T>();
  run_blocks(from->nelem(), 1 << 16, 200000, [&](int32_t, int32_t first, int32_t n) {
    run_vectors([&] { s.run(v + first, n, to + first); });
  });
}

// The limits that the program gives, as numbers of type t. False when that can't hold them.
bool read_limits(const s_arg& a, c_data::e_type t, c_data& min, c_data& max) {
  bool held = true;
  const auto read = [&](const c_data* v, int position, c_data& limit) {
    if (!v) return;
    scalar_as(v, position, t, limit);
    held &= holds(t, limit.data(), v);
  };
  read(a.arg(1), s_arg::pos(1), min);
  read(a.arg(2), s_arg::pos(2), max);
  read(a.key(k_min), s_arg::key_pos(k_min), min);
  read(a.key(k_max), s_arg::key_pos(k_max), max);
  return held;
}

}  // namespace

void sf_bytscl(const s_arg& a) {
  c_data* value = a.args[0];
  value->check_def(s_arg::pos(0));
  value->check_pod(s_arg::pos(0));
  c_data min, max, top, wide;
  const bool held = read_limits(a, value->type, min, max);
  top.set_u1(255);
  if (a.key(k_top)) scalar_as(a.key(k_top), s_arg::key_pos(k_top), c_data::BYTE, top);
  if (a.key(k_top) && !holds(c_data::BYTE, top.data(), a.key(k_top))) top.set_u1(255);

  if (value->is_scalar()) return a.result->set_u1(0);
  if (value->nelem() == 1) return a.result->create_array(c_data::BYTE, value->desc, c_data::zero);
  if (!held) {  // a mean less three deviations is often negative, also for a BYTE image
    read_limits(a, c_data::DOUBLE, min, max);
    arg_copy(value->type, value, c_data::DOUBLE, &wide);
    value = &wide;
  }
  const bool needs_min = !min.is_defined(), needs_max = !max.is_defined();
  if (needs_min || needs_max)
    find_limits(value, needs_min ? &min : nullptr, needs_max ? &max : nullptr, a.key_set(k_nan));
  a.result->create_array(c_data::BYTE, value->desc, c_data::no_zero);
  const c_expect_nan expected;
  with_type(value->type, [&](auto e) {
    using T = decltype(e);
    if constexpr (std::is_arithmetic_v<T>) scale<T>(value, min, max, top.value.u1, a.result->elems<uint8_t>());
  });
}

}  // namespace tq
