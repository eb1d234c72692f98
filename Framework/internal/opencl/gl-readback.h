// OpenCL shares no textures with OpenGL here, so an application's texture is copied in the context that is
// current on the thread.
#pragma once
#include "graph/nodes/sources/texture-node.h"
#include "values/bitmap.h"

namespace VL {

// The texture as RGBA, in bytes or floats, from its first row on. Null if the context has no such texture. The
// context's state doesn't change.
Ref<Bitmap> readBackTexture(const ClientTexture&);

}  // namespace VL
