// The allocator of element storage and the scratch buffers that take their memory from it.
#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>
#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdlib>
#include <mutex>
#include <utility>
#include <vector>
#include "core/tq_error.h"
#include "core/tq_osdep.h"
#include "core/tq_memory.h"

namespace tq {

namespace {

constexpr uint64_t guard = 0x0123456789abcdef;  // before and behind the data of a block
constexpr uint32_t small_guard = 0x89abcdef;    // before that of a small one
constexpr size_t mapped_size = size_t(4) << 20;  // from here on blocks are pages of their own
constexpr size_t align = 32;

// Lies directly before the data of a block that the system has given.
struct alignas(32) s_header {
  uint64_t size;      // as asked for, rounded up to 8
  uint64_t capacity;
  uint32_t is_mapped;
  uint32_t offset;    // from the start of the system's block
  uint64_t front;

  unsigned char* data() { return reinterpret_cast<unsigned char*>(this + 1); }
  uint64_t& trailer() { return *reinterpret_cast<uint64_t*>(data() + capacity); }
  void seal() { front = trailer() = guard; }
  bool intact() { return front == guard && is_mapped <= 1 && capacity >= size && trailer() == guard; }
};
static_assert(sizeof(s_header) == align);

constexpr size_t overhead = sizeof(s_header) + 2 * sizeof(uint32_t) + align;

struct s_counters {
  std::atomic<int64_t> current = 0, high = 0, allocs = 0, frees = 0;
};
s_counters counters;

// Pages for large blocks. The system takes longer to map and clear new pages than most operations need for the array
// in them, so the last ones that were released are kept for the next array of about their size.
class c_pages {
public:
  struct s_range { char* start = nullptr; size_t size = 0; };

  // Smaller blocks and texts come and go with every operation too. The system's allocator is to keep their pages.
  c_pages() {
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    mallopt(M_TRIM_THRESHOLD, 256 << 20);
    m_kept.reserve(m_limit / mapped_size + 2);  // so that a release under the lock takes no memory
  }

  s_range take(size_t size) {
    size = (size + page - 1) & ~(page - 1);
    if (s_range kept = take_kept(size); kept.start) return kept;
    if (!backed(size)) return {};
    if (char* start = map(size)) return {start, size};
    drop(0);
    return {map(size), size};
  }

  // Whether the machine has memory for a new block. The system would promise the pages nevertheless, and end the
  // process later. Small blocks are asked about once they add up, and get what is left when large ones are refused.
  bool backed(size_t size) {
    m_unasked = std::min(m_unasked + size, step);
    if (m_unasked < step) return true;
    if (!machine_has(size + (size < mapped_size ? step / 4 : step))) return false;
    m_unasked = 0;
    return true;
  }

  // What is kept is given up when the machine has less than that. Any thread may ask.
  bool machine_has(size_t need) {
    if (c_osdep::available_memory() > need) return true;
    give_back();
    return c_osdep::available_memory() > need;
  }

  void give_back() {
    drop(0);
    malloc_trim(0);  // the system's allocator keeps what was released between blocks that are in use
  }

  void give(s_range r) {
    {
      const std::lock_guard lock(m_mutex);
      m_kept.push_back(r);
      m_kept_size += r.size;
    }
    drop(m_limit);
  }

private:
  static constexpr size_t page = 4096, huge_page = size_t(2) << 20, step = size_t(64) << 20;

  s_range take_kept(size_t size) {
    const std::lock_guard lock(m_mutex);
    auto fits = [&](const s_range& r) { return r.size >= size && r.size <= size + size / 4; };
    const auto at = std::find_if(m_kept.rbegin(), m_kept.rend(), fits);
    if (at == m_kept.rend()) return {};
    const s_range found = *at;
    m_kept.erase(std::next(at).base());
    m_kept_size -= found.size;
    return found;
  }

