// The pool behind run_threads: cuts a chain of element work into pieces that the calling thread and parked worker
// threads take in turn.
#include <signal.h>
#include <sys/mman.h>
#include <unistd.h>
#include <algorithm>
#include <atomic>
#include <cfenv>
#include <cmath>
#include <memory>
#include <mutex>
#include <new>
#include <optional>
#include <thread>
#include <utility>
#include "core/tq_thread.h"
#include "core/tq_memory.h"
#include "core/tq_wait.h"

namespace tq {

namespace {

constexpr int n_slices = 32;
constexpr int fp_flags = FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW;

// Address space for block buffers. Work uses few of them, and pages take memory only when they are used.
class c_pages {
public:
  explicit c_pages(size_t size) : m_size(size) {
    m_data = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (m_data == MAP_FAILED) throw std::bad_alloc();
  }
  ~c_pages() { munmap(m_data, m_size); }
  c_pages(const c_pages&) = delete;
  unsigned char* data() const { return static_cast<unsigned char*>(m_data); }

private:
  size_t m_size;
  void* m_data;
};

// A thread of the pool with its copies of the work items. The first is the calling thread's.
struct s_worker {
  int32_t index = 0;
  unsigned char* slices[n_slices] = {};  // its block buffers
  std::vector<s_chunk> items;

  void set_slices(unsigned char* buffers, size_t size) {
    for (int k = 0; k < n_slices; ++k) slices[k] = buffers + size * size_t(k);
  }
};

// The worker whose items this thread is working on. A kernel that starts further work does it alone.
thread_local s_worker* running = nullptr;

struct s_running {
  s_worker* outer = running;
  explicit s_running(s_worker* w) { running = w; }
  ~s_running() { running = outer; }
};

bool has_blocks(const s_chunk_chain& chain) {
  return std::any_of(chain.chunks, chain.chunks + chain.nchunk, [](const s_chunk& c) {
    return c.block[0] >= 0 || c.block[1] >= 0 || c.block[2] >= 0;
  });
}

}  // namespace

class c_thread_pool {
public:
  static c_thread_pool& get() {
    // Never destroyed: workers may still be parked when the process ends.
    static auto* pool = new c_thread_pool;
    return *pool;
  }
  void run(s_chunk_chain* chain);
  void reconfig(int nthread, int cache_kb, int min_elts, int max_elts);
  int nthread() const { return m_nthread; }

private:
  static constexpr int closed = -(1 << 20);

  c_thread_pool() { reconfig(int(sysconf(_SC_NPROCESSORS_CONF)), 32, 0, 0); }
  size_t slice_size() const { return size_t(m_cache) * 1008; }
  void need_scratch();
  bool stays_here(const s_chunk_chain& chain) const;
  void run_here(const s_chunk_chain& chain);
  void run_on_workers(s_chunk_chain* chain);
  void run_piece(s_worker* w, const s_chunk_chain& chain, int32_t pos, int32_t count, int32_t piece);
  void start_workers();
  [[noreturn]] void work(s_worker* w);
  void take_part(s_worker* w);
  void take_pieces(s_worker* w);
  void keep_error(int64_t piece);

  int m_nthread = 1;
  int m_cache = 32;                    // kilobytes
  int m_min_elts = 0, m_max_elts = 0;  // 0: no limit
  std::vector<std::unique_ptr<s_worker>> m_workers;
  std::optional<c_pages> m_scratch;

  size_t m_started = 1;   // workers that have a thread, the caller among them
  pid_t m_process = 0;    // that started them; a forked child has none

