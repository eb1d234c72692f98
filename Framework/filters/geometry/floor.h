#pragma once
#include "Lattix/Color/Matrix3.h"
#include "Velorin/VLImage.h"

// Adds mipmapping to `floor`, a plane tiled with `tile` in perspective: where a tile is minified, pixels come from
// downscaled copies of it. `toUnit` maps a point of the plane to the tile's unit square.
Ref<VLImage> withMipmaps(const Ref<VLImage>& floor, const Ref<VLImage>& tile, const LXMatrix3& toUnit);
