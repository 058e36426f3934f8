// Memory and threads of BLAS.
#include "alu/tq_blas.h"
#include <cblas.h>
#include <sys/mman.h>
#include <algorithm>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>
#include "core/tq_util.h"

// BLAS asks these how many threads the calling one may use. Not every compiler has their header.
extern "C" void omp_set_num_threads(int n);
extern "C" int omp_get_max_threads();

namespace tq {

static constexpr size_t buffer_size = size_t(136) << 20;

static bool can_map(size_t size) {
  void* room = mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  return room != MAP_FAILED && munmap(room, size) == 0;
}

// BLAS takes a buffer for its first work; where the address space is limited and used up, it never stops asking for one.
static void check_room_for_buffer() {
  static bool has_buffer = false;
  if (has_buffer) return;
  if (!can_map(buffer_size)) {
    c_util::give_back();
    if (!can_map(buffer_size)) c_util::no_memory();
  }
  has_buffer = true;
}

// Whether the system has a thread more for each processor, with its buffer. BLAS starts so many at most with its first
// large work, and ends the process when one is refused.
static bool can_start_threads() {
  // Their stacks and what else each takes would fill the rest of a limited address space.
  if (!can_map(buffer_size * std::thread::hardware_concurrency())) return false;
  bool all = true;
  std::mutex gate;  // they live at the same time
  gate.lock();
  std::vector<std::thread> threads;
  try {
    for (unsigned n = std::thread::hardware_concurrency(); n > 0; --n)
      threads.emplace_back([&gate] { const std::lock_guard pass(gate); });
  } catch (const std::system_error&) {
    all = false;
  }
  gate.unlock();
  for (std::thread& t : threads) t.join();
  return all;
}

static int most_threads = 1;

void prepare_blas(double work) {
  if (is_pool_work()) return omp_set_num_threads(1);  // the pool's other threads work beside this one
  check_room_for_buffer();
  int n = work > 1.2e8 ? most_threads : 1;  // matrices from about 500 x 500 on
  if (n > 1) {
    static const bool can_start = can_start_threads();
    if (!can_start) n = 1;
  }
  if (n == omp_get_max_threads()) return;
  omp_set_num_threads(n);  // newer versions of BLAS go by this number alone
  openblas_set_num_threads(n);
}

bool may_share_blas() { return most_threads > 1 && can_map(buffer_size * size_t(pool_threads())); }

void set_blas_threads(int n) {
  static const int available = openblas_get_num_threads();
  most_threads = std::min(n, available);
}

}  // namespace tq
