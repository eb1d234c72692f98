#pragma once
#include <optional>

#include "Velorin/VLImage.h"
#include "core/geometry.h"

// How the pixels lie that those get who read between them, of a picture that is sampled without interpolation.
// Composites aren't, whatever they are made of.
std::optional<VL::Affine> placementOfNearest(const VL::Image*);
bool isSampledNearest(const Ref<VLImage>&);
