/*
 * Walks through the bands of several pictures and checks that they join without gaps, never grow
 * in height, and end at the last row.
 */
#include "Work/Bands.h"

#include <gtest/gtest.h>

TEST(Bands, HaveEachRowOnceAndGetLowerAtTheEnd) {
  constexpr size_t cases[][4] = {
      // rows, high, low, last rows
      {4168, 32, 8, 256}, {1, 64, 16, 512}, {100, 64, 64, 64}, {1000, 64, 16, 0}, {257, 64, 2, 257}, {0, 8, 2, 16}};
  for (const auto& [rows, high, low, last] : cases) {
    const work::Bands bands(rows, high, low, last);
    size_t at = 0, before = high;
    // Zero rows must give no bands, as an empty one fails the height check.
    for (size_t i = 0; i < bands.count(); i++) {
      const size_t height = bands.end(i) - bands.begin(i);
      EXPECT_EQ(bands.begin(i), at);
      EXPECT_TRUE(height > 0 && height <= before);
      at = bands.end(i), before = height;
    }
    EXPECT_EQ(at, rows) << rows << " by " << high;
  }
}
