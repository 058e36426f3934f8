// The allocator of element storage and the scratch buffers that take their memory from it.
#include <bit>
#include <cstdlib>
#include <vector>
#include "core/tq_error.h"
#include "core/tq_util.h"

namespace tq {

namespace {

constexpr uint32_t guard0 = 0x89abcdef, guard1 = 0x01234567;
constexpr int n_classes = 8;  // blocks of 256 bytes to 32 KB, their guard included; larger ones are taken one by one
constexpr size_t align = 32;

// Lies directly before the data. Another pair of guard words follows the data's capacity.
struct alignas(32) s_header {
  uint64_t size;      // as asked for, rounded up to 8
  uint64_t capacity;
  uint32_t size_class;
  uint32_t offset;    // from the start of the system's block
  uint32_t guard[2];

  unsigned char* data() { return reinterpret_cast<unsigned char*>(this + 1); }
  uint32_t* trailer() { return reinterpret_cast<uint32_t*>(data() + capacity); }
  void seal() {
    guard[0] = trailer()[0] = guard0;
    guard[1] = trailer()[1] = guard1;
  }
  bool intact() {
    return size_class <= n_classes && guard[0] == guard0 && guard[1] == guard1 && capacity >= size &&
           trailer()[0] == guard0 && trailer()[1] == guard1;
  }
};
static_assert(sizeof(s_header) == align);

constexpr size_t overhead = sizeof(s_header) + 2 * sizeof(uint32_t) + align;

struct s_counters {
  int64_t current = 0, high = 0, allocs = 0, frees = 0;
};
s_counters counters;

// Free blocks of each class; their storage is never given back.
std::vector<s_header*>& free_blocks(int size_class) {
  // Kept beyond the end of the program's other objects, which release memory to it.
  static auto* lists = new std::vector<s_header*>[n_classes];
  return lists[size_class];
}

s_header* alloc_block(size_t size) {
  char* start = size < SIZE_MAX / 2 ? static_cast<char*>(malloc(size + overhead)) : nullptr;
  if (!start) c_util::no_memory();
  auto offset = uint32_t(-reinterpret_cast<uintptr_t>(start) % align);
  auto* h = reinterpret_cast<s_header*>(start + offset);
  h->size = h->capacity = size;
  h->size_class = n_classes;
  h->offset = offset;
  h->seal();
  ++counters.allocs;
  counters.current += int64_t(size + overhead);
  counters.high = std::max(counters.high, counters.current);
  return h;
}

void free_block(s_header* h) {
  ++counters.frees;
  counters.current -= int64_t(h->size + overhead);
  ::free(reinterpret_cast<char*>(h) - h->offset);
}

// Cuts a new system block into blocks of a class.
void grow_class(int size_class) {
  size_t capacity = (size_t(256) << size_class) - 8;
  size_t step = sizeof(s_header) + capacity + 8;
  size_t n = size_class < 4 ? 128 : 32;
  auto& list = free_blocks(size_class);
  list.reserve(list.capacity() + n);  // so that releasing a block never needs memory
  unsigned char* at = alloc_block(n * step)->data();
  for (size_t i = n; i-- > 0;) {
    auto* h = reinterpret_cast<s_header*>(at + i * step);
    h->capacity = capacity;
    h->size_class = uint32_t(size_class);
    list.push_back(h);
  }
}

s_header* checked_header(void* p) {
  auto* h = static_cast<s_header*>(p) - 1;
  if (!h->intact()) throw c_error(err_corrupted_memory, 0, int(h->size));
  return h;
}

}  // namespace

void c_util::no_memory() { throw c_error(err_operation_failed, "out of memory"); }

void* c_util::alloc(size_t size, size_t& capacity) {
  size_t rounded = (size + 7) & ~size_t(7);
  if (rounded < size) no_memory();
  int size_class = std::max(int(std::bit_width(rounded + 7)) - 8, 0);
  if (size_class >= n_classes) {
    capacity = rounded;
    return alloc_block(rounded)->data();
  }
  auto& list = free_blocks(size_class);
  if (list.empty()) grow_class(size_class);
  s_header* h = list.back();
  list.pop_back();
  h->size = rounded;
  h->seal();
  capacity = h->capacity;
  return h->data();
}

void* c_util::alloc(size_t size) {
  size_t capacity;
  return alloc(size, capacity);
}

void c_util::free(void* p) {
  s_header* h = checked_header(p);
  if (h->size_class == n_classes) return free_block(h);
  h->guard[0] = 0;  // a second release is noticed
  free_blocks(int(h->size_class)).push_back(h);
}

void* c_util::alloc32(size_t size) {
  size_t rounded = (size + 7) & ~size_t(7);
  if (rounded < size) no_memory();
  return alloc_block(rounded)->data();
}

void c_util::free32(void* p) { free(p); }

void c_util::get_info(int64_t& curr, int64_t& high, int64_t& allocs, int64_t& frees) {
  curr = counters.current;
  high = counters.high;
  allocs = counters.allocs;
  frees = counters.frees;
  counters.high = counters.current;
}

void* c_auto_mem_base::alloc(size_t n) {
  if (n > capacity) {
    free();
    m_block = c_util::alloc32(n);
    data = m_block;
    capacity = n;
  }
  size = n;
  return data;
}

void* c_auto_mem_base::alloc(size_t n, size_t elem_size) {
  if (2147483647 / elem_size < n) throw c_error(err_too_many_elements);
  return alloc(n * elem_size);
}

void c_auto_mem_base::free() {
  if (m_block) c_util::free32(m_block);
  m_block = data = nullptr;
  size = capacity = 0;
}

}  // namespace tq