  // The current run. A new round tells parked workers that there is work. They may join while `m_busy`, the number of
  // workers taking part, is not negative.
  std::atomic<uint32_t> m_round{0};
  std::atomic<int> m_busy{closed};
  const s_chunk_chain* m_chain = nullptr;
  int32_t m_piece_size = 0;
  int64_t m_pieces = 0;
  std::atomic<int64_t> m_next_piece{0};
  std::atomic<int> m_fp_flags{0};
  std::mutex m_error_mutex;
  std::exception_ptr m_error;
  int64_t m_error_piece = 0;
};

void c_thread_pool::reconfig(int nthread, int cache_kb, int min_elts, int max_elts) {
  m_scratch.reset();
  m_nthread = std::max(nthread, 1);
  m_cache = std::max(cache_kb, 1);
  m_min_elts = min_elts;
  m_max_elts = max_elts;
  while (int(m_workers.size()) < m_nthread) {
    auto w = std::make_unique<s_worker>();
    w->index = int(m_workers.size());
    m_workers.push_back(std::move(w));
  }
}

// Block buffers are made when the first chain asks for them.
void c_thread_pool::need_scratch() {
  if (m_scratch) return;
  size_t share = slice_size() * n_slices;
  m_scratch.emplace(share * size_t(m_nthread));
  for (size_t i = 0; i < size_t(m_nthread); ++i)
    m_workers[i]->set_slices(m_scratch->data() + share * i, slice_size());
}

// The more work there is for each element, the earlier threads pay.
bool c_thread_pool::stays_here(const s_chunk_chain& chain) const {
  int32_t n = chain.nelem;
  if (m_nthread == 1 || (m_min_elts && n < m_min_elts) || (m_max_elts && n > m_max_elts)) return true;
  // n < limit / nchunk ^ 0.25, without roots: most calls are for a few elements.
  const double part = double(n) / std::max(chain.limit, 1), square = part * part;
  return square * square * chain.nchunk < 1;
}

void c_thread_pool::run(s_chunk_chain* chain) {
  try {
    if (running || stays_here(*chain)) run_here(*chain);
    else run_on_workers(chain);
  } catch (const std::bad_alloc&) {
    c_util::no_memory();
  }
}

void c_thread_pool::run_here(const s_chunk_chain& chain) {
  if (chain.nchunk == 1 && !has_blocks(chain)) {
    s_chunk item = chain.chunks[0];
    item.count = chain.nelem;
    item.pos = item.piece = 0;
    return item.fun(&item);
  }
  if (!running) {
    if (has_blocks(chain)) need_scratch();
    s_worker* const w = m_workers[0].get();
    s_running mark(w);
    return run_piece(w, chain, 0, chain.nelem, 0);
  }
  // Work inside of work leaves the items and buffers of its worker alone.
  s_worker inner;
  std::vector<unsigned char> buffers(has_blocks(chain) ? slice_size() * n_slices : 0);
  inner.set_slices(buffers.data(), slice_size());
  run_piece(&inner, chain, 0, chain.nelem, 0);
}

void c_thread_pool::run_piece(s_worker* w, const s_chunk_chain& chain, int32_t pos, int32_t count, int32_t piece) {
  w->items.assign(chain.chunks, chain.chunks + chain.nchunk);
  for (s_chunk& c : w->items) {
    for (int k = 0; k < 3; ++k) {
      if (c.block[k] >= 0) {
        c.ptr[k] = w->slices[c.block[k]];
        c.stride[k] = 0;
      } else {
        c.ptr[k] += int64_t(pos) * c.stride[k];
      }
    }
    c.pos = pos;
    c.piece = piece;
  }
  // All items finish one block before the next begins. It takes a quarter of the cache, and less when the data comes
  // from memory, which sends without a pause only when it is soon asked for more.
  const bool is_large = int64_t(chain.nelem) * chain.elem_bytes > (64 << 20);
  const int32_t elements = m_cache * (is_large ? 48 : 256) / chain.elem_bytes;
  const int32_t block = chain.nchunk == 1 ? count : (elements & ~15) + 16;
  do {
    int32_t n = std::min(count, block);
    for (s_chunk& c : w->items) {
      c.count = n;
      c.fun(&c);
      c.pos += n;
      for (int k = 0; k < 3; ++k) c.ptr[k] += int64_t(n) * c.stride[k];
    }
    count -= n;
  } while (count > 0);
}

void c_thread_pool::run_on_workers(s_chunk_chain* chain) {
  if (has_blocks(*chain)) need_scratch();
  start_workers();
  // About eight pieces for each thread, each beginning at a multiple of 16 elements.
  m_piece_size = chain->piece_size > 0 ? chain->piece_size : (chain->nelem / (m_nthread * 8) & ~15) + 16;
  m_pieces = (int64_t(chain->nelem) + m_piece_size - 1) / m_piece_size;
  m_chain = chain;
  m_next_piece = 0;
  m_fp_flags = 0;
  m_busy = 0;
  ++m_round;
  tell_change(m_round);

  take_pieces(m_workers[0].get());
  int busy = m_busy += closed;
  while (busy != closed) {
    wait_for_change(m_busy, busy);
    busy = m_busy;
  }
  if (m_fp_flags) feraiseexcept(m_fp_flags);
  if (m_error) std::rethrow_exception(std::exchange(m_error, nullptr));
}

void c_thread_pool::start_workers() {
  pid_t process = getpid();
  if (m_process != process) {
    m_process = process;
    m_started = 1;
  }
  if (m_started >= size_t(m_nthread)) return;
  // Signals are for the interpreter's thread.
  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  try {
    for (; m_started < size_t(m_nthread); ++m_started)
      std::thread(&c_thread_pool::work, this, m_workers[m_started].get()).detach();
  } catch (const std::exception&) {
    // The system has no more threads or memory. Those that are here, at least the caller, take all pieces.
  }
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

void c_thread_pool::work(s_worker* w) {
  for (uint32_t seen = 0;;) {
    wait_for_change(m_round, seen);
    seen = m_round;  // before the work, so that a round that begins meanwhile is not missed
    take_part(w);
  }
}

void c_thread_pool::take_part(s_worker* w) {
  int busy = m_busy;
  do {
    if (busy < 0) return;
  } while (!m_busy.compare_exchange_weak(busy, busy + 1));
  if (w->index < m_nthread) {
    feclearexcept(FE_ALL_EXCEPT);
    take_pieces(w);
    m_fp_flags |= fetestexcept(fp_flags);
  }
  if (--m_busy == closed) tell_change(m_busy);
}

void c_thread_pool::take_pieces(s_worker* w) {
  s_running mark(w);
  for (int64_t piece; (piece = m_next_piece++) < m_pieces;) {
    auto pos = int32_t(piece * m_piece_size);
    try {
      run_piece(w, *m_chain, pos, std::min(m_piece_size, m_chain->nelem - pos), int32_t(piece));
    } catch (...) {
      keep_error(piece);
    }
  }
}

// The other workers take no further piece. Of several errors the one of the first elements is reported, as if one
// thread had done the work.
void c_thread_pool::keep_error(int64_t piece) {
  m_next_piece = m_pieces;
  const std::lock_guard lock(m_error_mutex);
  if (m_error && m_error_piece < piece) return;
  m_error = std::current_exception();
  m_error_piece = piece;
}

void run_threads(s_chunk_chain* chain) { c_thread_pool::get().run(chain); }

bool is_pool_work() { return running; }

int pool_threads() { return c_thread_pool::get().nthread(); }

void pool_reconfig(int nthread, int cache_kb, int min_elts, int max_elts) {
  c_thread_pool::get().reconfig(nthread, cache_kb, min_elts, max_elts);
}

}  // namespace tq
