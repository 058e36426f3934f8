// The allocator of element storage: blocks that fit, damage that is noticed, memory that runs out.
#include "core/tq_util.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "core/tq_error.h"

using namespace tq;

TEST(Memory, EveryBlockIsAlignedUsableToItsCapacityAndGuardedBehindIt) {
  for (size_t size : {0, 16, 17, 4080, 32752, 32753, 1000000}) {
    size_t capacity;
    auto* p = static_cast<unsigned char*>(c_util::alloc(size, capacity));
    ASSERT_EQ(reinterpret_cast<uintptr_t>(p) % 32, 0u);
    ASSERT_GE(capacity, size);
    // Writing up to the full capacity must leave the guard alone, which begins at p[capacity]; the
    // last free() below would notice otherwise.
    memset(p, 0xff, capacity);
    const unsigned char guard = p[capacity];
    p[capacity] ^= 1;
    try {
      c_util::free(p);
      FAIL() << size;
    } catch (const c_error& e) {
      EXPECT_EQ(e.code, err_corrupted_memory);
      // The error carries the size rounded up to a multiple of 8: 17 gives 24, 32753 gives 32760.
      EXPECT_EQ(e.number, int((size + 7) & ~size_t(7)));
    }
    // The refused free() has kept the block, so with its guard restored it can still be given
    // back.
    p[capacity] = guard;
    c_util::free(p);
    if (size <= 32752) {
      EXPECT_THROW(c_util::free(p), c_error);  // a second time
    }
  }
}

TEST(Memory, CountersFollowLargeBlocksAndExhaustionIsAnError) {
  int64_t before, after, high, allocs, frees;
  c_util::get_info(before, high, allocs, frees);
  // More than a signed 32-bit counter can hold.
  void* p = c_util::alloc(3000000000u);
  EXPECT_THROW(c_util::alloc(size_t(1) << 60), c_error);
  // Adding anything to this size for a header or for rounding would wrap round to a small request
  // that succeeds.
  EXPECT_THROW(c_util::alloc(SIZE_MAX), c_error);
  c_util::free(p);
  c_util::get_info(after, high, allocs, frees);
  EXPECT_EQ(after, before);
  EXPECT_GE(high, before + 3000000000);
}

TEST(Memory, ManySmallBlocksAreGivenBack) {
  int64_t before, after, high, allocs, frees;
  c_util::get_info(before, high, allocs, frees);
  std::vector<void*> blocks(100000);
  for (void*& p : blocks) p = c_util::alloc(1000);
  for (void* p : blocks) c_util::free(p);
  c_util::get_info(after, high, allocs, frees);
  EXPECT_GT(high, before + 100000000);
  // Of the 100 million bytes some may be kept for later blocks, but less than 20 million.
  EXPECT_LT(after, before + 20000000);
}

TEST(Memory, ScratchAreasGrowAndCountBytesIn64Bits) {
  c_auto_mem<1> scratch;
  void* inside = scratch.data;
  EXPECT_EQ(scratch.alloc(900), inside);
  void* grown = scratch.alloc(100000);
  EXPECT_NE(grown, inside);
  // A smaller request keeps the grown area and does not go back to the one inside the object.
  EXPECT_EQ(scratch.alloc(10), grown);
  // 2^28 elements of 16 bytes are 2^32 bytes, which in 32 bits would be 0 and seem to fit.
  EXPECT_THROW(scratch.alloc(1 << 28, 16), c_error);
}
