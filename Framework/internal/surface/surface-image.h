#pragma once
#include "Lattix/Image.h"

// Wraps a surface as an image, for files and drawings of graphs. Formats that images support share the surface's
// memory, others are converted when their pixels are read. A single channel of half floats is shown in false
// colours, from its smallest value to its largest. If the colour space is nil, the surface's own is used. Nil for
// formats that can't be shown.
Ref<LXImage> SurfaceCreateLXImage(const Ref<Plexa>&, const Ref<LXColorSpace>&);
