// What a file or an archive is told of an image.
#pragma once
#include "Velorin/VLImage.h"

// The image's properties, and how it lies over what the files and programs told about that they come from: cropped,
// turned, or as it was.
Ref<BWDictionary> propertiesForFile(const VLImage&);
