// Options of the functions that make images from pixels. Those marked "flag" count only if they are `true`, not 1.
#pragma once

// Whether the first row in memory is the top row of the image. Default: true, but false for textures.
inline constexpr const char* kVLImageFlipped = "flipped";
inline constexpr const char* kVLImageFlipped_Pell = "VLImageFlipped";  // used if kVLImageFlipped is missing
// Whether colours are premultiplied with alpha. Default: as the format of the source says.
inline constexpr const char* kVLImagePremultiplied = "premultiplied";
// Used if kVLImagePremultiplied is missing.
inline constexpr const char* kVLImagePremultiplied_Pell = "VLImagePremultiplied";
inline constexpr const char* kVLImageAlphaOne = "kVLImageAlphaOne";  // promises that all pixels are opaque
// Flag: promises that the outermost pixels are transparent.
inline constexpr const char* kVLImageEdgesAreClear = "VLImageEdgesAreClear";
inline constexpr const char* kVLImageClampToEdge = "VLImageClampToEdge";  // flag: repeats the edge pixels infinitely
inline constexpr const char* kVLImageEdgeRepeat = "VLImageEdgeRepeat";    // not supported, and logged
inline constexpr const char* kVLImageNearestSampling = "VLImageNearestSampling";  // flag: no interpolation
// Flag: many renders will read the pixels, so keep them ready.
inline constexpr const char* kVLImageCacheHint = "kVLImageCacheHint";
// When a file is decoded, and whether its pixels stay in memory. `true`: decoded now, kept. `false`: decoded by the
// first render, which also finds damage only then. Default: decoded now; kept while the pixels of all open files take
// less than 256 MB.
inline constexpr const char* kVLImageCacheImmediately = "kVLImageCacheImmediately";
// An LXColorSpace that replaces the source's own; BWNull for no colour matching.
inline constexpr const char* kVLImageColorSpace = "VLImageColorSpace";
// Flag: compresses HDR to standard range.
inline constexpr const char* kVLImageToneMapHDRtoSDR = "kVLImageToneMapHDRtoSDR";
inline constexpr const char* kVLImageProperties = "VLImageProperties";  // a dictionary of metadata
// Turns the image upright, as the "Orientation" of its properties says. Default: false.
inline constexpr const char* kVLImageApplyOrientationProperty = "kVLImageApplyOrientationProperty";
inline constexpr const char* kVLImageYCCMatrix = "kVLImageYCCMatrix";  // 601, 709, 240 or 2020
// The peak brightness relative to white: at least 1, or 0 if unknown.
inline constexpr const char* kVLImageContentHeadroom = "kVLImageContentHeadroom";
// Identifies the pixels for caches: a number, or data or text of at least 16 bytes. Sources with equal digests must
// have equal pixels.
inline constexpr const char* kVLImageContentDigest = "kVLImageContentDigest";

// OpenGL textures: GL_TEXTURE_RECTANGLE, which is the default, or GL_TEXTURE_2D. The format is ignored, as the texture
// has its own.
inline constexpr const char* kVLImageTextureTarget = "kVLImageTextureTarget";
inline constexpr const char* kVLImageTextureFormat = "kVLImageTextureFormat";

// Options of images whose pixels a block or a VLImageProvider delivers. Any number but 0 sets a flag here. The colour
// space is given as an argument. These images can't be tone mapped or turned upright by options, and integer formats
// accept no kVLImageContentHeadroom but 1.
inline constexpr const char* kVLImageProviderUserInfo = "user_info";  // any object, for a VLImageProvider
inline constexpr const char* kVLImageProviderName = "kVLImageProviderName";
inline constexpr const char* kVLImageProviderContentDigest = "kVLImageProviderContentDigest";
// The size in pixels of the tiles that the provider is asked for: a number, two numbers, a VLVector, BWNull for the
// standard size, or kVLImageProviderMaximumTileSize. Default: one tile for the whole image.
inline constexpr const char* kVLImageProviderTileSize = "tile_size";
inline constexpr const char* kVLImageProviderMaximumTileSize = "kVLImageProviderMaximumTileSize";
// The widths of the columns of tiles and the heights of their rows. The last one is repeated until the image is
// covered.
inline constexpr const char* kVLImageProviderTileWidthArray = "kVLImageProviderTileWidthArray";
inline constexpr const char* kVLImageProviderTileHeightArray = "kVLImageProviderTileHeightArray";

// Options of images that a processor block computes, besides kVLImageAlphaOne. VLImageProcessorKernel.h has functions
// of the same names, which explain them. The first two default to true.
inline constexpr const char* kVLImageProcessorSynchronizeInputs = "kVLImageProcessorSynchronizeInputs";
inline constexpr const char* kVLImageProcessorAllowPartialOutputRegion = "kVLImageProcessorAllowPartialOutputRegion";
inline constexpr const char* kVLImageProcessorAllowCompressedInputsAndOutputs =
    "kVLImageProcessorAllowCompressedInputsAndOutputs";
inline constexpr const char* kVLImageProcessorCanOutputLossyCompressed = "kVLImageProcessorCanOutputLossyCompressed";

