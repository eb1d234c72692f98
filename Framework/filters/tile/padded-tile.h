#pragma once
#include "Velorin/VLImage.h"

// Repeats a tile over the plane, with a copy's bottom left corner at the origin. `padded` is the tile at the origin,
// with a border of a pixel copied from the opposite edge, so that interpolation shows no seam.
Ref<VLImage> paddedTileRepeated(const Ref<VLImage>& padded);
