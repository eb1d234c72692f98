// Converts the pixels of files in CMYK or L*a*b* to RGB. Internal to Codexa.
#pragma once
#include "Codexa/DecodedPixels.h"
#include "Codexa/FileInfo.h"

// Converts CMYK and L*a*b* pixels to RGB in place; gray and RGB stay as they are. Returns the colour space of the
// result, or nil if it can't be converted. The fourth component of converted pixels is undefined.
Ref<LXColorSpace> LXConvertStoredColors(const LXDecodedPixels&, const LXFileInfo&);
Ref<LXColorSpace> LXSpaceOfDecodedPixels(const LXFileInfo&);  // the colour space of the result, known before decoding
