#pragma once
#include "Velorin/VLFeature.h"
#include "Velorin/VLFilter.h"

// Gives the effect the eyes, noses and chins of the first four faces that have them all. `searched` is the image in
// which the faces were found, and the orientation turns it upright.
void setFaceLandmarks(VLFilter& effect, const Ref<BWArray>& faces, const Ref<VLImage>& searched, int orientation);
