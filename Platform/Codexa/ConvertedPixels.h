// Pictures that a file holds in inks or in L*a*b*. For this layer.
#pragma once
#include "Codexa/DecodedPixels.h"
#include "Codexa/FileInfo.h"

// Makes RGB of the pixels where they are none, and answers the space that they are in then; nil without the memory. The
// fourth component of converted pixels is left without a meaning.
Ref<LXColorSpace> LXConvertStoredColors(const LXDecodedPixels&, const LXFileInfo&);
Ref<LXColorSpace> LXSpaceOfDecodedPixels(const LXFileInfo&);  // the same, before there are any
