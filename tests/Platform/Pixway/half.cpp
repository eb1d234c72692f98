/*
 * Compares the conversions between halves and floats with a slow reference that follows the
 * definition of the format. Each direction exists for whole rows and for single values, and both
 * forms must agree. One test goes through all 65536 bit patterns, the other through the limits
 * between neighbouring halves.
 */
#include "Pixway/Half.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <vector>

namespace {

// The value of a half by its definition.
double valueOf(uint16_t half) {
  // Five bits of exponent and ten of fraction. Exponent 0 has no implicit leading bit; otherwise
  // 1024 is added, so 0x3c00 gives 1024 * 2^(15 - 25) = 1.
  int exponent = half >> 10 & 31, fraction = half & 1023;
  double value = exponent == 31  ? (fraction ? NAN : HUGE_VAL)
                 : exponent == 0 ? std::ldexp(fraction, -24)
                                 : std::ldexp(1024 + fraction, exponent - 25);
  return half & 0x8000 ? -value : value;
}

}  // namespace

TEST(Half, ConvertsEveryValueThereAndBack) {
  std::vector<uint16_t> halves(65536), back(65536);
  for (size_t i = 0; i < halves.size(); i++) halves[i] = static_cast<uint16_t>(i);
  std::vector<float> row(65536);
  PixwayFloatsFromHalves(halves.data(), row.data(), row.size());
  PixwayHalvesFromFloats(row.data(), back.data(), row.size());
  for (uint32_t h = 0; h < 65536; h++) {
    float single = PixwayFloatFromHalf(h);
    // Bytes are compared because a NaN is unequal even to itself.
    ASSERT_EQ(std::memcmp(&single, &row[h], 4), 0) << std::hex << h;
    double expected = valueOf(h);
    ASSERT_TRUE(std::isnan(expected) ? std::isnan(single) : single == expected) << std::hex << h;
    // A NaN comes back with its quiet bit, 0x200, set and its other bits kept. This check also
    // tells -0 from 0, which the comparison of values above can't.
    ASSERT_EQ(back[h], std::isnan(expected) ? h | 0x200 : h);
    ASSERT_EQ(PixwayHalfFromFloat(single), back[h]);
  }
}

TEST(Half, RoundsToNearestEven) {
  // Numbers halfway between two neighbouring halves are rounded to the even one, all others to the nearest.
  std::vector<float> values;
  std::vector<uint16_t> expected;
  for (uint16_t h = 0; h < 0x7c00; h++) {
    // The neighbour of 0x7bff is infinity, so there is no middle to compute; the table below
    // covers that end.
    if (h == 0x7bff) break;
    // The middle needs one bit more than a half, so a float holds it exactly and the next floats
    // on either side are true near misses.
    float middle = static_cast<float>((valueOf(h) + valueOf(h + 1)) / 2);
    for (float v : {std::nextafter(middle, 0.f), middle, std::nextafter(middle, HUGE_VALF)}) {
      values.push_back(v);
      values.push_back(-v);
      // In a tie h + (h & 1) picks the even pattern: 2 stays 2 and 3 becomes 4.
      uint16_t rounded = v < middle ? h : v > middle ? h + 1 : h + (h & 1);
      expected.push_back(rounded);
      expected.push_back(rounded | 0x8000);
    }
  }
  // Finite numbers beyond the greatest half become the greatest half, not infinity.
  for (const auto& [v, half] : {std::pair{1e-30f, 0},
                                {65504.f, 0x7bff},
                                {65520.f, 0x7bff},
                                {1e30f, 0x7bff},
                                {-1e30f, 0xfbff},
                                {HUGE_VALF, 0x7c00},
                                {-HUGE_VALF, 0xfc00}})
    for (int n = 0; n < 8; n++) values.push_back(v), expected.push_back(static_cast<uint16_t>(half));
  std::vector<uint16_t> row(values.size());
  PixwayHalvesFromFloats(values.data(), row.data(), row.size());
  for (size_t i = 0; i < values.size(); i++) {
    ASSERT_EQ(row[i], expected[i]) << values[i];
    ASSERT_EQ(PixwayHalfFromFloat(values[i]), expected[i]) << values[i];
  }
}
