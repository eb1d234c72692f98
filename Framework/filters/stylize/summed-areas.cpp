#include "filters/stylize/summed-areas.h"

// The memory is zeroed; entries without pixels stay zero.
SummedAreas::SummedAreas(size_t width, size_t height)
    : width_(static_cast<uint32_t>(width)),
      across_((width_ + kSide - 1) / kSide),
      memory_(sizeof(Block) * across_ * ((height + kSide - 1) / kSide)),
      blocks_(reinterpret_cast<Block*>(memory_.base())) {}

void SummedAreas::fill(const PixelsInMemory& pixels) {
  height_ = static_cast<uint32_t>(pixels.height());
  const size_t count = size_t{across_} * ((height_ + kSide - 1) / kSide);
  onAllCores(count, [&](size_t i) { fillInside(pixels, i); });
  // The sums outside the blocks are doubles. They add up the rounded floats that the blocks store, not the exact
  // pixels, or a step would be visible between blocks.
  for (size_t i = 0; i < count; ++i)
    for (uint32_t k = 0; k <= kSide; ++k) {
      if (i % across_) {
        const Block& before = blocks_[i - 1];
        blocks_[i].left[k] = before.left[k] + Doubles::of(before.inside[k][kSide]);
      }
      if (i >= across_) {
        const Block& lower = blocks_[i - across_];
        blocks_[i].below[k] = lower.below[k] + lower.left[kSide] + Doubles::of(lower.inside[kSide][k]);
      }
    }
}

// Clamped: an infinite value would dominate all sums that contain it, and NaN would spread to them.
static VL_INLINE auto bounded(auto v) {
  const decltype(v) most = decltype(v){} + 65504, none{};  // the largest half float
  const auto low = v < most ? v : most;
  return v == v ? low > -most ? low : -most : none;
}

void SummedAreas::fillInside(const PixelsInMemory& pixels, size_t index) {
  const size_t left = index % across_ * kSide, bottom = index / across_ * kSide;
  auto& inside = blocks_[index].inside;
  vec4 row[kSide] = {};
  for (size_t y = 0; y < std::min<size_t>(kSide, height_ - bottom); ++y) {
    pixels.read(left, bottom + y, std::min<size_t>(kSide, width_ - left), row);
    Floats along{};
    for (size_t x = 0; x < kSide; ++x)
      inside[y + 1][x + 1] = inside[y][x + 1] + (along += bounded(std::bit_cast<Floats>(row[x])));
  }
}
