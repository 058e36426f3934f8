// CEIL, FLOOR and ROUND: the nearest integers, as LONG or with L64 as LONG64.
#include <cmath>
#include "builtins/tq_args.h"
#include "builtins/tq_wide.h"

namespace tq {

template <class F, class T>
static void round_all(const T* v, T* whole, int32_t n) {
  run_vectors([=] {
    for (int32_t i = 0; i < n; ++i) whole[i] = F()(v[i]);
  });
}
template <class F>
static constexpr s_round1 rounding(F) { return {round_all<F, float>, round_all<F, double>}; }

static constexpr s_round1 up = rounding([](auto v) { return std::ceil(v); });
static constexpr s_round1 down = rounding([](auto v) { return std::floor(v); });
// Halves away from zero. What is added is the number below a half, as the sum is rounded, too.
static constexpr s_round1 nearest = rounding([](auto v) {
  return std::trunc(v + std::copysign(std::nextafter(decltype(v)(0.5), decltype(v)(0)), v));
});

TQ_KEYWORDS(sf_ceil, l64);
void sf_ceil(const s_arg& a) {
  a.machine->una_minor_round(up, a.key_set(sf_ceil_key::k_l64), a.args[0], a.result);
}

TQ_KEYWORDS(sf_floor, l64);
void sf_floor(const s_arg& a) {
  a.machine->una_minor_round(down, a.key_set(sf_floor_key::k_l64), a.args[0], a.result);
}

TQ_KEYWORDS(sf_round, l64);
void sf_round(const s_arg& a) {
  a.machine->una_minor_round(nearest, a.key_set(sf_round_key::k_l64), a.args[0], a.result);
}

}  // namespace tq
