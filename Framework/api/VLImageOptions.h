// The options with which images are made from pixels. Flags count only when they are `true`, not 1.
#pragma once

// Sources are upside down: their first row is the top one. On unless it is false.
inline constexpr const char* kVLImageFlipped = "flipped";
inline constexpr const char* kVLImageFlipped_Pell = "VLImageFlipped";  // when there is no kVLImageFlipped
// Whether colours are multiplied with alpha already. As the source's format says, unless given.
inline constexpr const char* kVLImagePremultiplied = "premultiplied";
inline constexpr const char* kVLImagePremultiplied_Pell = "VLImagePremultiplied";  // when the other is missing
inline constexpr const char* kVLImageAlphaOne = "kVLImageAlphaOne";                // the caller knows that alpha is 1
inline constexpr const char* kVLImageEdgesAreClear = "VLImageEdgesAreClear";       // flag: the outermost pixels are
inline constexpr const char* kVLImageClampToEdge = "VLImageClampToEdge";           // flag: the edge goes on for ever
inline constexpr const char* kVLImageEdgeRepeat = "VLImageEdgeRepeat";             // not supported, and logged
inline constexpr const char* kVLImageNearestSampling = "VLImageNearestSampling";   // flag
inline constexpr const char* kVLImageCacheHint = "kVLImageCacheHint";              // flag
inline constexpr const char* kVLImageCacheImmediately = "kVLImageCacheImmediately";
// An LXColorSpace in place of the source's own; the null object for "no colour matching".
inline constexpr const char* kVLImageColorSpace = "VLImageColorSpace";
inline constexpr const char* kVLImageToneMapHDRtoSDR = "kVLImageToneMapHDRtoSDR";  // flag
inline constexpr const char* kVLImageProperties = "VLImageProperties";             // a dictionary of metadata
// Turns the picture as the "Orientation" of its properties says.
inline constexpr const char* kVLImageApplyOrientationProperty = "kVLImageApplyOrientationProperty";
inline constexpr const char* kVLImageYCCMatrix = "kVLImageYCCMatrix";              // 601, 709, 240 or 2020
inline constexpr const char* kVLImageContentHeadroom = "kVLImageContentHeadroom";  // 0 for "not known", or from 1 on
// A number, or at least 16 bytes or characters, that tell these pixels from all others: caches then know them again.
inline constexpr const char* kVLImageContentDigest = "kVLImageContentDigest";

// Of OpenGL textures: GL_TEXTURE_RECTANGLE, unless it is GL_TEXTURE_2D. The texture knows its format itself.
inline constexpr const char* kVLImageTextureTarget = "kVLImageTextureTarget";
inline constexpr const char* kVLImageTextureFormat = "kVLImageTextureFormat";

// Of images whose pixels a block or a VLImageProvider delivers. Numbers count as flags here. Their colour space is the
// argument's. They aren't tone-mapped or turned upright, and whole numbers take no kVLImageContentHeadroom but 1.
inline constexpr const char* kVLImageProviderUserInfo = "user_info";  // any object, for a VLImageProvider
inline constexpr const char* kVLImageProviderName = "kVLImageProviderName";
inline constexpr const char* kVLImageProviderContentDigest = "kVLImageProviderContentDigest";
// The size of the tiles that are asked for: a number, two numbers, a VLVector, the null object for the usual size, or
// kVLImageProviderMaximumTileSize. One tile for the whole image, unless given.
inline constexpr const char* kVLImageProviderTileSize = "tile_size";
inline constexpr const char* kVLImageProviderMaximumTileSize = "kVLImageProviderMaximumTileSize";
// The widths of the columns and the heights of the rows. The last one is repeated as often as the image needs.
inline constexpr const char* kVLImageProviderTileWidthArray = "kVLImageProviderTileWidthArray";
inline constexpr const char* kVLImageProviderTileHeightArray = "kVLImageProviderTileHeightArray";

// Of images that a processor block computes, beside kVLImageAlphaOne. The first two are on unless given;
// VLImageProcessorKernel.h tells what they mean.
inline constexpr const char* kVLImageProcessorSynchronizeInputs = "kVLImageProcessorSynchronizeInputs";
inline constexpr const char* kVLImageProcessorAllowPartialOutputRegion = "kVLImageProcessorAllowPartialOutputRegion";
inline constexpr const char* kVLImageProcessorAllowCompressedInputsAndOutputs =
    "kVLImageProcessorAllowCompressedInputsAndOutputs";
inline constexpr const char* kVLImageProcessorCanOutputLossyCompressed = "kVLImageProcessorCanOutputLossyCompressed";

// What belongs to the picture besides its pixels: an RQDepthData, RQPortraitEffectsMatte or
// RQSemanticSegmentationMatte.
inline constexpr const char* kVLImageRQDepthData = "kVLImageRQDepthData";
inline constexpr const char* kVLImageRQPortraitEffectsMatte = "kVLImageRQPortraitEffectsMatte";
inline constexpr const char* kVLImageRQSemanticSegmentationMatte = "kVLImageRQSemanticSegmentationMatte";

// Of image files: another picture of the file instead of the main one. The first in this order that is true counts.
inline constexpr const char* kVLImageAuxiliaryDepth = "kVLImageAuxiliaryDepth";
inline constexpr const char* kVLImageAuxiliaryDisparity = "kVLImageAuxiliaryDisparity";
inline constexpr const char* kVLImageAuxiliaryPortraitEffectsMatte = "kVLImageAuxiliaryPortraitEffectsMatte";
inline constexpr const char* kVLImageAuxiliarySemanticSegmentationSkinMatte =
    "kVLImageAuxiliarySemanticSegmentationSkinMatte";
