// Half floats (IEEE binary16) as 16-bit words. Conversions round to nearest even. They give the same bits for
// single values and for rows, on every processor. Numbers beyond the greatest half, 65504, become 65504, since
// infinity would spread.
#pragma once
#include <bit>
#include <cstddef>
#include <cstdint>

inline constexpr uint16_t kPixwayHalfOne = 0x3c00;

constexpr float PixwayFloatFromHalf(uint16_t half) {
  uint32_t bits = (half & 0x7fffu) << 13;
  uint32_t exponent = bits & 0x0f800000;
  // Subnormal: put the fraction under the exponent of 2^-14, then subtract 2^-14.
  uint32_t small = std::bit_cast<uint32_t>(std::bit_cast<float>(bits + 0x38800000) - 0x1p-14f);
  uint32_t special = bits + 0x70000000;
  special |= special > 0x7f800000 ? 0x00400000 : 0;  // turns a signalling NaN into a quiet one
  uint32_t normal = bits + 0x38000000;
  uint32_t result = exponent == 0 ? small : exponent == 0x0f800000 ? special : normal;
  return std::bit_cast<float>(result | (half & 0x8000u) << 16);
}

constexpr uint16_t PixwayHalfFromFloat(float value) {
  uint32_t bits = std::bit_cast<uint32_t>(value);
  uint32_t sign = bits >> 16 & 0x8000, magnitude = bits & 0x7fffffff;
  // Below 2^-14, adding 0.5 rounds to the last bit of a subnormal half.
  uint32_t small = std::bit_cast<uint32_t>(std::bit_cast<float>(magnitude) + 0.5f) - 0x3f000000;
  uint32_t normal = (magnitude - 0x38000000 + 0xfff + (magnitude >> 13 & 1)) >> 13;
  uint32_t special = magnitude > 0x7f800000    ? 0x7e00 | (magnitude >> 13 & 0x3ff)
                     : magnitude == 0x7f800000 ? 0x7c00
                                               : 0x7bff;
  uint32_t result = magnitude < 0x38800000 ? small : magnitude >= 0x477ff000 ? special : normal;
  return static_cast<uint16_t>(result | sign);
}

// These convert rows of values, which must not overlap.
void PixwayFloatsFromHalves(const uint16_t* from, float* to, size_t count);
void PixwayHalvesFromFloats(const float* from, uint16_t* to, size_t count);
