// The uniform random generator behind the random-number built-ins: a subtractive generator of 55 entries of 30 bits.
// The machine owns one; the built-ins keep their second normal deviate in it. Interpreter thread only.
#pragma once
#include <cstdint>

namespace tq {

class c_random {
public:
  static constexpr int32_t modulus = 0x3fffffff;
  static constexpr int32_t first_seed = 12345678;  // of every session

  int32_t index = 55;  // entry to be drawn next; 55: all are used up
  int32_t table[55] = {};
  float float_scale = 0;   // an entry as a uniform deviate below 1
  float gauss_f = -1;      // saved second normal deviates
  double double_scale = 0;  // two entries as a uniform deviate
  double gauss_d = -1;
  int32_t have_gauss_f = 0;
  int32_t have_gauss_d = 0;

  explicit c_random(int32_t seed = first_seed) { init(seed); }
  void init(int32_t seed);  // starts the sequence anew and forgets saved normal deviates
  void fill();              // refills the entries once all are used up

  int32_t next() {
    if (index == 55) fill();
    return table[index++];
  }
  // Uniform deviates with the digits of a FLOAT, still to be rounded to one, and of a DOUBLE.
  double float4() { return double(next()) * float_scale; }
  double float8() {
    double high = next();
    return (high * 1073741824.0 + next()) * double_scale;
  }
};

}  // namespace tq
