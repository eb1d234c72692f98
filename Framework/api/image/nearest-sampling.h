#pragma once
#include "Velorin/VLImage.h"

// Whether an image is sampled without interpolation, because its source is. Composites are always interpolated.
bool isSampledNearest(const Ref<VLImage>&);
