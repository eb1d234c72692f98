// Filters as lines of text in a photo's metadata: "VLExposureAdjust,EV=0.5". Lines are for filters without metadata
// properties of their own. They are also for further filters of a kind whose properties are already there, and for
// disabled ones, whose properties other programs would apply.
#pragma once
#include "Velorin/VLFilter.h"

// Filters with properties of their own are read first, in the usual order of editing a photo.
inline constexpr std::string_view kReadFirst[] = {
    "VLRedEyeCorrections",     "VLFaceBalance",     "VLVibrance", "VLToneCurve",
    "VLHighlightShadowAdjust", "VLAffineTransform", "VLCrop"};

bool isSerializable(const BWClass&);
Ref<BWString> lineOf(const VLFilter&);  // nil if a value can't be written as text
