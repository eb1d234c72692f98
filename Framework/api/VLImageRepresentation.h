// Options of the functions that write JPEG and HEIF files: auxiliary images to store beside the main one. Values are
// VLImages, unless a comment says otherwise. Options of Codexa's destinations, such as
// kLXImageDestinationLossyCompressionQuality, can be given too. Metadata are taken from the image: see
// VLImage::imageBySettingProperties.
#pragma once
#include "Codexa/ImageDestination.h"

inline constexpr const char* kVLImageRepresentationDisparityImage =
    "kVLImageRepresentationDisparityImage";  // goes before the depth image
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
// The same as objects, as VLImage::depthData() and its like return them.
inline constexpr const char* kVLImageRepresentationRQDepthData =
    "kVLImageRepresentationRQDepthData";  // ignored if there is a depth or disparity image
inline constexpr const char* kVLImageRepresentationRQPortraitEffectsMatte =
    "kVLImageRepresentationRQPortraitEffectsMatte";  // ignored if there is such an image
inline constexpr const char* kVLImageRepresentationRQSemanticSegmentationMattes =
    "kVLImageRepresentationRQSemanticSegmentationMattes";  // an array

// The HDR version of the image. The file gets an ISO gain map that leads from the main image to it.
inline constexpr const char* kVLImageRepresentationHDRImage = "kVLImageRepresentationHDRImage";
// Or a finished gain map: where it is 1, HDR displays show the image brighter by this headroom.
inline constexpr const char* kVLImageRepresentationHDRGainMapImage = "kVLImageRepresentationHDRGainMapImage";
inline constexpr const char* kVLImageRepresentationHDRGainMapHeadroom =
    "kVLImageRepresentationHDRGainMapHeadroom";  // a number
inline constexpr const char* kVLImageRepresentationISOGainMapImage = "kVLImageRepresentationISOGainMapImage";
// Flag: an ISO gain map has a gain for each colour channel. By default a map that was read from a file stays as it was
// there.
inline constexpr const char* kVLImageRepresentationHDRGainMapAsRGB = "kVLImageRepresentationHDRGainMapAsRGB";
inline constexpr const char* kVLImageRepresentationISOGainMapBaseHeadroom =
    "kVLImageRepresentationISOGainMapBaseHeadroom";  // numbers, all in stops; default 0
inline constexpr const char* kVLImageRepresentationISOGainMapAlternateHeadroom =
    "kVLImageRepresentationISOGainMapAlternateHeadroom";  // if missing, all numbers come from the map's own file
inline constexpr const char* kVLImageRepresentationISOGainMapMin =
    "kVLImageRepresentationISOGainMapMin";  // default: the base headroom
inline constexpr const char* kVLImageRepresentationISOGainMapMax =
    "kVLImageRepresentationISOGainMapMax";  // default: the alternate headroom
inline constexpr const char* kVLImageRepresentationISOGainMapOffset =
    "kVLImageRepresentationISOGainMapOffset";  // default: 0.00001
