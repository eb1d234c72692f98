/*
 * Feeds whole 64-byte blocks to `add`, which mixes each into four running words, then pads the
 * remainder and feeds that too. Blocks must come in order, as each starts from the state that the
 * one before left.
 */
#include "Basework/Formats/Digest.h"

#include <array>
#include <bit>
#include <cmath>
#include <utility>
#include <vector>

#include "Basework/Format.h"

namespace {

using State = std::array<uint32_t, 4>;

void add(State& state, const uint8_t* block) {
  // Made once, on the first call. Entry 0 is |sin 1| * 2^32 rounded down, 0xd76aa478.
  static const auto sines = [] {
    std::array<uint32_t, 64> values;
    for (size_t i = 0; i < values.size(); i++)
      values[i] = static_cast<uint32_t>(std::floor(std::fabs(std::sin(static_cast<double>(i + 1))) * 0x1p32));
    return values;
  }();
  constexpr int turns[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
  auto [a, b, c, d] = state;
  for (uint32_t i = 0; i < 64; i++) {
    const uint32_t round = i / 16;
    const uint32_t mixed = round == 0   ? (b & c) | (~b & d)
                           : round == 1 ? (d & b) | (~d & c)
                           : round == 2 ? b ^ c ^ d
                                        : c ^ (b | ~d);
    constexpr uint32_t steps[4] = {1, 5, 3, 7}, starts[4] = {0, 1, 5, 0};
    // Each round reads the 16 words in another order: for i = 17, in round 1, it is word (5 * 17 +
    // 1) % 16 = 6, at byte 24.
    const uint8_t* word = block + (steps[round] * i + starts[round]) % 16 * 4;
    const uint32_t value = word[0] | word[1] << 8 | word[2] << 16 | uint32_t{word[3]} << 24;
    const uint32_t next = b + std::rotl(a + mixed + sines[i] + value, turns[round][i % 4]);
    // From the inside out: b takes `next`, c the old b, d the old c, and a the old d.
    a = std::exchange(d, std::exchange(c, std::exchange(b, next)));
  }
  state = {state[0] + a, state[1] + b, state[2] + c, state[3] + d};
}

}  // namespace

std::string bwDigest(std::span<const uint8_t> bytes) {
  State state{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
  // Taken first, since the loop below shrinks `bytes`.
  const uint64_t bits = uint64_t{bytes.size()} * 8;
  for (; bytes.size() >= 64; bytes = bytes.subspan(64)) add(state, bytes.data());
  std::vector<uint8_t> last(bytes.begin(), bytes.end());
  last.push_back(0x80);
  // Leaves room for the 8 bytes of length, so the total is 64 or 128. A remainder of 55 bytes fits
  // in one block; 56 need two.
  last.resize(last.size() <= 56 ? 56 : 120);
  for (int shift = 0; shift < 64; shift += 8) last.push_back(static_cast<uint8_t>(bits >> shift));
  for (size_t at = 0; at < last.size(); at += 64) add(state, &last[at]);
  std::string text;
  // The digest lists each word's lowest byte first, hence the swap before printing.
  for (const uint32_t part : state) text += bwFormat("%08X", __builtin_bswap32(part));
  return text;
}