// Data that belongs to the image besides its pixels: an RQDepthData, RQPortraitEffectsMatte or
// RQSemanticSegmentationMatte.
inline constexpr const char* kVLImageRQDepthData = "kVLImageRQDepthData";
inline constexpr const char* kVLImageRQPortraitEffectsMatte = "kVLImageRQPortraitEffectsMatte";
inline constexpr const char* kVLImageRQSemanticSegmentationMatte = "kVLImageRQSemanticSegmentationMatte";

// Image files: read an auxiliary image instead of the main one. If several are true, the first in this order counts.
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
    "kVLImageAuxiliaryGainMapPreference";  // accepted, without effect
// Flags. The first makes the image HDR: it applies the gain map, and develops RAW files with their highlights above
// white, always upright. The second is accepted, without effect.
inline constexpr const char* kVLImageExpandToHDR = "kVLImageExpandToHDR";
inline constexpr const char* kVLImageGenerateFlexGTC = "kVLImageGenerateFlexGTC";

// Options of automatic adjustment. Any number but 0 sets a flag here. The first two default to true.
inline constexpr const char* kVLImageAutoAdjustEnhance = "kVLImageAutoAdjustEnhance";  // adjusts colours and tones
inline constexpr const char* kVLImageAutoAdjustRedEye = "kVLImageAutoAdjustRedEye";
inline constexpr const char* kVLImageAutoAdjustCrop = "kVLImageAutoAdjustCrop";    // crops the image around faces
inline constexpr const char* kVLImageAutoAdjustLevel = "kVLImageAutoAdjustLevel";  // straightens, and crops the corners
// Faces to use instead of detecting them: VLFaceFeatures, or dictionaries with "bounds" and points.
inline constexpr const char* kVLImageAutoAdjustFeatures = "kVLImageAutoAdjustFeatures";
// The smallest and the largest tilt that is straightened, in degrees. Defaults: 1 and 10.
inline constexpr const char* kVLImageAutoAdjustLevel_MinAngle = "kVLImageAutoAdjustLevel_MinAngle";
inline constexpr const char* kVLImageAutoAdjustLevel_MaxAngle = "kVLImageAutoAdjustLevel_MaxAngle";
// Whether an image with strong vertical lines is left as it is. Lines count as vertical within the first threshold
// (default 2); directions that differ by less than the second one (default 10) count as one. In degrees.
inline constexpr const char* kVLImageAutoAdjustLevel_UseVerticalDetector =
    "kVLImageAutoAdjustLevel_UseVerticalDetector";
inline constexpr const char* kVLImageAutoAdjustLevel_VerticalAngleThreshold =
    "kVLImageAutoAdjustLevel_VerticalAngleThreshold";
inline constexpr const char* kVLImageAutoAdjustLevel_DominantAngleDiffThreshold =
    "kVLImageAutoAdjustLevel_DominantAngleDiffThreshold";

// Options of automatic perspective correction. Angles are in radians.
inline constexpr const char* kVLAutoPerspectiveContext = "context";                  // the VLContext that renders
inline constexpr const char* kVLAutoPerspectiveSaliencyHeatMap = "saliencyHeatMap";  // accepted, without effect
// The focal length that is equivalent on 35 mm film, in millimetres. Default: 28.
inline constexpr const char* kVLAutoPerspectiveFocalLength = "focalLength";
// How far lines may deviate from the vertical, and from the horizontal, to be used. Defaults: 15° and 10°.
inline constexpr const char* kVLAutoPerspectiveLineSearchRangeV = "lineSearchRangeV";
inline constexpr const char* kVLAutoPerspectiveLineSearchRangeH = "lineSearchRangeH";
// The largest angles that are corrected. Default: 30° each.
inline constexpr const char* kVLAutoPerspectivePitchLimit = "pitchLimit";
inline constexpr const char* kVLAutoPerspectiveYawLimit = "yawLimit";
inline constexpr const char* kVLAutoPerspectiveRollLimit = "rollLimit";
// Whether the result also has a "debugImage", which shows the lines that were found.
inline constexpr const char* kVLAutoPerspectiveGenerateDebugImage = "generateDebugImage";
// Version 1 uses the two outermost lines of each direction; version 2, the default, uses all lines.
inline constexpr const char* kVLAutoPerspectiveVersion = "version";
inline constexpr const char* kVLAutoPerspectiveVersion1 = "v1";
inline constexpr const char* kVLAutoPerspectiveVersion2 = "v2";
// Version 1 only: the fraction of the image that its two vertical lines, and its two horizontal ones, must span.
// Default: 0.
inline constexpr const char* kVLAutoPerspectiveMinimumPitchCorrectionArea = "minimumPitchCorrectionArea";
inline constexpr const char* kVLAutoPerspectiveMinimumYawCorrectionArea = "minimumYawCorrectionArea";

// Text: pixels per point, default 1; and the margin on each side in pixels, from 0 to 200, default 1.
inline constexpr const char* kVLImageTextScaleFactor = "kVLImageTextScaleFactor";
inline constexpr const char* kVLImageTextPadding = "kVLImageTextPadding";
