// The colour spaces of OpenEXR files, which hold linear light. Internal to Codexa.
#pragma once
#include <OpenEXR/openexr.h>

#include "Lattix/Image.h"

Ref<LXColorSpace> LXColorSpaceOfEXR(exr_const_context_t, int part);  // for parts that aren't gray
// The chromaticities of an image's colour space; null if the image must be converted before it is written.
const exr_attr_chromaticities_t* LXChromaticitiesForEXR(const Ref<LXImage>&);
