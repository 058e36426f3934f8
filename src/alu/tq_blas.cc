// Memory and threads of BLAS.
#include "alu/tq_blas.h"
#include <cblas.h>
#include <sys/mman.h>
#include <algorithm>
#include "core/tq_util.h"

namespace tq {

static bool can_map(size_t size) {
  void* room = mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  return room != MAP_FAILED && munmap(room, size) == 0;
}

// BLAS takes a buffer for its first work; where the address space is limited and used up, it never stops asking for one.
static void check_room_for_buffer() {
  static bool has_buffer = false;
  if (has_buffer) return;
  constexpr size_t size = size_t(160) << 20;
  if (!can_map(size)) {
    c_util::give_back();
    if (!can_map(size)) c_util::no_memory();
  }
  has_buffer = true;
}

static int most_threads = 1;

void prepare_blas(double work) {
  check_room_for_buffer();
  const int n = work > 2e7 ? most_threads : 1;
  if (n != openblas_get_num_threads()) openblas_set_num_threads(n);
}

void set_blas_threads(int n) {
  static const int available = openblas_get_num_threads();
  most_threads = std::min(n, available);
}

}  // namespace tq
