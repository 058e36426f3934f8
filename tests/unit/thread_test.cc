// The worker pool: every element once, in numbered pieces, with errors and floating-point flags for the caller.
#include "core/tq_thread.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cfenv>
#include <numeric>
#include <string>

using namespace tq;

namespace {

class ThreadPool : public testing::Test {
protected:
  void SetUp() override { pool_reconfig(4, 32, 0, 0); }
};

void increment(s_chunk* c) {
  auto* in = reinterpret_cast<int*>(c->ptr[0]);
  auto* out = reinterpret_cast<int*>(c->ptr[1]);
  for (int i = 0; i < c->count; ++i) out[i] = in[i] + 1;
}

// Adds 3 to every number by three items that hand over their results in a block buffer.
int count_wrong(int n) {
  std::vector<int> in(n), out(n);
  std::iota(in.begin(), in.end(), 0);
  s_chunk items[3];
  for (s_chunk& c : items) {
    c.fun = increment;
    c.stride[0] = c.stride[1] = sizeof(int);
  }
  items[0].ptr[0] = reinterpret_cast<unsigned char*>(in.data());
  items[0].block[1] = items[1].block[0] = 5;
  items[1].block[1] = items[2].block[0] = 31;
  items[2].ptr[1] = reinterpret_cast<unsigned char*>(out.data());
  s_chunk_chain chain;
  chain.nelem = n;
  chain.nchunk = 3;
  chain.chunks = items;
  run_threads(&chain);
  int wrong = 0;
  for (int i = 0; i < n; ++i) wrong += out[i] != i + 3;
  return wrong;
}

}  // namespace

TEST_F(ThreadPool, ChainsHandOverBlocksForEveryElement) {
  for (int n : {1, 17, 5000, 150000, 1000003}) EXPECT_EQ(count_wrong(n), 0) << n;
  pool_reconfig(64, 4096, 0, 0);  // buffers of more than 2^31 bytes
  EXPECT_EQ(count_wrong(3000000), 0);
}

TEST_F(ThreadPool, PiecesAreNumberedInTheOrderOfTheirElements) {
  std::vector<int> first(64, -1);
  auto note = [](s_chunk* c) { (*static_cast<std::vector<int>*>(c->arg))[c->piece] = c->pos; };
  run_kernel(note, 1000000, nullptr, 0, nullptr, 0, nullptr, 0, &first);
  for (int piece = 0; piece < 32; ++piece) EXPECT_EQ(first[piece], piece * 31264);
  EXPECT_EQ(first[32], -1);
}

TEST_F(ThreadPool, ErrorsOfAnyTypeAndFlagsReachTheCaller) {
  auto fail = [](s_chunk* c) {
    if (c->pos + c->count > 500000) throw c_error(err_range, c->pos);
  };
  auto exhaust = [](s_chunk*) { throw std::bad_alloc(); };
  for (int round = 0; round < 50; ++round) {
    try {
      run_kernel(fail, 1000000, nullptr, 0);
      FAIL();
    } catch (const c_error& e) {
      EXPECT_EQ(e.position, 15 * 31264);  // the first elements that fail, whichever thread was faster
    }
  }
  EXPECT_THROW(run_kernel(exhaust, 1000000, nullptr, 0), c_error);
  EXPECT_THROW(run_kernel(exhaust, 1, nullptr, 0), c_error);

  feclearexcept(FE_ALL_EXCEPT);
  auto overflow = [](s_chunk* c) {
    volatile double big = 1e300;
    if (c->pos > 900000) big = big * big;
  };
  run_kernel(overflow, 1000000, nullptr, 0);
  EXPECT_EQ(fetestexcept(FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW), FE_OVERFLOW);
}

TEST_F(ThreadPool, WorkInsideOfWorkAndInForkedProcessesIsDone) {
  std::atomic<int> wrong{0};
  auto nested = [](s_chunk* c) { *static_cast<std::atomic<int>*>(c->arg) += count_wrong(250000); };
  s_chunk item;
  item.fun = nested;
  item.arg = &wrong;
  s_chunk_chain chain;
  chain.nelem = 8;
  chain.limit = 1;
  chain.chunks = &item;
  run_threads(&chain);
  EXPECT_EQ(wrong, 0);

  // A child has to start its own threads, and does the work alone where there are none to be had.
  for (size_t stack_size : {size_t(1) << 20, size_t(1) << 50}) {
    pid_t child = fork();
    if (!child) {
      alarm(60);
      pthread_attr_t attributes;
      pthread_attr_init(&attributes);
      pthread_attr_setstacksize(&attributes, stack_size);
      pthread_setattr_default_np(&attributes);
      _exit(count_wrong(1000000) != 0);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0) << stack_size;
  }
}
