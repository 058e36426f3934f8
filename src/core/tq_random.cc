// Seeding and refilling of the uniform random generator.
#include "core/tq_random.h"

namespace tq {

// Fills and renews the 55 entries that next() hands out; seeding goes in steps of 21, which reach
// every slot as 21 and 55 share no factor.
void c_random::init(int32_t seed) {
  int32_t j = (seed ^ 0x36363636) & modulus, k = 1;
  for (int i = 0, p = 21; i < 55; ++i, p = (p + 21) % 55) {
    table[p] = k;
    int32_t difference = j - k;
    j = k;
    k = difference > 0 ? difference : difference + modulus;
  }
  index = 55;
  for (int i = 0; i < 10000; ++i) next();
  float_scale = 0x1.fffffcp-31f;
  double_scale = 0x1p-60;
  gauss_f = -1;
  gauss_d = -1;
  have_gauss_f = have_gauss_d = 0;
}

void c_random::fill() {
  if (index < 55) return;
  for (int i = 0; i < 55; ++i) {
    // From i = 24 on this subtracts an entry already renewed in this pass.
    int32_t difference = table[i] - table[i < 24 ? i + 31 : i - 24];
    table[i] = difference > 0 ? difference : difference + modulus;
  }
  index = 0;
}

}  // namespace tq
