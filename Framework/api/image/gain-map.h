// Computes the gain map that leads from a picture of standard range to a brighter form of it.
#pragma once
#include "Velorin/VLContext.h"

// Returns the gain map and the numbers that describe it, as options of VLImageRepresentation.h. The colour space is
// that of the file. Nil when the bright picture is missing, has no finite extent or is nowhere brighter than white.
Ref<BWDictionary> gainMapOptions(VLContext&, Ref<VLImage> standard, Ref<VLImage> bright, const Ref<LXColorSpace>&,
                                 bool asRGB);
