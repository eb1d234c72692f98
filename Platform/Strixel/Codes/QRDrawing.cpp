// Draws a QR symbol from its codewords (ISO/IEC 18004, 7.5 to 7.10).
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "Strixel/Codes/QRFormat.h"
#include "Strixel/Codes/Writer.h"

namespace codes {
namespace {

// The error correction codewords of each block, by level and version.
constexpr uint8_t kWordsOfBlock[4][kQRVersions] = {
    {10, 16, 26, 18, 24, 16, 18, 22, 22, 26, 30, 22, 22, 24, 24, 28, 28, 26, 26, 26,
     26, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28},
    {7,  10, 15, 20, 26, 18, 20, 24, 30, 18, 20, 24, 26, 30, 22, 24, 28, 30, 28, 28,
     28, 28, 30, 30, 26, 28, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30},
    {17, 28, 22, 16, 22, 28, 26, 26, 24, 28, 24, 28, 22, 24, 24, 30, 28, 28, 26, 28,
     30, 24, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30},
    {13, 22, 18, 26, 18, 24, 18, 22, 20, 24, 28, 26, 24, 20, 30, 24, 28, 28, 26, 30,
     28, 30, 30, 30, 30, 28, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30},
};

// Multiplies in GF(256).
uint8_t product(uint8_t a, uint8_t b) {
  // Takes the bits of b from the highest down, doubling the result before each. If doubling
  // carries into bit 8, the XOR with 0x11D clears it again, so the result stays below 256: for
  // 0x80 times 2, 0x100 becomes 0x1D.
  int result = 0;
  for (int bit = 7; bit >= 0; bit--) {
    result = result << 1 ^ (result >> 7) * 0x11D;
    if (b >> bit & 1) result ^= a;
  }
  return static_cast<uint8_t>(result);
}

// The generator polynomial of the Reed-Solomon code, without its first coefficient, which is 1.
std::vector<uint8_t> divisorOf(size_t length) {
  // Starts with the polynomial 1 and multiplies it by (x - zero) for the successive powers of 2.
  // Coefficients are stored from the highest power down, so the leading 1 drops out at the front
  // in the last round. For length 2, {0, 1} becomes {1, 1} and then {3, 2}, which stands for x² +
  // 3x + 2.
  std::vector<uint8_t> divisor(length);
  divisor.back() = 1;
  for (uint8_t i = 0, zero = 1; i < length; i++, zero = product(zero, 2))
    for (size_t j = 0; j < length; j++)
      divisor[j] = product(divisor[j], zero) ^ (j + 1 < length ? divisor[j + 1] : uint8_t{0});
  return divisor;
}

// The error correction codewords of a block: the remainder of the division by the generator polynomial.
std::vector<uint8_t> correctionOf(const uint8_t* words, size_t count, const std::vector<uint8_t>& divisor) {
  std::vector<uint8_t> rest(divisor.size());
  for (size_t i = 0; i < count; i++) {
    // The factor has to be taken before the rotation, which moves the front coefficient to the
    // back, where it is cleared.
    const uint8_t factor = words[i] ^ rest.front();
    std::rotate(rest.begin(), rest.begin() + 1, rest.end());
    rest.back() = 0;
    for (size_t j = 0; j < rest.size(); j++) rest[j] ^= product(divisor[j], factor);
  }
  return rest;
}

// The first words of all blocks, then the second ones, and so on. The last blocks may be longer by one.
std::vector<uint8_t> interleaved(const QRSymbol& symbol) {
  const size_t length = kWordsOfBlock[symbol.level][symbol.version - 1];
  const size_t blocks = static_cast<size_t>(correctingWords(symbol.version, symbol.level)) / length;
  // For version 5 and level 3, 72 correction words at 18 a block make 4 blocks. The 62 data words
  // then give a short length of 15 with 2 left over, so the blocks hold 15, 15, 16 and 16.
  const size_t shortLength = symbol.payload.size() / blocks, longOnes = symbol.payload.size() % blocks;
  const std::vector<uint8_t> divisor = divisorOf(length);
  std::vector<const uint8_t*> data(blocks);
  std::vector<std::vector<uint8_t>> corrections;
  const uint8_t* next = symbol.payload.data();
  for (size_t b = 0; b < blocks; b++) {
    const size_t count = shortLength + (b >= blocks - longOnes);
    // Points into the payload without copying, so the symbol must outlive this call. The counts
    // add up to exactly the payload's size.
    data[b] = std::exchange(next, next + count);
    corrections.push_back(correctionOf(data[b], count, divisor));
  }
  std::vector<uint8_t> all;
  for (size_t i = 0; i < shortLength; i++)
    for (size_t b = 0; b < blocks; b++) all.push_back(data[b][i]);
  // Only the longer blocks have a word at this index; reading it from a short one would take the
  // first word of the next block.
  for (size_t b = blocks - longOnes; b < blocks; b++) all.push_back(data[b][shortLength]);
  for (size_t i = 0; i < length; i++)
    for (size_t b = 0; b < blocks; b++) all.push_back(corrections[b][i]);
  return all;
}

// Builds up one symbol: first the function patterns, which are marked in own_, then the data in
// the modules left unmarked. So all patterns must be drawn before drawData, or the data would be
// laid out differently. As draw() moves the modules out, an object serves for one symbol.
class Drawing {
 public:
  explicit Drawing(int version) : version_(version), side_(modulesAcross(version)), dark_(side_ * side_), own_(dark_) {}

