// Print may be lit unevenly, so each pixel is compared with its surroundings.
#include "Strixel/Codes/Print.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <numeric>

namespace codes {

void Print::findChanges(int y, std::vector<int>& places) const {
  places.clear();
  uint64_t last = 0;
  for (size_t i = 0; i < rowWords_; i++) {
    const uint64_t word = row(y)[i];
    for (uint64_t changes = word ^ (word << 1 | last >> 63); changes; changes &= changes - 1)
      places.push_back(static_cast<int>(64 * i) + std::countr_zero(changes));
    last = word;
  }
}

namespace {

constexpr int kBlock = 8;  // side of a block in pixels; each block has a threshold
constexpr int kReach = 2;  // how many blocks on each side a threshold depends on
constexpr float kLeastContrast = 24;

struct Shade {
  float mean = 0, contrast = 255;  // contrast: the difference between the brightest and the darkest pixel
};

// Finds the threshold between black and white for each block: the average shade of the blocks around it that contain
// print. Those with the highest contrast count most, so that neither noise nor the edge of the paper does. Without
// print there is no threshold. Neighbouring blocks that are even, but differ from each other, also count as print: a
// program may have drawn a symbol whose modules are as large as a block, and on the same grid.
class Thresholds {
 public:
  explicit Thresholds(const Pixels& pixels)
      : across_((pixels.width + kBlock - 1) / kBlock),
        down_((pixels.height + kBlock - 1) / kBlock),
        blocks_(static_cast<size_t>(across_) * down_) {
    std::vector<uint8_t> least(static_cast<size_t>(across_) * kBlock), most(least.size());
    std::vector<uint16_t> sums(least.size());
    std::vector<Shade> above(across_);
    for (int by = 0; by < down_; by++) {
      const int rows = std::min(kBlock, pixels.height - by * kBlock);
      std::ranges::fill(least, 255);
      std::ranges::fill(most, 0);
      std::ranges::fill(sums, 0);
      for (int y = 0; y < rows; y++) {
        const uint8_t* row = rowOf(pixels, by * kBlock + y);
        for (int x = 0; x < pixels.width; x++) {
          least[x] = std::min(least[x], row[x]);
          most[x] = std::max(most[x], row[x]);
          sums[x] += row[x];
        }
      }
      Shade before;
      for (int bx = 0; bx < across_; bx++) {
        const int x = bx * kBlock, columns = std::min(kBlock, pixels.width - x);
        const int contrast =
            *std::max_element(&most[x], &most[x] + kBlock) - *std::min_element(&least[x], &least[x] + kBlock);
        const int sum = std::accumulate(&sums[x], &sums[x] + kBlock, 0);
        const Shade own{static_cast<float>(sum) / static_cast<float>(rows * columns), static_cast<float>(contrast)};
        Block& block = blocks_[by * across_ + bx];
        if (own.contrast > kLeastContrast) block.add(own);
        for (const Shade& other : {before, above[bx]})
          if (const float step = std::abs(own.mean - other.mean);
              step > std::max({4 * own.contrast, 4 * other.contrast, kLeastContrast}))
            block.add({(own.mean + other.mean) / 2, step});
        before = above[bx] = own;
      }
    }
  }

  int down() const { return down_; }
  int across() const { return across_; }

  // Sets the thresholds of a row of blocks; below 0 where there is none.
  void find(int by, std::vector<float>& levels) const {
    std::vector<Block> columns(across_ + 2 * kReach);
    for (int y = std::max(0, by - kReach); y <= std::min(down_ - 1, by + kReach); y++)
      for (int x = 0; x < across_; x++) columns[x + kReach] += blocks_[y * across_ + x];
    for (int x = 0; x < across_; x++) {
      Block all;
      for (int i = 0; i <= 2 * kReach; i++) all += columns[x + i];
      levels[x] = all.weight > 0 ? all.sum / all.weight : -1;
    }
  }

 private:
  struct Block {
    float weight = 0, sum = 0;
    void operator+=(const Block& other) { weight += other.weight, sum += other.sum; }
    void add(const Shade& s) { *this += {s.contrast * s.contrast, s.contrast * s.contrast * s.mean}; }
  };
  int across_, down_;
  std::vector<Block> blocks_;
};

// Packs eight bytes of 0 or 1 into bits.
uint64_t packed(const uint8_t* flags) {
  uint64_t bytes;
  std::memcpy(&bytes, flags, 8);
  return bytes * 0x0102040810204080 >> 56;
}

}  // namespace

Prints printsIn(const Pixels& pixels) {
  Prints prints{Print(pixels.width, pixels.height), Print(pixels.width, pixels.height)};
  const Thresholds thresholds(pixels);
  std::vector<float> levels(thresholds.across());
  std::vector<uint8_t> dark(thresholds.across() * kBlock), light(dark.size()), below(dark.size()), above(dark.size());
  for (int by = 0; by < thresholds.down(); by++) {
    thresholds.find(by, levels);
    for (int bx = 0; bx < thresholds.across(); bx++) {
      const bool any = levels[bx] >= 0;
      std::fill_n(&below[bx * kBlock], kBlock, any ? static_cast<uint8_t>(levels[bx]) : 0);
      std::fill_n(&above[bx * kBlock], kBlock, any ? static_cast<uint8_t>(levels[bx]) : 255);
    }
    for (int y = by * kBlock; y < std::min((by + 1) * kBlock, pixels.height); y++) {
      const uint8_t* row = rowOf(pixels, y);
      for (int x = 0; x < pixels.width; x++) dark[x] = row[x]<below[x], light[x] = row[x]> above[x];
      for (int bx = 0; bx < thresholds.across(); bx++) {
        prints[kDark].row(y)[bx / 8] |= packed(&dark[bx * kBlock]) << bx % 8 * 8;
        prints[kLight].row(y)[bx / 8] |= packed(&light[bx * kBlock]) << bx % 8 * 8;
      }
    }
  }
  return prints;
}

}  // namespace codes
