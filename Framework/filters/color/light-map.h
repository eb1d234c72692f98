// A light map says how bright each region of a picture is, in two bytes for each: its median, in the form in which the
// kernels of local light take it, and its highlights. Its first row is the topmost.
#pragma once
#include "Velorin/VLImage.h"

// When a size is 0 the map is square. Nil when the sizes don't fit the data.
Ref<VLImage> _lightMapImageFromData(const Ref<BWData>&, int width, int height);
// The map over the extent of the guide, following that picture's edges. Nil when it can't be laid there.
Ref<VLImage> _scaledLightMapImage(const Ref<VLImage>& map, const Ref<VLImage>& guide);
