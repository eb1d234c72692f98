// Shared by the effects for user interfaces. They work on a shape, which is the alpha of an image.
#pragma once
#include "filters/filter-kit.h"

inline constexpr double kLargestEffectSize = 50;
// An effect's size in pixels is this many times the radius of the Gaussian blur that makes it.
inline constexpr float kSizePerRadius = 2.853f;

// Returns the integer part of an application's number, from 0 to the limit, as a size or a spread.
inline uint32_t wholePartOf(double number, double most = kLargestEffectSize) {
  return static_cast<uint32_t>(within(number, 0, most));
}
// Returns the size of an effect that only has a radius.
inline uint32_t sizeForRadius(double radius) {
  return static_cast<uint32_t>(static_cast<float>(within(radius, 0, kLargestEffectSize)) / kSizePerRadius);
}

// Expands the shape by `spread` percent of the size, at most 100, and blurs it by the rest.
Ref<VLImage> _SKFMappedBlurImageWithSize(const Ref<VLImage>&, uint32_t size, uint32_t spread);

// Convolves with the 3 × 3 matrix that is the product of two vectors; `down` begins at the top.
Ref<VLImage> convolved3X3(const Ref<VLImage>&, const std::array<double, 3>& across, const std::array<double, 3>& down,
                          double bias = 0);
inline constexpr std::array<double, 3> kBinomial{0.25, 0.5, 0.25};
