#pragma once
#include "Velorin/VLFeature.h"
#include "Velorin/VLFilter.h"

// Gives the effect the eyes, noses and chins of the first four faces that have them all. The faces were found in
// `searched`, which stands upright in that orientation.
void setFaceLandmarks(VLFilter& effect, const Ref<BWArray>& faces, const Ref<VLImage>& searched, int orientation);
