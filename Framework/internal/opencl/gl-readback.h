// OpenCL shares no texture with OpenGL here, so a client's is copied through the context that is current on the thread.
#pragma once
#include "graph/nodes/sources/texture-node.h"
#include "values/bitmap.h"

namespace VL {

// Four channels, of bytes or else of floats, its first row first. Null when the name is no texture of that context. The
// context's state stays as it was.
Ref<Bitmap> readBackTexture(const ClientTexture&);

}  // namespace VL
