// How a photo was taken, according to its properties.
#pragma once
#include "Velorin/VLImage.h"
#include "Velorin/VLVector.h"

// The region in which the camera focused, from 0 to 1 and from the bottom left. Nil if the properties don't say.
Ref<VLVector> focusRegionOf(const Ref<VLImage>& photo);
// The strength of the photo's noise, as stored by the camera. Nil if it isn't.
Ref<BWObject> lumaNoiseOf(const Ref<VLImage>& photo);
