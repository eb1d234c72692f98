#pragma once
#include "Velorin/VLImage.h"

// A tile over the whole plane, its inside beginning at the origin. The tile lies at the origin with a border of a pixel
// that repeats the pixels across, so that no seam shows between pixels.
Ref<VLImage> paddedTileRepeated(const Ref<VLImage>& padded);
