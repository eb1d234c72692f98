#pragma once
#include "Lattix/Matrix3.h"
#include "Velorin/VLImage.h"

// A floor of tiles, each pixel of which shows about the mean of what it covers. Given is one that reads single places,
// and shows where tiles are not made smaller; the matrix takes the floor's points to the tile's unit square.
Ref<VLImage> floorOfMeans(const Ref<VLImage>& floor, const Ref<VLImage>& tile, const LXMatrix3& toUnit);
