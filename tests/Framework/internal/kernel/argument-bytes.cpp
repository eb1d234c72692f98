/*
 * Checks that a vector of four numbers, copied as a shorter argument, fills no more than that
 * argument's bytes.
 */
#include "kernel/argument-bytes.h"

#include <gtest/gtest.h>

#include <cstring>

namespace VL {
namespace {

// Longer values would overwrite the next argument.
TEST(ArgumentBytes, LongValuesAreCutToTheirArgument) {
  const Vector value(1, 2, 3, 4);
  const struct {
    KernelArgumentType type;
    size_t size;
  } cases[] = {{kArgument_float, 4}, {kArgument_float3, 12}, {kArgument_half, 2},  {kArgument_half3, 6},
               {kArgument_int, 4},   {kArgument_uint2, 8},   {kArgument_color, 16}};
  for (const auto& c : cases) {
    uint8_t bytes[64];
    // The pattern reveals writes past the end: float3 takes 12 bytes, so byte 12 must still be
    // 0xee.
    std::memset(bytes, 0xee, sizeof bytes);
    EXPECT_EQ(copy_argument(value, c.type, bytes), c.size) << c.type;
    EXPECT_EQ(bytes[c.size], 0xee) << c.type;
  }
}

}  // namespace
}  // namespace VL
