// CEIL, FLOOR and ROUND: the nearest integers, as LONG or with L64 as LONG64.
#include <cmath>
#include "builtins/tq_args.h"

namespace tq {

static constexpr auto up = [](auto v) { return std::ceil(v); };
static constexpr auto down = [](auto v) { return std::floor(v); };
static constexpr auto nearest = [](auto v) { return std::round(v); };  // halves away from zero

TQ_KEYWORDS(sf_ceil, l64);
void sf_ceil(const s_arg& a) {
  a.machine->una_minor_round({up, up}, a.key_set(sf_ceil_key::k_l64), a.args[0], a.result);
}

TQ_KEYWORDS(sf_floor, l64);
void sf_floor(const s_arg& a) {
  a.machine->una_minor_round({down, down}, a.key_set(sf_floor_key::k_l64), a.args[0], a.result);
}

TQ_KEYWORDS(sf_round, l64);
void sf_round(const s_arg& a) {
  a.machine->una_minor_round({nearest, nearest}, a.key_set(sf_round_key::k_l64), a.args[0], a.result);
}

}  // namespace tq
