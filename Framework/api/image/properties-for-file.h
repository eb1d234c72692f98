// The metadata that are written into a file or an archive.
#pragma once
#include "Velorin/VLImage.h"

// Returns the image's properties, and whether the image was cropped or turned since its file and its metadata were
// read, so that positions in these can be adapted.
Ref<BWDictionary> propertiesForFile(const VLImage&);
