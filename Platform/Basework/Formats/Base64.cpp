/*
 * Converts bytes to Base64 and back. Encoding gathers groups of four characters in a block on the
 * stack and appends it when it is full; decoding looks up each character in a table made at
 * compile time, skips those outside the alphabet, such as line breaks, and stops at the first '='.
 */
#include "Basework/Formats/Base64.h"

#include <algorithm>
#include <array>
#include <utility>

static constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// The value of each character. A table is fast enough for images in archives, with hundreds of millions of characters.
static constexpr uint8_t kNone = 0xff;
static constexpr auto kValues = [] {
  std::array<uint8_t, 256> values{};
  values.fill(kNone);
  for (uint8_t i = 0; i < 64; i++) values[static_cast<uint8_t>(kAlphabet[i])] = i;
  return values;
}();

void bwAppendBase64(std::string& out, std::span<const uint8_t> bytes) {
  char block[4096];
  size_t written = 0;
  const auto flush = [&] { out.append(block, std::exchange(written, 0)); };
  const auto put = [&](uint32_t group) {
    for (size_t k = 0; k < 4; k++) block[written++] = kAlphabet[group >> (18 - 6 * k) & 63];
    // 4096 is a multiple of 4, so the block gets full exactly at the end of a group.
    if (written == sizeof block) flush();
  };
  const size_t rest = bytes.size() % 3, whole = bytes.size() - rest;
  for (size_t i = 0; i < whole; i += 3) put(bytes[i] << 16 | bytes[i + 1] << 8 | bytes[i + 2]);
  if (rest) put(bytes[whole] << 16 | (rest > 1 ? bytes[whole + 1] << 8 : 0));
  flush();
  // One byte left over fills two characters, so the last 3 - 1 = 2 become '='. They must be in
  // `out` by now, hence the flush before.
  if (rest) std::fill(out.end() - static_cast<ptrdiff_t>(3 - rest), out.end(), '=');
}

std::string bwBase64(std::span<const uint8_t> bytes) {
  std::string out;
  bwAppendBase64(out, bytes);
  return out;
}

Ref<BWData> bwDataFromBase64(std::string_view text) {
  uint8_t* bytes = nullptr;
  // Enough for any length: 7 characters hold at most 5 bytes, and this reserves 6.
  const auto room = BWData::withLength(text.size() / 4 * 3 + 3, &bytes);
  if (!room) return nullptr;
  uint8_t* to = bytes;
  uint32_t group = 0;
  int bits = 0;
  for (const char c : text) {
    if (c == '=') break;
    const uint8_t value = kValues[static_cast<uint8_t>(c)];
    if (value == kNone) continue;
    group = group << 6 | value;
    bits += 6;
    // Over four characters, the waiting bits go 6, 12 - 8 = 4, 10 - 8 = 2, 8 - 8 = 0, which yields
    // three bytes.
    if (bits < 8) continue;
    bits -= 8;
    *to++ = static_cast<uint8_t>(group >> bits);
  }
  // Cuts off the reserved bytes that weren't filled.
  return room->subdata(0, to - bytes);
}
