// Depth and mattes, which belong to a picture besides its pixels, in its archive.
#pragma once
#include "Velorin/VLImage.h"

void encodeCompanions(const VLImage&, BWCoder&);
void decodeCompanions(BWCoder&, BWDictionary& options);  // as options for the picture's pixels
