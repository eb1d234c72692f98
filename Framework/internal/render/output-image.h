#pragma once
#include "render/prepare.h"

namespace VL {
// The image as the destination stores it: its colours, its alpha, its order of channels.
Ref<Image> output_image(const Context&, Ref<Image>, const OutputRequest&);
}  // namespace VL
