#pragma once
#include "Velorin/VLImage.h"

// Smooths differences between neighbours up to about `level`, and sharpens larger ones. The result is infinite: callers
// choose what surrounds the image, and crop.
Ref<VLImage> withLessNoise(const Ref<VLImage>&, double level, double sharpness);
