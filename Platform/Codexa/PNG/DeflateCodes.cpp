#include "Codexa/PNG/DeflateCodes.h"

#include <algorithm>
#include <array>
#include <utility>

namespace {

constexpr int kLongestOfAll = 15;

// Huffman's algorithm: symbols are joined in pairs until one is left, and each pairing adds a bit to
// their codes. `rising` has the symbols' counts in ascending order. Returns how many symbols get a code
// of each length, `longest` at most.
std::vector<size_t> lengthsOf(std::span<const uint32_t> rising, int longest) {
  struct Pair {
    uint64_t count = 0;
    size_t parent = 0;
    int depth = 0;
  };
  const size_t symbols = rising.size();
  std::vector<size_t> parents(symbols), lengths(longest + 1);
  std::vector<Pair> pairs(symbols - 1);
  for (size_t made = 0, symbol = 0, pair = 0; made < pairs.size(); made++)
    for (int i = 0; i < 2; i++)
      if (symbol < symbols && (pair == made || rising[symbol] <= pairs[pair].count)) {
        pairs[made].count += rising[symbol];
        parents[symbol++] = made;
      } else {
        pairs[made].count += pairs[pair].count;
        pairs[pair++].parent = made;
      }
  for (size_t i = pairs.size() - 1; i-- > 0;) pairs[i].depth = pairs[pairs[i].parent].depth + 1;
  for (const size_t parent : parents) lengths[std::min(pairs[parent].depth + 1, longest)]++;

  // Codes that were cut to `longest` bits are too many to be distinct. Make shorter codes longer until there is room.
  size_t taken = 0;
  for (int length = 1; length <= longest; length++) taken += lengths[length] << (longest - length);
  for (; taken > size_t{1} << longest; taken--) {
    int other = longest - 1;
    while (!lengths[other]) other--;
    lengths[longest]--;
    lengths[other]--;
    lengths[other + 1] += 2;
  }
  return lengths;
}

}  // namespace

std::vector<LXDeflateCode> LXDeflateCodesOf(std::span<const uint8_t> lengths) {
  std::array<unsigned, kLongestOfAll + 1> counts{}, next{};
  for (const uint8_t length : lengths) counts[length] += length > 0;
  for (int length = 1; length <= kLongestOfAll; length++) next[length] = 2 * (next[length - 1] + counts[length - 1]);
  std::vector<LXDeflateCode> codes(lengths.size());
  for (size_t i = 0; i < lengths.size(); i++) {
    if (!lengths[i]) continue;
    // Reversed, since the first bit of a code is the lowest in its byte.
    unsigned code = next[lengths[i]]++, turned = 0;
    for (int bit = 0; bit < lengths[i]; bit++, code >>= 1) turned = turned << 1 | (code & 1);
    codes[i] = {static_cast<uint16_t>(turned), lengths[i]};
  }
  return codes;
}

std::vector<LXDeflateCode> LXDeflateCodesFor(std::span<const uint32_t> counts, int longest) {
  std::vector<size_t> symbols;
  for (size_t i = 0; i < counts.size(); i++)
    if (counts[i]) symbols.push_back(i);
  std::ranges::sort(symbols, {}, [&](size_t symbol) { return std::pair(counts[symbol], symbol); });
  std::vector<uint32_t> rising;
  for (const size_t symbol : symbols) rising.push_back(counts[symbol]);
  std::vector<uint8_t> lengths(counts.size());
  if (symbols.size() == 1) lengths[symbols[0]] = 1;
  if (symbols.size() > 1) {
    size_t i = 0;
    const std::vector<size_t> ofLength = lengthsOf(rising, longest);
    for (int length = longest; length > 0; length--)
      for (size_t n = 0; n < ofLength[length]; n++) lengths[symbols[i++]] = static_cast<uint8_t>(length);
  }
  return LXDeflateCodesOf(lengths);
}
