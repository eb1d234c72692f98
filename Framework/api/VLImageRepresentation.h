// What JPEG and HEIF files carry beside their picture, as options of the functions that make them. Values are VLImages
// unless it says otherwise. Settings of Codexa's destinations, such as kLXImageDestinationLossyCompressionQuality, are
// taken too. Metadata come from the image: VLImage::imageBySettingProperties.
#pragma once
#include "Codexa/ImageDestination.h"

inline constexpr const char* kVLImageRepresentationDisparityImage =
    "kVLImageRepresentationDisparityImage";  // instead of a depth image, when both are given
inline constexpr const char* kVLImageRepresentationDepthImage = "kVLImageRepresentationDepthImage";
inline constexpr const char* kVLImageRepresentationPortraitEffectsMatteImage =
    "kVLImageRepresentationPortraitEffectsMatteImage";
inline constexpr const char* kVLImageRepresentationSemanticSegmentationSkinMatteImage =
    "kVLImageRepresentationSemanticSegmentationSkinMatteImage";
inline constexpr const char* kVLImageRepresentationSemanticSegmentationHairMatteImage =
    "kVLImageRepresentationSemanticSegmentationHairMatteImage";
inline constexpr const char* kVLImageRepresentationSemanticSegmentationTeethMatteImage =
    "kVLImageRepresentationSemanticSegmentationTeethMatteImage";
inline constexpr const char* kVLImageRepresentationSemanticSegmentationGlassesMatteImage =
    "kVLImageRepresentationSemanticSegmentationGlassesMatteImage";
inline constexpr const char* kVLImageRepresentationSemanticSegmentationSkyMatteImage =
    "kVLImageRepresentationSemanticSegmentationSkyMatteImage";
// The same as objects of the media library, such as VLImage::depthData() gives.
inline constexpr const char* kVLImageRepresentationRQDepthData =
    "kVLImageRepresentationRQDepthData";  // unless there is a depth or disparity image
inline constexpr const char* kVLImageRepresentationRQPortraitEffectsMatte =
    "kVLImageRepresentationRQPortraitEffectsMatte";  // unless there is such an image
inline constexpr const char* kVLImageRepresentationRQSemanticSegmentationMattes =
    "kVLImageRepresentationRQSemanticSegmentationMattes";  // an array

// The picture as a bright display is to show it. The file gets the ISO gain map that leads there, and its numbers.
inline constexpr const char* kVLImageRepresentationHDRImage = "kVLImageRepresentationHDRImage";
// Or a map that is ready: how much brighter than white the picture becomes where it says so.
inline constexpr const char* kVLImageRepresentationHDRGainMapImage = "kVLImageRepresentationHDRGainMapImage";
inline constexpr const char* kVLImageRepresentationHDRGainMapHeadroom =
    "kVLImageRepresentationHDRGainMapHeadroom";  // a number
inline constexpr const char* kVLImageRepresentationISOGainMapImage = "kVLImageRepresentationISOGainMapImage";
// Flag: an ISO gain map has a gain for each colour. Unless given, one from a file is as it was there.
inline constexpr const char* kVLImageRepresentationHDRGainMapAsRGB = "kVLImageRepresentationHDRGainMapAsRGB";
inline constexpr const char* kVLImageRepresentationISOGainMapBaseHeadroom =
    "kVLImageRepresentationISOGainMapBaseHeadroom";  // numbers, all in stops; 0 unless given
inline constexpr const char* kVLImageRepresentationISOGainMapAlternateHeadroom =
    "kVLImageRepresentationISOGainMapAlternateHeadroom";  // unless given, the numbers are those of the map's own file
inline constexpr const char* kVLImageRepresentationISOGainMapMin =
    "kVLImageRepresentationISOGainMapMin";  // that of the base unless given
inline constexpr const char* kVLImageRepresentationISOGainMapMax =
    "kVLImageRepresentationISOGainMapMax";  // that of the alternate unless given
inline constexpr const char* kVLImageRepresentationISOGainMapOffset =
    "kVLImageRepresentationISOGainMapOffset";  // 0.00001 unless given
