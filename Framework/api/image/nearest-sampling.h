#pragma once
#include <optional>

#include "Velorin/VLImage.h"
#include "core/geometry.h"

// If an image is sampled without interpolation, returns the transform from the pixels of its source to the image.
// Nothing for other images; composites are always interpolated.
std::optional<VL::Affine> placementOfNearest(const VL::Image*);
bool isSampledNearest(const Ref<VLImage>&);
