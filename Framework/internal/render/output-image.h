#pragma once
#include "render/prepare.h"

namespace VL {
// Converts an image to the colours, the alpha and the channel order of its destination.
Ref<Image> output_image(const Context&, Ref<Image>, const OutputRequest&);
}  // namespace VL
