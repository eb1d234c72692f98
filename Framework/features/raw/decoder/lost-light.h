#pragma once
#include "filters/filter-kit.h"

// Roots of light are where noise and edges are best told apart, but their mean tells less light than there was: the
// more noise, the less, and each colour by its own gain, which tints the shadows. So what is `lost`, a picture of half
// the size, is added again, averaged widely.
inline constexpr double kLeastLosingNoise = 2;  // as a multiple of that at ISO 100; less takes nothing that shows
Ref<VLImage> withLostLight(const Ref<VLImage>&, Ref<VLImage> lost);
