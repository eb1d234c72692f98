// Formats and alpha modes of the platform's objects. Nil for nil, and for pixels without a format.
#pragma once
#include "Dequel/PixelBuffer.h"
#include "Lattix/Image.h"
#include "Plexa/Plexa.h"
#include "core/modes.h"
#include "format/pixel-format.h"

namespace VL {

PixelFormat format_from_Plexa(const Ref<Plexa>&);  // without alpha if the surface is tagged as opaque
PixelFormat format_from_Plexa_ignore_values(const Ref<Plexa>&);
PixelFormat format_from_LXImage(const Ref<LXImage>&);
PixelFormat format_from_LXImageProvider(const Ref<LXImageProvider>&);

AlphaMode alpha_mode_from_LXImage(const Ref<LXImage>&);
AlphaMode alpha_mode_from_LXImageProvider(const Ref<LXImageProvider>&);

}  // namespace VL
