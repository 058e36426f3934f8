// The array on which the machine's cells live: what is in it stays where it is, and dies once. And the ids of heap
// variables.
#include "core/tq_storage.h"

#include <gtest/gtest.h>

#include <memory>

#include "machine/tq_heap.h"

using tq::c_fixed_vector;

TEST(FixedVector, GrowsInPlaceAndEndsEveryElementOnce) {
  const auto shared = std::make_shared<int>(7);
  {
    c_fixed_vector<std::shared_ptr<int>> cells;
    cells.push_back(shared);
    const auto* first = &cells[0];
    // The argument refers to an element of the growing array itself. 50000 elements and the local
    // pointer make 50001 owners; after resize(10), 11 are left.
    for (int i = 1; i < 50000; i++) cells.push_back(cells[0]);
    EXPECT_EQ(first, &cells[0]);
    EXPECT_EQ(shared.use_count(), 50001);
    cells.resize(10);
    EXPECT_EQ(shared.use_count(), 11);
    EXPECT_EQ(*cells.back(), 7);
  }
  EXPECT_EQ(shared.use_count(), 1);
}

TEST(FixedVector, RefusesToGrowPastItsReserve) {
  c_fixed_vector<int> cells(4);
  cells.resize(4);
  EXPECT_THROW(cells.push_back(1), tq::c_error);
  EXPECT_EQ(cells.size(), 4u);
}

TEST(HeapIds, AreFoundAmongAnyNumberOfOldOnes) {
  tq::c_heap_ids ids;
  const uint32_t first = ids.add(7);
  // Removed ids aren't given out again: first is 1, the loop uses up 2 to 20001, and young gets
  // 20002. Searches have to step over the whole gap.
  for (int i = 0; i < 20000; i++) ids.remove(ids.add(8));
  const uint32_t young = ids.add(8);
  EXPECT_EQ(young, 20002u);
  EXPECT_EQ(ids.after(0), first);
  EXPECT_EQ(ids.after(first), young);
  EXPECT_EQ(ids.after(young), 0u);
  EXPECT_EQ(ids.of_slot(8), young);
  EXPECT_EQ(ids[10000], 0u);

  // With the numbering pushed to its end, one more id can be had. The next add must throw rather
  // than wrap round to 0, which means that there is no such variable.
  ids.skip(UINT32_MAX);
  const uint32_t last = ids.add(9);
  EXPECT_EQ(ids.after(young), last);
  EXPECT_EQ(ids.after(last), 0u);
  EXPECT_THROW(ids.add(10), tq::c_error);
}
