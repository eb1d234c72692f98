// The formats and alpha modes of the platform layers' objects. Nil for no object, and for pixels that no format
// describes.
#pragma once
#include "Dequel/PixelBuffer.h"
#include "Lattix/Image.h"
#include "Plexa/Plexa.h"
#include "core/modes.h"
#include "format/pixel-format.h"

namespace VL {

PixelFormat format_from_Plexa(const Ref<Plexa>&);  // the opaque twin when the surface says that its alpha is one
PixelFormat format_from_Plexa_ignore_values(const Ref<Plexa>&);
PixelFormat format_from_LXImage(const Ref<LXImage>&);
PixelFormat format_from_LXImageProvider(const Ref<LXImageProvider>&);

AlphaMode alpha_mode_from_LXImage(const Ref<LXImage>&);
AlphaMode alpha_mode_from_LXImageProvider(const Ref<LXImageProvider>&);

}  // namespace VL
