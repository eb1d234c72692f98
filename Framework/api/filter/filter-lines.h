// Filters as lines of text: "VLExposureAdjust,EV=0.5". A photo has one of each filter without properties of its own; of
// each whose own properties it has already, from one before it; and of each that is switched off, as other programs
// would apply such properties.
#pragma once
#include "Velorin/VLFilter.h"

// Those with properties of their own come first, as photos have long been edited.
inline constexpr std::string_view kReadFirst[] = {
    "VLRedEyeCorrections",     "VLFaceBalance",     "VLVibrance", "VLToneCurve",
    "VLHighlightShadowAdjust", "VLAffineTransform", "VLCrop"};

bool isSerializable(const BWClass&);
Ref<BWString> lineOf(const VLFilter&);  // nil for what no text can hold
