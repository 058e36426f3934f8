// Time: the date as text, seconds since the epoch, and the ticks that the profiler counts. Any thread.
#pragma once
#include <cstdint>
#include <string>

namespace tq {

class c_clock {
public:
  static constexpr double ms_cvt = 1e-9;  // seconds of a tick
  static int64_t ticks();                 // grows steadily; only differences mean something

  static std::string date();  // Tue Mar  4 09:30:00 2025
  static double wall();       // seconds since the epoch
};

}  // namespace tq
