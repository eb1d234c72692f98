// What JPEG and HEIF files carry beside their picture, as options of the functions that make them. Values are VLImages
// unless it says otherwise. Options of Codexa's destinations, such as kLXImageDestinationLossyCompressionQuality, are
// taken too.
#pragma once
#include "Codexa/ImageDestination.h"

#define VL_REPRESENTATION(name) \
  inline constexpr const char* kVLImageRepresentation##name = "kVLImageRepresentation" #name;
VL_REPRESENTATION(DisparityImage)  // instead of a depth image, when both are given
VL_REPRESENTATION(DepthImage)
VL_REPRESENTATION(PortraitEffectsMatteImage)
VL_REPRESENTATION(SemanticSegmentationSkinMatteImage)
VL_REPRESENTATION(SemanticSegmentationHairMatteImage)
VL_REPRESENTATION(SemanticSegmentationTeethMatteImage)
VL_REPRESENTATION(SemanticSegmentationGlassesMatteImage)
VL_REPRESENTATION(SemanticSegmentationSkyMatteImage)
// The same as objects of the media library, such as VLImage::depthData() gives.
VL_REPRESENTATION(RQDepthData)                   // unless there is a depth or disparity image
VL_REPRESENTATION(RQPortraitEffectsMatte)        // unless there is such an image
VL_REPRESENTATION(RQSemanticSegmentationMattes)  // an array

// The picture as a bright display is to show it. The file gets the ISO gain map that leads there, and its numbers.
VL_REPRESENTATION(HDRImage)
// Or a map that is ready: how much brighter than white the picture becomes where it says so.
VL_REPRESENTATION(HDRGainMapImage)
VL_REPRESENTATION(HDRGainMapHeadroom)  // a number
VL_REPRESENTATION(ISOGainMapImage)
VL_REPRESENTATION(HDRGainMapAsRGB)              // flag: an ISO gain map has a gain for each colour
VL_REPRESENTATION(ISOGainMapBaseHeadroom)       // numbers, all in stops; 0 unless given
VL_REPRESENTATION(ISOGainMapAlternateHeadroom)  // without it the file says nothing of the map
VL_REPRESENTATION(ISOGainMapMin)                // that of the base unless given
VL_REPRESENTATION(ISOGainMapMax)                // that of the alternate unless given
VL_REPRESENTATION(ISOGainMapOffset)             // 0.00001 unless given
#undef VL_REPRESENTATION