  void drop(size_t limit) {
    const std::lock_guard lock(m_mutex);
    while (m_kept_size > limit) {
      munmap(m_kept.front().start, m_kept.front().size);
      m_kept_size -= m_kept.front().size;
      m_kept.erase(m_kept.begin());
    }
  }

  static char* map(size_t size) {
    void* p = mmap(nullptr, size + huge_page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (p == MAP_FAILED) return nullptr;
    char* start = static_cast<char*>(p);
    size_t before = -reinterpret_cast<uintptr_t>(start) % huge_page;
    if (before) munmap(start, before);
    munmap(start + before + size, huge_page - before);
    madvise(start + before, size, MADV_HUGEPAGE);
    return start + before;
  }

  std::mutex m_mutex;           // for what is kept
  std::vector<s_range> m_kept;  // oldest first
  size_t m_kept_size = 0;
  std::atomic<size_t> m_unasked = 0;  // bytes taken since the machine was last asked
  const size_t m_limit = size_t(sysconf(_SC_PHYS_PAGES)) * page / 16;
};

c_pages& pages() {
  static auto* all = new c_pages;
  return *all;
}

// Takes a block from the system. Null: there is no memory for it.
s_header* try_block(size_t size) {
  s_header* h;
  if (size < mapped_size) {
    char* start = pages().backed(size) ? static_cast<char*>(malloc(size + overhead)) : nullptr;
    if (!start) return nullptr;
    auto offset = uint32_t(-reinterpret_cast<uintptr_t>(start) % align);
    h = reinterpret_cast<s_header*>(start + offset);
    *h = {size, size, false, offset, 0};
  } else {
    c_pages::s_range r = size < SIZE_MAX / 4 ? pages().take(size + overhead) : c_pages::s_range{};
    if (!r.start) return nullptr;
    h = reinterpret_cast<s_header*>(r.start);
    *h = {size, r.size - overhead, true, 0, 0};
  }
  h->seal();
  ++counters.allocs;
  counters.current += int64_t(size + overhead);
  counters.high = std::max<int64_t>(counters.high, counters.current);
  return h;
}

s_header* alloc_block(size_t size) {
  s_header* h = try_block(size);
  if (!h) c_util::no_memory();
  return h;
}

void free_block(s_header* h) {
  ++counters.frees;
  counters.current -= int64_t(h->size + overhead);
  if (h->is_mapped) pages().give({reinterpret_cast<char*>(h), h->capacity + overhead});
  else ::free(reinterpret_cast<char*>(h) - h->offset);
}

// Small blocks, up to 32 KB, are parts of slabs. This lies directly before their data.
struct s_small {
  uint32_t size : 12;   // as asked for, in units of 8 bytes
  uint32_t place : 20;  // of the data in the slab, in units of 32 bytes
  uint32_t front;

  unsigned char* data() { return reinterpret_cast<unsigned char*>(this + 1); }
  s_small*& next() { return *reinterpret_cast<s_small**>(data()); }  // while it is free
};

// A system block that is cut into blocks of one size.
struct s_slab {
  s_slab *previous, *next;  // of those with free blocks
  s_small* free;            // what has been released
  uint32_t size_class;
  uint32_t n, n_touched, n_used;  // blocks in all, those that ever were in use, and those that are

  size_t step() const { return align << size_class; }
  size_t capacity() const { return step() - sizeof(s_small) - sizeof guard; }
  uint64_t& trailer(s_small* block) { return *reinterpret_cast<uint64_t*>(block->data() + capacity()); }
  bool is_full() const { return n_used == n; }

