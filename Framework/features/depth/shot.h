// What a photo's properties tell of how it was taken.
#pragma once
#include "Velorin/VLImage.h"
#include "Velorin/VLVector.h"

// Where the photo's properties say that the camera focused, from 0 to 1 and from the bottom left; nil when they don't.
Ref<VLVector> focusRegionOf(const Ref<VLImage>& photo);
// How noisy the camera says that the photo is; nil when it doesn't.
Ref<BWObject> lumaNoiseOf(const Ref<VLImage>& photo);
