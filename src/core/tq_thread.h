// The worker pool that runs element kernels on large arrays in pieces.
#pragma once
#include <algorithm>
#include <cstdint>
#include <exception>
#include <type_traits>
#include <vector>
#include "core/tq_error.h"

namespace tq {

struct s_chunk;
using t_kernel = void (*)(s_chunk*);

// One item of element-wise work; what an element kernel gets.
struct s_chunk {
  int32_t count = 0;  // elements of this call
  int32_t pos = 0;    // index of the first one in the whole
  t_kernel fun = nullptr;
  // Operands: left, right, result, or source and result. They point at element `pos`.
  unsigned char* ptr[3] = {};
  int32_t stride[3] = {};          // bytes from element to element
  int32_t block[3] = {-1, -1, -1};  // number of the thread's block buffer that takes the operand's place
  int32_t piece = 0;               // number of the piece, in the order of their elements
  void* arg = nullptr;             // the kernel's own
};

// Work items that run over the same elements, one after the other for each block that fits the cache.
struct s_chunk_chain {
  int32_t nelem = 0;
  int32_t piece_size = 0;  // 0: the pool chooses
  int32_t limit = 200000;  // fewer elements stay on the calling thread
  int32_t elem_bytes = 16;  // touched for each element by all items
  int32_t nchunk = 1;
  s_chunk* chunks = nullptr;
};

// Runs a chain, on worker threads when it is large, and returns when every element is done. An error of a kernel,
// whatever its type, is thrown again here once all workers have ended; so are floating-point flags raised here again.
void run_threads(s_chunk_chain* chain);

// The pool that run_threads uses: number of threads, and how much memory block buffers have.
int pool_threads();
bool is_pool_work();  // whether this thread is working for the pool
void pool_reconfig(int nthread, int cache_kb, int min_elts, int max_elts);

// Runs one kernel over n elements of up to three operands.
inline void run_kernel(t_kernel fun, int32_t n, void* p0, int s0, void* p1 = nullptr, int s1 = 0, void* p2 = nullptr,
                       int s2 = 0, void* arg = nullptr, int32_t limit = 200000) {
  s_chunk c;
  c.fun = fun;
  c.ptr[0] = static_cast<unsigned char*>(p0);
  c.ptr[1] = static_cast<unsigned char*>(p1);
  c.ptr[2] = static_cast<unsigned char*>(p2);
  c.stride[0] = s0;
  c.stride[1] = s1;
  c.stride[2] = s2;
  c.arg = arg;
  s_chunk_chain chain;
  chain.nelem = n;
  chain.limit = limit;
  chain.chunks = &c;
  run_threads(&chain);
}

// Calls f(number, first element, count) for each block of n elements, on worker threads when there are `limit` elements
// or more. The blocks do not depend on the threads: partial results, joined in their order, are the same in every run.
template <class F>
void run_blocks(int32_t n, int32_t block, int32_t limit, F&& f) {
  struct s_work { std::remove_reference_t<F>& f; int32_t block; } work{f, block};
  s_chunk item;
  item.arg = &work;
  item.fun = [](s_chunk* c) {
    const s_work& w = *static_cast<s_work*>(c->arg);
    for (int64_t done = 0; done < c->count; done += w.block) {
      const int32_t first = c->pos + int32_t(done);
      w.f(first / w.block, first, int32_t(std::min<int64_t>(w.block, c->count - done)));
    }
  };
  s_chunk_chain chain;
  chain.nelem = n;
  chain.piece_size = block;
  chain.limit = limit;
  chain.chunks = &item;
  run_threads(&chain);
}

}  // namespace tq
