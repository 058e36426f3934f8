// Time.
#include "core/tq_clock.h"
#include <sys/time.h>
#include <ctime>

namespace tq {

int64_t c_clock::ticks() {
  timespec t;
  clock_gettime(CLOCK_MONOTONIC, &t);
  // Widened before the product, which is then 64-bit whatever time_t is: 2 s and 5 ns give
  // 2000000005.
  return int64_t(t.tv_sec) * 1000000000 + t.tv_nsec;
}

std::string c_clock::date() {
  time_t now = time(nullptr);
  // Local, so threads share no buffer.
  char text[64];
  std::string date = ctime_r(&now, text);
  date.pop_back();  // the line end
  return date;
}

double c_clock::wall() {
  timeval t;
  gettimeofday(&t, nullptr);
  return double(t.tv_sec) + double(t.tv_usec) * 1e-6;
}

}  // namespace tq
