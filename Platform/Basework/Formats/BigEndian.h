// Big-endian numbers, as in most image files. Header-only, so modules can use it.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

// Reads one to four bytes. 0 if they aren't all inside `bytes`.
inline uint32_t BWBigNumber(std::span<const uint8_t> bytes, size_t at = 0, size_t size = 4) {
  uint32_t number = 0;
  if (at > bytes.size() || size > bytes.size() - at) return 0;
  for (const uint8_t byte : bytes.subspan(at, size)) number = number << 8 | byte;
  return number;
}

inline void BWAppendBig(std::vector<uint8_t>& to, uint32_t number) {
  for (int shift = 24; shift >= 0; shift -= 8) to.push_back(static_cast<uint8_t>(number >> shift));
}
