#pragma once
#include "filters/filter-kit.h"

// Roots of light are where noise and edges are best told apart, but their mean tells less light than there was: the
// more noise, the less, and each colour by its own gain, which tints the shadows. So what is `lost`, a small
// picture of it, is added again, averaged widely.
inline constexpr double kLeastLosingNoise = 3;  // as a multiple of that at ISO 100; less takes nothing that shows
inline constexpr double kLostLightSpacing = 4;  // of the places where it is measured, in pixels
inline double noiseOfFullLight(double noise) { return noise * noise / 30000; }  // its variance
// What is next to no light at this noise, to add where light divides.
inline double darkLight(double noise) { return noise * noise / 4000; }
Ref<VLImage> withLostLight(const Ref<VLImage>&, Ref<VLImage> lost, double noise);
