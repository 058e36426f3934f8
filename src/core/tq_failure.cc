// Exceptions as errors, and the memory that is set aside to deal with them.
#include "core/tq_failure.h"

#include <sys/mman.h>

#include <new>

#include "core/tq_memory.h"

namespace tq {

c_error caught_error() {
  try {
    throw;
  } catch (const c_error& error) {
    return error;
  } catch (const std::bad_alloc&) {
    return c_error(err_operation_failed, "out of memory");
  } catch (const std::exception& other) {
    return c_error(err_operation_failed, other.what());
  } catch (...) {
    return c_error(err_operation_failed, "unknown exception");
  }
}

namespace {

constexpr size_t wanted = size_t(16) << 20, least = size_t(256) << 10;

// Pages that nobody touches: where only the machine's memory is short they take none of it.
void* block = nullptr;
size_t block_size = 0;
int users = 0;

// Leaves as much to everybody else.
bool take(size_t size) {
  void* const p = mmap(nullptr, 2 * size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (p == MAP_FAILED) return false;
  munmap(static_cast<char*>(p) + size, size);
  block = p;
  block_size = size;
  return true;
}

}  // namespace

c_spare_memory::c_spare_memory() {
  if (users++ || !block) return;
  munmap(block, block_size);
  block = nullptr;
}

c_spare_memory::~c_spare_memory() {
  if (--users || take(wanted)) return;
  c_util::give_back();
  for (size_t size = wanted; size >= least && !take(size); size /= 2) {}
}

}  // namespace tq
