#pragma once
#include "Velorin/VLContext.h"

// Returns the peak brightness, relative to white, that the image has when stored in the colour space; 0 if unknown. If
// the image is stored already, pass that as `stored`, which saves rendering it again for the measurement.
float storedHeadroom(VLContext&, const Ref<VLImage>&, const Ref<LXColorSpace>&, const Ref<VLImage>& stored = nullptr);
