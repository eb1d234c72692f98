#pragma once
#include "Lattix/Image.h"

// The surface as an image, for files and drawings of graphs. Pixels that images have are shown in place, others are
// converted when they are asked for; a single channel of half floats is shown in false colours from its smallest value
// to its largest. Without a space the surface's own counts. Nil for formats that can't be shown.
Ref<LXImage> SurfaceCreateLXImage(const Ref<Plexa>&, const Ref<LXColorSpace>&);