  s_small* take() {
    ++n_used;
    if (free) return std::exchange(free, free->next());
    const size_t place = 2 * align + n_touched++ * step();
    auto* block = reinterpret_cast<s_small*>(reinterpret_cast<char*>(this) + place) - 1;
    block->place = uint32_t(place / align);
    return block;
  }
  void give(s_small* block) {
    --n_used;
    block->front = 0;  // a second release is noticed
    block->next() = std::exchange(free, block);
  }
};
static_assert(sizeof(s_slab) + sizeof(s_small) <= 2 * align);

// The slabs for one size of blocks.
class c_slabs {
public:
  static constexpr uint32_t n_classes = 11;
  static c_slabs& of(uint32_t size_class) {
    // Kept beyond the end of the program's other objects, which release memory to it.
    static auto* all = new c_slabs[n_classes];
    return all[size_class];
  }

  s_slab* with_room(uint32_t size_class) {
    if (!m_first) add(size_class);
    return m_first;
  }
  void link(s_slab* slab) {
    slab->previous = nullptr;
    slab->next = m_first;
    if (m_first) m_first->previous = slab;
    m_first = slab;
  }
  void unlink(s_slab* slab) {
    (slab->previous ? slab->previous->next : m_first) = slab->next;
    if (slab->next) slab->next->previous = slab->previous;
  }
  // Gives back an unused slab, unless it is the only one with room: its blocks may come and go.
  void drop(s_slab* slab) {
    if (m_first == slab && !slab->next) return;
    unlink(slab);
    --m_n;
    free_block(reinterpret_cast<s_header*>(slab) - 1);
  }

private:
  // Whoever needs many gets large ones: the system provides their pages much faster.
  void add(uint32_t size_class) {
    s_header* h = m_n ? try_block(mapped_size) : nullptr;
    if (!h) h = alloc_block(size_t(256) << 10);
    auto* slab = reinterpret_cast<s_slab*>(h->data());
    *slab = {nullptr, nullptr, nullptr, size_class, 0, 0, 0};
    slab->n = uint32_t((h->size - 2 * align) / slab->step());
    ++m_n;
    link(slab);
  }

  s_slab* m_first = nullptr;  // of those with room
  size_t m_n = 0;
};

[[noreturn]] void report_damage(size_t size) { throw c_error(err_corrupted_memory, 0, int(size)); }

void free_small(s_small* block) {
  auto* slab = reinterpret_cast<s_slab*>(block->data() - block->place * align);
  if (slab->trailer(block) != guard) report_damage(block->size * 8);
  c_slabs& slabs = c_slabs::of(slab->size_class);
  if (slab->is_full()) slabs.link(slab);
  slab->give(block);
  if (!slab->n_used) slabs.drop(slab);
}

}  // namespace

// The program tq asks this for texts and other objects, which take their memory from it.
extern "C" bool tq_has_memory(size_t size) { return pages().machine_has(size); }

void c_util::no_memory() { throw c_error(err_operation_failed, "out of memory"); }

void c_util::give_back() { pages().give_back(); }

void* c_util::alloc(size_t size, size_t& capacity) {
  size_t rounded = (size + 7) & ~size_t(7);
  if (rounded < size) no_memory();
  const auto size_class = uint32_t(std::bit_width((rounded + sizeof(s_small) + sizeof guard - 1) / align));
  if (size_class >= c_slabs::n_classes) {
    s_header* h = alloc_block(rounded);
    capacity = h->capacity;
    return h->data();
  }
  c_slabs& slabs = c_slabs::of(size_class);
  s_slab* slab = slabs.with_room(size_class);
  s_small* block = slab->take();
  if (slab->is_full()) slabs.unlink(slab);
  block->size = uint32_t(rounded / 8);
  block->front = small_guard;
  slab->trailer(block) = guard;
  capacity = slab->capacity();
  return block->data();
}

void* c_util::alloc(size_t size) {
  size_t capacity;
  return alloc(size, capacity);
}

void c_util::free(void* p) {
  auto* block = static_cast<s_small*>(p) - 1;
  if (block->front == small_guard) return free_small(block);
  auto* h = static_cast<s_header*>(p) - 1;
  if (!h->intact()) report_damage(h->size);
  free_block(h);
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
  counters.high = curr;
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