  Modules draw(const QRSymbol& symbol) {
    drawPatterns();
    drawVersion();
    const int word = formatWord(symbol.level, symbol.mask);
    for (int bit = 0; bit < kFormatBits; bit++)
      for (const Place p : placesOfFormatBit(bit, side_)) set(p.column, p.row, word >> bit & 1);
    drawData(interleaved(symbol), symbol.mask);
    return {.width = side_, .height = side_, .dark = std::move(dark_)};
  }

 private:
  void set(int x, int y, bool dark) {
    dark_[y * side_ + x] = dark;
    own_[y * side_ + x] = 1;
  }

  // Draws a finder pattern with its separator: rings around a module, of which the second and the fourth are light.
  void drawRings(int x, int y, int outermost) {
    for (int dy = -outermost; dy <= outermost; dy++)
      for (int dx = -outermost; dx <= outermost; dx++) {
        const int ring = std::max(std::abs(dx), std::abs(dy));
        // Ring 4 is the separator, which lies partly outside the symbol; those modules are
        // skipped.
        if (x + dx >= 0 && y + dy >= 0 && x + dx < side_ && y + dy < side_) set(x + dx, y + dy, ring != 2 && ring != 4);
      }
  }

  void drawPatterns() {
    // The timing patterns run the whole length here, so the finder patterns have to come
    // afterwards to overwrite their ends.
    for (int i = 0; i < side_; i++) set(6, i, i % 2 == 0), set(i, 6, i % 2 == 0);
    for (const auto [x, y] : {Place{3, 3}, Place{side_ - 4, 3}, Place{3, side_ - 4}}) drawRings(x, y, 4);
    set(8, side_ - 8, true);
    if (version_ < 2) return;
    const int count = version_ / 7 + 2, gaps = 2 * (count - 1);
    // Spreads the middles evenly, with the distance rounded up to an even number. Version 7 has 45
    // modules a side and 3 middles along it: (32 + 3) / 4 * 2 = 16 puts them at 6, 22 and 38.
    // Version 32 is an exception in the standard, as the formula would give 28.
    const int step = version_ == 32 ? 26 : (side_ - 13 + gaps - 1) / gaps * 2;
    std::vector<int> middles{6};
    // Counts back from the far side, so that any irregular distance falls between 6 and the second
    // middle.
    for (int i = count - 2; i >= 0; i--) middles.push_back(side_ - 7 - i * step);
    for (const int y : middles)
      for (const int x : middles) {
        const bool isFinder = (x == 6 && y == 6) || (x == 6 && y == side_ - 7) || (x == side_ - 7 && y == 6);
        if (!isFinder) drawAlignment(x, y);
      }
  }
  void drawAlignment(int x, int y) {
    for (int dy = -2; dy <= 2; dy++)
      for (int dx = -2; dx <= 2; dx++) set(x + dx, y + dy, std::max(std::abs(dx), std::abs(dy)) != 1);
  }

