#include "Strixel/Codes/QRFormat.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace codes {
namespace {

constexpr int kMasks = 8;

// The error correction codewords of a symbol, by level and version.
constexpr uint16_t kCorrectingWords[4][kQRVersions] = {
    {10,  16,  26,  36,  48,  64,  72,  88,  110, 130, 150, 176, 198, 216,  240,  280,  308,  338,  364,  416,
     442, 476, 504, 560, 588, 644, 700, 728, 784, 812, 868, 924, 980, 1036, 1064, 1120, 1204, 1260, 1316, 1372},
    {7,   10,  15,  20,  26,  36,  40,  48,  60,  72,  80,  96,  104, 120, 132, 144, 168, 180, 196, 224,
     224, 252, 270, 300, 312, 336, 360, 390, 420, 450, 480, 510, 540, 570, 570, 600, 630, 660, 720, 750},
    {17,   28,   44,   64,   88,   112,  130,  156,  192,  224,  264,  308,  352,  384,
     432,  480,  532,  588,  650,  700,  750,  816,  900,  960,  1050, 1110, 1200, 1260,
     1350, 1440, 1530, 1620, 1710, 1800, 1890, 1980, 2100, 2220, 2310, 2430},
    {13,  22,  36,  52,  72,  96,  108,  132,  160,  192,  224,  260,  288,  320,  360,  408,  448,  504,  546,  600,
     644, 690, 750, 810, 870, 952, 1020, 1050, 1140, 1200, 1290, 1350, 1440, 1530, 1590, 1680, 1770, 1860, 1950, 2040},
};

// The number of codewords: all modules without the finder, timing and alignment patterns and
// the bits of format and version.
constexpr int allWords(int version) {
  const int alignments = version / 7 + 2;  // how many alignment patterns lie along a side
  int modules = (16 * version + 128) * version + 64;
  if (version >= 2) modules -= (25 * alignments - 10) * alignments - 55;
  if (version >= 7) modules -= 36;
  return modules / 8;
}
static_assert(allWords(1) == 26 && allWords(7) == 196 && allWords(40) == 3706);

// The brightness of a symbol's modules, wherever the perspective puts them.
class Grid {
 public:
  Grid(const QRSymbol& symbol, const Pixels& pixels) : pixels_(pixels), side_(modulesAcross(symbol.version)) {
    const auto [origin, down, far, across] = symbol.corners;
    const Point a{across.x - far.x, across.y - far.y}, d{down.x - far.x, down.y - far.y};
    const Point bend{origin.x - across.x + far.x - down.x, origin.y - across.y + far.y - down.y};
    const float area = a.x * d.y - d.x * a.y;
    const float g = (bend.x * d.y - d.x * bend.y) / area, h = (a.x * bend.y - bend.x * a.y) / area;
    x_ = {across.x * (1 + g) - origin.x, down.x * (1 + h) - origin.x, origin.x};
    y_ = {across.y * (1 + g) - origin.y, down.y * (1 + h) - origin.y, origin.y};
    w_ = {g, h, 1};
  }

  int at(int column, int row) const {
    const float u = (column + 0.5f) / side_, v = (row + 0.5f) / side_;
    const auto of = [&](const Row& r) { return r[0] * u + r[1] * v + r[2]; };
    const auto pixel = [&](const Row& r, int count) {
      return static_cast<size_t>(std::fmin(std::fmax(of(r) / of(w_), 0), count - 1));
    };
    return pixels_.gray[pixel(y_, pixels_.height) * pixels_.rowBytes + pixel(x_, pixels_.width)];
  }

  int formatBit(int bit) const {
    const auto [a, b] = placesOfFormatBit(bit, side_);
    return at(a.column, a.row) + at(b.column, b.row);
  }

 private:
  using Row = std::array<float, 3>;
  const Pixels pixels_;
  const int side_;
  Row x_, y_, w_;
};

}  // namespace

int correctingWords(int version, int level) { return kCorrectingWords[level][version - 1]; }
int dataWords(int version, int level) { return allWords(version) - correctingWords(version, level); }

int versionHolding(size_t codeWords, int level) {
  for (int version = 1; version <= kQRVersions; version++)
    if (static_cast<size_t>(dataWords(version, level)) == codeWords) return version;
  return 0;
}

// The format information: five bits with their BCH code.
int formatWord(int level, int mask) {
  const int data = (level << 3 | mask) << 10;
  int remainder = data;
  for (int bit = 14; bit >= 10; bit--)
    if (remainder >> bit & 1) remainder ^= 0x537 << (bit - 10);
  return (data | remainder) ^ 0x5412;
}

// Each bit of the format information is there twice: around the top left finder pattern, and beside the two others.
std::array<Place, 2> placesOfFormatBit(int bit, int side) {
  const auto pastTiming = [](int i) { return i < 6 ? i : i + 1; };
  if (bit < 8) return {Place{8, pastTiming(bit)}, Place{side - 1 - bit, 8}};
  return {Place{pastTiming(14 - bit), 8}, Place{8, side - kFormatBits + bit}};
}

// Returns the mask whose format word agrees best with the brightness. That needs no threshold,
// which blur and shade would move.
int maskOf(const QRSymbol& symbol, const Pixels& pixels) {
  const Grid grid(symbol, pixels);
  std::array<int, kFormatBits> seen;
  for (int bit = 0; bit < kFormatBits; bit++) seen[bit] = grid.formatBit(bit);
  const int sum = std::accumulate(seen.begin(), seen.end(), 0);

  std::array<int, kMasks> agreement{};
  for (int mask = 0; mask < kMasks; mask++)
    for (int word = formatWord(symbol.level, mask), bit = 0; bit < kFormatBits; bit++)
      if (word >> bit & 1) agreement[mask] += sum - kFormatBits * seen[bit];
  return static_cast<int>(std::ranges::max_element(agreement) - agreement.begin());
}

}  // namespace codes
