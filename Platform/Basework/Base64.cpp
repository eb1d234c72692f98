/*
 * Converts bytes to Base64 text and back, by regrouping 8-bit and 6-bit units in an integer.
 */
#include "Basework/Base64.h"

static constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

std::string bwBase64(std::span<const uint8_t> bytes) {
  std::string out;
  out.reserve((bytes.size() + 2) / 3 * 4);
  for (size_t i = 0; i < bytes.size(); i += 3) {
    const size_t count = std::min<size_t>(bytes.size() - i, 3);
    uint32_t group = 0;
    for (size_t k = 0; k < 3; k++) group = group << 8 | (k < count ? bytes[i + k] : 0);
    // `count` bytes fill count + 1 letters. The single byte 77 gives 77 << 16, thus "TQ" and then
    // "==".
    for (size_t k = 0; k < 4; k++) out += k <= count ? alphabet[group >> (18 - 6 * k) & 63] : '=';
  }
  return out;
}

Ref<BWData> bwDataFromBase64(std::string_view text) {
  std::string out;
  uint32_t group = 0;
  int bits = 0;
  for (const char c : text) {
    if (c == '=') break;
    const size_t value = alphabet.find(c);
    if (value == std::string_view::npos) continue;
    group = group << 6 | static_cast<uint32_t>(value);
    bits += 6;
    if (bits < 8) continue;
    bits -= 8;
    // Higher bits of `group` were output before, and the cast drops them. "TQ" gives 1232 with 12
    // bits; 1232 >> 4 is 77.
    out += static_cast<char>(group >> bits);
  }
  return BWData::withBytes(out.data(), out.size());
}
