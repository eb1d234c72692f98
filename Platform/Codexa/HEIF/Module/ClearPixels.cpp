/*
 * Gives transparent pixels a colour from their surroundings by way of an image pyramid. On the way
 * up, each level averages the known colours in blocks of the level below, until one mean is left.
 * On the way down, means that are still unknown are copied from the level above. Finally each
 * clear pixel takes the mean of its block in the first level, while visible pixels keep their
 * colours.
 */
#include "ClearPixels.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>
#include <vector>

namespace {

struct Mean {
  std::array<float, 3> color{};
  bool isKnown = false;
};

// A level of an image pyramid, half as wide and high as the one before it.
struct Level {
  size_t width, height;
  std::vector<Mean> means;
  // Rounds up, so that an odd last column or row gets a block of its own: 5 pixels give 3 means.
  Level(size_t ofWidth, size_t ofHeight)
      : width((ofWidth + 1) / 2), height((ofHeight + 1) / 2), means(width * height) {}
  Mean& over(size_t x, size_t y) { return means[y / 2 * width + x / 2]; }
};

// Averages the known colours in each block of 2 × 2. `colorAt` returns false where a colour isn't known.
template <class F>
Level reduced(size_t width, size_t height, F colorAt) {
  Level level(width, height);
  for (size_t y = 0; y < height; y += 2)
    for (size_t x = 0; x < width; x += 2) {
      Mean sum;
      float count = 0;
      for (const auto [i, k] : {std::pair{x, y}, {x + 1, y}, {x, y + 1}, {x + 1, y + 1}}) {
        std::array<float, 3> color;
        // Blocks at an odd edge have fewer than four pixels, and the sum is divided by those that
        // were counted.
        if (i >= width || k >= height || !colorAt(i, k, color)) continue;
        for (size_t c = 0; c < 3; c++) sum.color[c] += color[c];
        count++;
      }
      sum.isKnown = count > 0;
      // Without known colours the sum is zero, and dividing by at least 1 keeps it so.
      for (float& c : sum.color) c /= std::max(count, 1.f);
      level.over(x, y) = sum;
    }
  return level;
}

uint16_t read(const uint8_t* sample, size_t bytes) {
  // Starts at zero because a sample of one byte only fills the low byte, on a little-endian
  // machine.
  uint16_t value = 0;
  std::memcpy(&value, sample, bytes);
  return value;
}

}  // namespace

void colorClearPixels(const Samples& colors, size_t channels, const Samples& alpha, size_t sampleBytes, size_t width,
                      size_t height) {
  const auto at = [](const Samples& s, size_t x, size_t y) { return s.first + y * s.rowBytes + x * s.pixelBytes; };
  const auto isClear = [&](size_t x, size_t y) { return read(at(alpha, x, y), sampleBytes) == 0; };
  std::vector<Level> levels{reduced(width, height, [&](size_t x, size_t y, std::array<float, 3>& color) {
    if (isClear(x, y)) return false;
    for (size_t c = 0; c < channels; c++) color[c] = read(at(colors, x, y) + c * sampleBytes, sampleBytes);
    return true;
  })};
  while (levels.back().means.size() > 1) {
    // This reference is last used before push_back, which may move the levels.
    const Level& finer = levels.back();
    levels.push_back(reduced(finer.width, finer.height, [&](size_t x, size_t y, std::array<float, 3>& color) {
      const Mean& mean = finer.means[y * finer.width + x];
      color = mean.color;
      return mean.isKnown;
    }));
  }
  // Goes from the second highest level down, so that the level above is already filled. If the
  // whole image is clear, even the top is unknown and the pixels become zero.
  for (size_t i = levels.size() - 1; i-- > 0;)
    for (size_t y = 0; y < levels[i].height; y++)
      for (size_t x = 0; x < levels[i].width; x++)
        if (Mean& mean = levels[i].means[y * levels[i].width + x]; !mean.isKnown) mean = levels[i + 1].over(x, y);
  for (size_t y = 0; y < height; y++)
    for (size_t x = 0; x < width; x++) {
      if (!isClear(x, y)) continue;
      for (size_t c = 0; c < channels; c++) {
        // Adding a half rounds to the nearest value: 127.6 becomes 128.
        const auto value = static_cast<uint16_t>(levels[0].over(x, y).color[c] + 0.5f);
        std::memcpy(at(colors, x, y) + c * sampleBytes, &value, sampleBytes);
      }
    }
}
