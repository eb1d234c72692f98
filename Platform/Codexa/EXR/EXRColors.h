// The colour spaces of OpenEXR files, which hold linear light. For this layer.
#pragma once
#include <OpenEXR/openexr.h>

#include "Lattix/Image.h"

Ref<LXColorSpace> LXColorSpaceOfEXR(exr_const_context_t, int part);  // of one that isn't gray
// What a file says of an image's colours; null for those that must be converted first.
const exr_attr_chromaticities_t* LXChromaticitiesForEXR(const Ref<LXImage>&);
