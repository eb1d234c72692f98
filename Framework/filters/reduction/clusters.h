// Each pixel of a region belongs to the colour of a palette that is nearest to its own, however opaque it is; to
// several when they are equally near, and to none when it is clear. These answer a pixel for each colour: sums over its
// pixels, times a factor. The palette is a row of `count` pixels at the origin.
#pragma once
#include "filters/filter-kit.h"

// The sums of the pixels themselves.
Ref<VLImage> colorSumsOfClusters(const Ref<VLImage>&, const LXRect& region, const Ref<VLImage>& palette, size_t count,
                                 double factor);
// The sums of (x, y, 1, 1), where x and y are the middle of a pixel in parts of the region's width and height.
Ref<VLImage> placeSumsOfClusters(const Ref<VLImage>&, const LXRect& region, const Ref<VLImage>& palette, size_t count,
                                 double factor);
