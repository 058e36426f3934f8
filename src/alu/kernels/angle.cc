// Large angles: the part of a turn is found with integers, and its sine from the nearest one of a table.
#include "alu/kernels/angle.h"
#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <numbers>

namespace tq::alu::angle {

namespace {

using t_turns = unsigned __int128;  // a part of a turn, in units of 2^-128
constexpr t_turns quarter = t_turns(1) << 126;

constexpr long double whole = 2 * std::numbers::pi_v<long double>;
constexpr int step_bits = 10, steps = 1 << step_bits;

// From angles within an eighth of a turn, which are the most exact.
const std::array<long double, steps> sines = [] {
  std::array<long double, steps> table{};
  for (int k = 0; k < steps; ++k) {
    const int half = k % (steps / 2), near = std::min(half, steps / 2 - half);
    const long double sine =
        near <= steps / 8 ? std::sin(near * whole / steps) : std::cos((steps / 4 - near) * whole / steps);
    table[k] = k < steps / 2 ? sine : -sine;
  }
  return table;
}();

// x is an integer of 53 bits and a power of two. The bits of 1 / (2 pi) that this power shifts beyond the point count
// whole turns, so that the product needs only the 128 bits behind them.
t_turns turns(double x) {
  constexpr uint64_t one[] = {0, 0x28be60db9391054a, 0x7f09d5f47d4d3770, 0x36d8a5664f10e410, 0x7f9458eaf7aef158};
  const uint64_t bits = std::bit_cast<uint64_t>(x), hidden = uint64_t(1) << 52;
  const uint64_t integer = (bits & (hidden - 1)) | hidden;
  const int first = int(bits >> 52 & 2047) - 1075 + 64, shift = first % 64;
  const uint64_t* word = one + first / 64;
  const uint64_t high = uint64_t(((t_turns(word[0]) << 64 | word[1]) << shift) >> 64);
  const uint64_t low = uint64_t(((t_turns(word[1]) << 64 | word[2]) << shift) >> 64);
  const t_turns product = (t_turns(integer * high) << 64) + t_turns(integer) * low;
  return x < 0 ? -product : product;
}

// Next to a multiple of a turn the sine is small, and would not be exact enough.
bool is_near_zero(t_turns t) { return t + (quarter >> 4) < quarter >> 3; }

// The nearest angle of the table, and what is left.
struct s_place {
  unsigned k;
  long double rest;

  explicit s_place(t_turns t) {
    t += t_turns(1) << (127 - step_bits);
    k = unsigned(t >> (128 - step_bits));
    rest = int64_t(uint64_t(t >> (64 - step_bits)) ^ uint64_t(1) << 63) * (whole / steps * 0x1p-64L);
  }
  // The sine of both together, from sine and cosine of the nearest angle.
  long double sum(long double sine, long double cosine) const {
    const double r = double(rest), square = r * r;
    const double bend = double(sine) * (0.5 - square / 24) + double(cosine) * r * (1 / 6. - square / 120);
    return sine + (cosine * rest - square * bend);
  }
  long double sine() const { return sum(sines[k], sines[(k + steps / 4) % steps]); }
  long double cosine() const { return sum(sines[(k + steps / 4) % steps], -sines[k]); }
};

}  // namespace

double large_sin(double x) {
  const t_turns t = turns(x);
  return is_near_zero(2 * t) ? std::sin(x) : double(s_place(t).sine());
}

double large_cos(double x) {
  const t_turns t = turns(x) + quarter;
  return is_near_zero(2 * t) ? std::cos(x) : double(s_place(t).sine());
}

double large_tan(double x) {
  const t_turns t = turns(x);
  if (is_near_zero(4 * t)) return std::tan(x);
  const s_place place(t);
  return double(place.sine() / place.cosine());
}

}  // namespace tq::alu::angle
