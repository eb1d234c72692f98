#include "filters/stylize/summed-areas.h"

SummedAreas::SummedAreas(const ProcessorPixels& pixels)
    : width_(static_cast<uint32_t>(pixels.width())),
      height_(static_cast<uint32_t>(pixels.height())),
      across_((width_ + kSide - 1) / kSide) {
  const uint32_t up = (height_ + kSide - 1) / kSide;
  memory_ = PlexaPages(sizeof(Block) * across_ * up);  // all zeros
  blocks_ = reinterpret_cast<Block*>(memory_.base());
  if (!blocks_) return;
  onAllCores(up, [&](size_t i) { fillRowOfBlocks(pixels, static_cast<uint32_t>(i)); });
  for (size_t i = across_; i < size_t{across_} * up; ++i) {
    const Block& lower = blocks_[i - across_];
    for (uint32_t x = 0; x <= kSide; ++x)
      blocks_[i].below[x] = lower.below[x] + lower.left[kSide] + Doubles::of(lower.inside[kSide][x]);
  }
}

// The doubles are sums of the floats as those are stored, so that no step shows where blocks meet.
void SummedAreas::fillRowOfBlocks(const ProcessorPixels& pixels, uint32_t index) {
  const uint32_t bottom = index * kSide, rows = std::min(kSide, height_ - bottom);
  Block* block = &blocks_[size_t{index} * across_];
  for (uint32_t left = 0; left < width_; left += kSide, ++block) {
    vec4 row[kSide] = {};
    for (uint32_t y = 0; y < rows; ++y) {
      pixels.read(left, bottom + y, std::min(kSide, width_ - left), row);
      Floats along{};
      for (uint32_t x = 0; x < kSide; ++x)
        block->inside[y + 1][x + 1] = block->inside[y][x + 1] + (along += std::bit_cast<Floats>(row[x]));
      if (left) block->left[y + 1] = block[-1].left[y + 1] + Doubles::of(block[-1].inside[y + 1][kSide]);
    }
  }
}
