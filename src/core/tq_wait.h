// Waiting for a number that another thread changes. The wait of std::atomic gives the processor away before it sleeps,
// which on a busy machine costs a turn of another program each time.
#pragma once
#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <atomic>
#include <climits>
#include <cstdint>

namespace tq {

// Returns when the number isn't `seen` any more, and now and then before. Most changes come within microseconds, sooner
// than a thread could fall asleep and wake up.
template <class T>
void wait_for_change(const std::atomic<T>& number, T seen) {
  static_assert(sizeof(number) == 4);
  for (int i = 0; i < 1000; ++i) {
    if (number != seen) return;
    __builtin_ia32_pause();
  }
  syscall(SYS_futex, &number, FUTEX_WAIT_PRIVATE, uint32_t(seen), nullptr, nullptr, 0);
}

template <class T>
void tell_change(const std::atomic<T>& number) {
  syscall(SYS_futex, &number, FUTEX_WAKE_PRIVATE, INT_MAX, nullptr, nullptr, 0);
}

}  // namespace tq
