// Sums over clusters: each pixel of a region belongs to the nearest colour of a palette, whatever its alpha. If several
// are equally near, it belongs to all of them; a transparent pixel belongs to none. The result has a pixel for each
// colour: the sum over its pixels, times a factor. The palette is a row of `count` pixels at the origin.
#pragma once
#include "filters/filter-kit.h"

// Sums the colours of the pixels.
Ref<VLImage> colorSumsOfClusters(const Ref<VLImage>&, const LXRect& region, const Ref<VLImage>& palette, size_t count,
                                 double factor);
// Sums (x, y, 1, 1), where x and y are the centre of a pixel as a fraction of the region's width and height.
Ref<VLImage> placeSumsOfClusters(const Ref<VLImage>&, const LXRect& region, const Ref<VLImage>& palette, size_t count,
                                 double factor);
