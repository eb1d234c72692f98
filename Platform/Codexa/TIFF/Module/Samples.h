// Reads integer samples of any number of bits.
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstring>

// libtiff has put whole bytes in the machine's order; other widths are packed, the highest bit first.
inline uint32_t sampleAt(const uint8_t* row, size_t index, unsigned bits) {
  uint64_t value = 0;
  if (bits % 8 == 0) {
    std::memcpy(&value, row + index * bits / 8, bits / 8);
    return static_cast<uint32_t>(value);
  }
  const size_t end = (index + 1) * bits;
  for (size_t byte = index * bits / 8; byte * 8 < end; byte++) value = value << 8 | row[byte];
  return static_cast<uint32_t>(value >> (-end % 8) & ((uint64_t{1} << bits) - 1));
}

inline uint8_t in8Bits(uint32_t value, unsigned bits) {
  const uint32_t largest = (1u << bits) - 1;  // `bits` must be 16 at most
  return static_cast<uint8_t>((value * 0xffu + largest / 2) / largest);
}

inline uint16_t in16Bits(uint32_t value, unsigned bits) {
  const uint64_t largest = (uint64_t{1} << bits) - 1;
  return static_cast<uint16_t>((value * uint64_t{0xffff} + largest / 2) / largest);
}

// Converts a sample of L*a*b* to the 16-bit encoding of ICC profiles, in which a unit of a* and b* is 257, counted from
// -128. Files with 16 bits have 256 for it. Their L* ends at 0xFF00 if the file is unsigned (ICCLAB).
inline uint16_t labSample(uint32_t value, unsigned bits, bool isAOrB, bool isSigned) {
  if (isAOrB && isSigned) value ^= 1u << (bits - 1);
  if (bits == 8 || (isSigned && !isAOrB)) return in16Bits(value, bits);
  return static_cast<uint16_t>(std::min(value * 257 / 256, 0xffffu));
}

// Float samples are the values of L*, a* and b* themselves.
inline uint16_t labSample(float value, bool isAOrB) {
  const float code = isAOrB ? (value + 128) * 257 : value * 655.35f;
  return code > 0 ? static_cast<uint16_t>(std::min(code + 0.5f, 65535.0f)) : 0;
}
