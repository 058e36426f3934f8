// The allocator of element storage and the scratch buffers that take their memory from it.
#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>
#include <algorithm>
#include <bit>
#include <cstdlib>
#include <mutex>
#include <vector>
#include "core/tq_error.h"
#include "core/tq_osdep.h"
#include "core/tq_util.h"

namespace tq {

namespace {

constexpr uint32_t guard0 = 0x89abcdef, guard1 = 0x01234567;
constexpr uint32_t n_classes = 10;  // blocks of 64 bytes to 32 KB, their guard included
constexpr uint32_t single = 10;     // larger blocks are taken one by one from the system's allocator,
constexpr uint32_t mapped = 11;     // and really large ones as pages
constexpr size_t mapped_size = size_t(4) << 20;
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
    return size_class <= mapped && guard[0] == guard0 && guard[1] == guard1 && capacity >= size &&
           trailer()[0] == guard0 && trailer()[1] == guard1;
  }
};
static_assert(sizeof(s_header) == align);

constexpr size_t overhead = sizeof(s_header) + 2 * sizeof(uint32_t) + align;

struct s_counters {
  int64_t current = 0, high = 0, allocs = 0, frees = 0;
};
s_counters counters;

// The blocks of a class. Their storage is never given back, so their number is limited.
struct s_class {
  std::vector<s_header*> free;
  size_t count = 0;
};

s_class& blocks(uint32_t size_class) {
  // Kept beyond the end of the program's other objects, which release memory to it.
  static auto* classes = new s_class[n_classes];
  return classes[size_class];
}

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
  size_t m_unasked = 0;  // bytes taken since the machine was last asked
  const size_t m_limit = size_t(sysconf(_SC_PHYS_PAGES)) * page / 16;
};

c_pages& pages() {
  static auto* all = new c_pages;
  return *all;
}

// Takes a block from the system. Its place and its capacity are in the header.
s_header* take_system_block(size_t size) {
  if (size < mapped_size) {
    char* start = pages().backed(size) ? static_cast<char*>(malloc(size + overhead)) : nullptr;
    if (!start) c_util::no_memory();
    auto offset = uint32_t(-reinterpret_cast<uintptr_t>(start) % align);
    auto* h = reinterpret_cast<s_header*>(start + offset);
    h->capacity = size;
    h->size_class = single;
    h->offset = offset;
    return h;
  }
  c_pages::s_range r = size < SIZE_MAX / 4 ? pages().take(size + overhead) : c_pages::s_range{};
  if (!r.start) c_util::no_memory();
  auto* h = reinterpret_cast<s_header*>(r.start);
  h->capacity = r.size - overhead;
  h->size_class = mapped;
  return h;
}

s_header* alloc_block(size_t size) {
  s_header* h = take_system_block(size);
  h->size = size;
  h->seal();
  ++counters.allocs;
  counters.current += int64_t(size + overhead);
  counters.high = std::max(counters.high, counters.current);
  return h;
}

void free_block(s_header* h) {
  ++counters.frees;
  counters.current -= int64_t(h->size + overhead);
  if (h->size_class == mapped) pages().give({reinterpret_cast<char*>(h), h->capacity + overhead});
  else ::free(reinterpret_cast<char*>(h) - h->offset);
}

// Cuts a new system block into blocks of a class. False when the class has all that it may have.
bool grow_class(uint32_t size_class) {
  s_class& c = blocks(size_class);
  const size_t block = size_t(64) << size_class;
  if (c.count * block >= size_t(16) << 20) return false;
  const size_t step = sizeof(s_header) + block;
  const size_t n = size_class < 6 ? 128 : 32, count = c.count + n;
  if (c.free.capacity() < count) c.free.reserve(2 * count);  // so that releasing a block never needs memory
  unsigned char* at = alloc_block(n * step)->data();
  for (size_t i = n; i-- > 0;) {
    auto* h = reinterpret_cast<s_header*>(at + i * step);
    h->capacity = block - 8;
    h->size_class = size_class;
    c.free.push_back(h);
  }
  c.count = count;
  return true;
}

s_header* checked_header(void* p) {
  auto* h = static_cast<s_header*>(p) - 1;
  if (!h->intact()) throw c_error(err_corrupted_memory, 0, int(h->size));
  return h;
}

}  // namespace

// The program tq asks this for texts and other objects, which take their memory from it.
extern "C" bool tq_has_memory(size_t size) { return pages().machine_has(size); }

void c_util::no_memory() { throw c_error(err_operation_failed, "out of memory"); }

void c_util::give_back() { pages().give_back(); }

void* c_util::alloc(size_t size, size_t& capacity) {
  size_t rounded = (size + 7) & ~size_t(7);
  if (rounded < size) no_memory();
  auto size_class = uint32_t(std::max(int(std::bit_width(rounded + 7)) - 6, 0));
  if (size_class >= n_classes || (blocks(size_class).free.empty() && !grow_class(size_class))) {
    s_header* h = alloc_block(rounded);
    capacity = h->capacity;
    return h->data();
  }
  auto& list = blocks(size_class).free;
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
  if (h->size_class >= n_classes) return free_block(h);
  h->guard[0] = 0;  // a second release is noticed
  blocks(h->size_class).free.push_back(h);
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
