// A light map says how bright each region of an image is, in two bytes: its median, encoded as the kernels of local
// light expect it, and its highlights. The top row comes first.
#pragma once
#include "Velorin/VLImage.h"

// If a size is 0, the map is square. Nil if the sizes don't match the data.
Ref<VLImage> _lightMapImageFromData(const Ref<BWData>&, int width, int height);
// Scales the map to the extent of the guide, and makes it follow the guide's edges. Nil if that is impossible.
Ref<VLImage> _scaledLightMapImage(const Ref<VLImage>& map, const Ref<VLImage>& guide);
