// Options of the functions that write JPEG and HEIF files: auxiliary images to store beside the main one. Values are
// VLImages, unless a comment says otherwise. Options of Codexa's destinations, such as
// kLXImageDestinationLossyCompressionQuality, can be given too. Metadata are taken from the image: see
// VLImage::imageBySettingProperties.
#pragma once
#include "Codexa/ImageDestination.h"

inline constexpr const char* kVLImageRepresentationDisparityImage =
    "kVLImageRepresentationDisparityImage";  // used instead of the depth image if both are given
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
// The same auxiliary data as objects, such as VLImage::depthData() returns.
inline constexpr const char* kVLImageRepresentationRQDepthData =
    "kVLImageRepresentationRQDepthData";  // ignored if there is a depth or disparity image
inline constexpr const char* kVLImageRepresentationRQPortraitEffectsMatte =
    "kVLImageRepresentationRQPortraitEffectsMatte";  // ignored if there is an image of that matte
inline constexpr const char* kVLImageRepresentationRQSemanticSegmentationMattes =
    "kVLImageRepresentationRQSemanticSegmentationMattes";  // an array of mattes

// The HDR version of the image. The file gets an ISO gain map that leads from the main image to it.
inline constexpr const char* kVLImageRepresentationHDRImage = "kVLImageRepresentationHDRImage";
// Alternatively, a finished gain map: where it is 1, HDR displays show the image brighter by this headroom.
inline constexpr const char* kVLImageRepresentationHDRGainMapImage = "kVLImageRepresentationHDRGainMapImage";
inline constexpr const char* kVLImageRepresentationHDRGainMapHeadroom =
    "kVLImageRepresentationHDRGainMapHeadroom";  // the headroom, as a number
inline constexpr const char* kVLImageRepresentationISOGainMapImage = "kVLImageRepresentationISOGainMapImage";
// Flag: an ISO gain map has a gain for each colour channel. By default a map that was read from a file stays as it was
// there.
inline constexpr const char* kVLImageRepresentationHDRGainMapAsRGB = "kVLImageRepresentationHDRGainMapAsRGB";
inline constexpr const char* kVLImageRepresentationISOGainMapBaseHeadroom =
    "kVLImageRepresentationISOGainMapBaseHeadroom";  // in stops; default 0
inline constexpr const char* kVLImageRepresentationISOGainMapAlternateHeadroom =
    "kVLImageRepresentationISOGainMapAlternateHeadroom";  // in stops; if missing, the map's file gives all numbers
inline constexpr const char* kVLImageRepresentationISOGainMapMin =
    "kVLImageRepresentationISOGainMapMin";  // in stops; default: the base headroom
inline constexpr const char* kVLImageRepresentationISOGainMapMax =
    "kVLImageRepresentationISOGainMapMax";  // in stops; default: the alternate headroom
inline constexpr const char* kVLImageRepresentationISOGainMapOffset =
    "kVLImageRepresentationISOGainMapOffset";  // added to linear colours; default 0.00001
