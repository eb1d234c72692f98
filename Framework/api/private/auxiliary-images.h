// The pictures that a file carries beside its main one, as the options of VLImageRepresentation.h ask for them.
#pragma once
#include "Codexa/ImageDestination.h"
#include "Velorin/VLContext.h"

// What can't be written is left out, with a message in the log.
void addAuxiliaryImages(VLContext&, const Ref<LXImageDestination>&, const BWDictionary& options);
