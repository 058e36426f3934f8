// The array on which the machine's cells live: what is in it stays where it is, and dies once.
#include "core/tq_storage.h"

#include <gtest/gtest.h>

#include <memory>

using tq::c_fixed_vector;

TEST(FixedVector, GrowsInPlaceAndEndsEveryElementOnce) {
  const auto shared = std::make_shared<int>(7);
  {
    c_fixed_vector<std::shared_ptr<int>> cells;
    cells.push_back(shared);
    const auto* first = &cells[0];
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
