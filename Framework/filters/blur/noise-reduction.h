#pragma once
#include "Velorin/VLImage.h"

// Smooths differences between neighbours up to about `level`, and sharpens larger ones. The result has no end: callers
// say what lies around the picture, and crop.
Ref<VLImage> withLessNoise(const Ref<VLImage>&, double level, double sharpness);
