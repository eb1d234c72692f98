// Writes auxiliary images into a file, beside the main one, as the options of VLImageRepresentation.h ask for them.
#pragma once
#include "Codexa/ImageDestination.h"
#include "Velorin/VLContext.h"

// The image and the colour space are those of the main image. Auxiliary images that can't be written are left out.
void addAuxiliaryImages(VLContext&, const Ref<LXImageDestination>&, const Ref<VLImage>&, const Ref<LXColorSpace>&,
                        const BWDictionary& options);