  void drawVersion() {
    if (version_ < 7) return;
    // Appends the 12-bit remainder of a division by 0x1F25 to the version. For version 7, 0x7000
    // leaves 0xC94, which makes the word 0x7C94.
    int remainder = version_ << 12;
    for (int bit = 17; bit >= 12; bit--)
      if (remainder >> bit & 1) remainder ^= 0x1F25 << (bit - 12);
    const int word = version_ << 12 | remainder;
    for (int bit = 0; bit < 18; bit++) {
      const int along = bit / 3, across = side_ - 11 + bit % 3;
      set(along, across, word >> bit & 1);
      set(across, along, word >> bit & 1);
    }
  }

  // Takes x as the column and y as the row. Case 5 holds only if both remainders are 0, that is,
  // if x * y is divisible by 6.
  static bool isInverted(int mask, int x, int y) {
    switch (mask) {
      case 0: return (x + y) % 2 == 0;
      case 1: return y % 2 == 0;
      case 2: return x % 3 == 0;
      case 3: return (x + y) % 3 == 0;
      case 4: return (x / 3 + y / 2) % 2 == 0;
      case 5: return x * y % 2 + x * y % 3 == 0;
      case 6: return (x * y % 2 + x * y % 3) % 2 == 0;
      default: return ((x + y) % 2 + x * y % 3) % 2 == 0;
    }
  }

  // Fills in the codewords in columns of two modules, from the right, up and down by turns.
  // Missing bits at the end count as 0.
  void drawData(const std::vector<uint8_t>& words, int mask) {
    size_t bit = 0;
    bool up = true;
    for (int right = side_ - 1; right > 0; right -= 2, up = !up) {
      // Moving on by one column makes the pairs 8 and 7, then 5 and 4, down to 1 and 0, so that
      // column 0 isn't left out.
      if (right == 6) right--;  // the timing pattern's column
      for (int i = 0; i < side_; i++)
        for (const int x : {right, right - 1}) {
          const int y = up ? side_ - 1 - i : i;
          // Skipping a function module doesn't use up a bit; the next free module takes it.
          if (own_[y * side_ + x]) continue;
          // Each word goes in from its highest bit. Bits past the end are still masked, as the
          // inequality below acts as an XOR.
          const bool value = bit / 8 < words.size() && (words[bit / 8] >> (7 - bit % 8) & 1);
          dark_[y * side_ + x] = value != isInverted(mask, x, y);
          bit++;
        }
    }
  }

  const int version_, side_;
  std::vector<uint8_t> dark_, own_;  // own_: function patterns, which have no data
};

}  // namespace

Modules drawQRSymbol(const QRSymbol& symbol) {
  // Has to come before the check of the length, because dataWords() uses version and level as
  // indexes into a table.
  if (symbol.version < 1 || symbol.version > kQRVersions || symbol.level < 0 || symbol.level > 3 || symbol.mask < 0 ||
      symbol.mask > 7)
    return {.problem = "There is no such version, level or mask."};
  // interleaved() divides the payload by its size alone, so only this check ensures that the
  // blocks match the symbol's capacity.
  if (symbol.payload.size() != static_cast<size_t>(dataWords(symbol.version, symbol.level)))
    return {.problem = "The payload is not as long as the version and level have it."};
  return Drawing(symbol.version).draw(symbol);
}

}  // namespace codes