inline constexpr const char* kVLImageAuxiliarySemanticSegmentationHairMatte =
    "kVLImageAuxiliarySemanticSegmentationHairMatte";
inline constexpr const char* kVLImageAuxiliarySemanticSegmentationTeethMatte =
    "kVLImageAuxiliarySemanticSegmentationTeethMatte";
inline constexpr const char* kVLImageAuxiliarySemanticSegmentationGlassesMatte =
    "kVLImageAuxiliarySemanticSegmentationGlassesMatte";
inline constexpr const char* kVLImageAuxiliarySemanticSegmentationSkyMatte =
    "kVLImageAuxiliarySemanticSegmentationSkyMatte";
inline constexpr const char* kVLImageAuxiliaryHDRGainMap = "kVLImageAuxiliaryHDRGainMap";
inline constexpr const char* kVLImageAuxiliaryGainMapPreference =
    "kVLImageAuxiliaryGainMapPreference";  // accepted; it chooses nothing
// Flags: the main picture as bright as its gain map makes it, and RAW files with all their light, which then lie
// upright in any case; the second is accepted, and changes nothing.
inline constexpr const char* kVLImageExpandToHDR = "kVLImageExpandToHDR";
inline constexpr const char* kVLImageGenerateFlexGTC = "kVLImageGenerateFlexGTC";

// Of automatic adjustment; numbers count as flags. The first two are on unless given.
inline constexpr const char* kVLImageAutoAdjustEnhance = "kVLImageAutoAdjustEnhance";  // colours and tones
inline constexpr const char* kVLImageAutoAdjustRedEye = "kVLImageAutoAdjustRedEye";
inline constexpr const char* kVLImageAutoAdjustCrop = "kVLImageAutoAdjustCrop";    // around faces
inline constexpr const char* kVLImageAutoAdjustLevel = "kVLImageAutoAdjustLevel";  // straightens, and crops the corners
// VLFaceFeatures, or dictionaries with "bounds" and points, in place of the faces that would be detected.
inline constexpr const char* kVLImageAutoAdjustFeatures = "kVLImageAutoAdjustFeatures";
// Of straightening, in degrees: the least and the greatest tilt that is corrected; 1 and 10.
inline constexpr const char* kVLImageAutoAdjustLevel_MinAngle = "kVLImageAutoAdjustLevel_MinAngle";
inline constexpr const char* kVLImageAutoAdjustLevel_MaxAngle = "kVLImageAutoAdjustLevel_MaxAngle";
// A picture is left alone when it has strong upright lines: within the first threshold, 2, of the vertical. Directions
// that are nearer to each other than the second, 10, count as one.
inline constexpr const char* kVLImageAutoAdjustLevel_UseVerticalDetector =
    "kVLImageAutoAdjustLevel_UseVerticalDetector";
inline constexpr const char* kVLImageAutoAdjustLevel_VerticalAngleThreshold =
    "kVLImageAutoAdjustLevel_VerticalAngleThreshold";
inline constexpr const char* kVLImageAutoAdjustLevel_DominantAngleDiffThreshold =
    "kVLImageAutoAdjustLevel_DominantAngleDiffThreshold";

// Of automatic perspective correction. Angles are in radians.
inline constexpr const char* kVLAutoPerspectiveContext = "context";                  // the VLContext that renders
inline constexpr const char* kVLAutoPerspectiveSaliencyHeatMap = "saliencyHeatMap";  // accepted; it changes nothing
inline constexpr const char* kVLAutoPerspectiveFocalLength = "focalLength";          // millimetres on 35 mm film; 28
// How far from the vertical, and from the horizontal, lines still count; 15° and 10°.
inline constexpr const char* kVLAutoPerspectiveLineSearchRangeV = "lineSearchRangeV";
inline constexpr const char* kVLAutoPerspectiveLineSearchRangeH = "lineSearchRangeH";
// The largest angles that are accepted; 30° each.
inline constexpr const char* kVLAutoPerspectivePitchLimit = "pitchLimit";
inline constexpr const char* kVLAutoPerspectiveYawLimit = "yawLimit";
inline constexpr const char* kVLAutoPerspectiveRollLimit = "rollLimit";
inline constexpr const char* kVLAutoPerspectiveGenerateDebugImage = "generateDebugImage";  // the lines that were found
// Version 1 goes by the outermost two lines of each direction; version 2, the usual one, by all lines.
inline constexpr const char* kVLAutoPerspectiveVersion = "version";
inline constexpr const char* kVLAutoPerspectiveVersion1 = "v1";
inline constexpr const char* kVLAutoPerspectiveVersion2 = "v2";
// Of version 1: the part of the picture that its two upright lines, and its two level ones, must span; 0.
inline constexpr const char* kVLAutoPerspectiveMinimumPitchCorrectionArea = "minimumPitchCorrectionArea";
inline constexpr const char* kVLAutoPerspectiveMinimumYawCorrectionArea = "minimumYawCorrectionArea";

// Of text: pixels for a point, 1 unless given; and the margin on each side in pixels, from 0 to 200, 1 unless given.
inline constexpr const char* kVLImageTextScaleFactor = "kVLImageTextScaleFactor";
inline constexpr const char* kVLImageTextPadding = "kVLImageTextPadding";
