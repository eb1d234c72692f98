#include "depth/tuning/tables.h"

namespace {

constexpr TuningValue kDisparitySmoothing[] = {
    {"nIterations", 2},
};

constexpr TuningValue kRendering[] = {
    {"antiAliasBlurStrength", 0.15f},
    {"basePixelWeight", 1e-12f},
    {"faces.capMultip", 1},
    {"faces.chinThetaLimit", 1},
    {"faces.chinThetaMultip", 1},
    {"faces.chinVectorSnapping", 0.5f},
    {"faces.distToBlurScaling", 0.091f},
    {"faces.eyeToEyebrowRatio", 1.4f},
    {"faces.gainMultip", 1},
    {"faces.linearBlurGrowthC", 0.00027901f},
    {"faces.linearBlurGrowthM", 0.01f},
    {"faces.maxBlurDistFromFocus", 0.00074405f},
    {"faces.maxBlurOnEyes", 0.0022f},
    {"highlightBoostGain", 0.5f},
    {"lumaNoiseModelCoeff", 0.9f},
    {"lumaNoiseScale", 0.0025f},
    {"maxBlur", 0.03f},
    {"nSamples", 100},
    {"relativeWeightThreshold", 0.00631201872602105f},
    {"sharpRadius", 0.25f},
    {"softRadius", 1.5f},
    {"spatialWeightSoftMax", 1.05f},
    {"spatialWeightSoftMin", 0.95f},
};

constexpr TuningValue kRenderingV3[] = {
    {"preFilterRadius", 1},
    {"preFilterBlurStrength", 0.05f},
    {"maxBlur", 0.03f},
    {"sharpRadius", 0.25f},
    {"softRadius", 1.5f},
    {"lumaNoiseModelCoeff", 0.9f},
    {"highlightBoostGain", 0.5f},
    {"nRings", 9},
    {"basePixelWeight", 1e-12f},
    {"antiAliasBlurStrength", 0.6f},
    {"antiAliasRadius", 7},
    {"relativeWeightThreshold", 0.00631201872602105f},
    {"alphaEpsilon", 0.05f},
    {"alphaGain", 2},
    {"shapeObstructionCoeff", 0.7f},
    {"ringAmplitude", 2},
    {"ringSharpness", 100},
    {"xhlrbIterations", 50},
    {"xhlrbBlurRadiusT0", 0.0025f},
    {"xhlrbBlurRadiusT1", 0.0075f},
    {"xhlrbMaxIntensityT0", 0.9f},
    {"xhlrbMaxIntensityT1", 1},
    {"xhlrbMinIntensityT0", 0},
    {"xhlrbMinIntensityT1", 0.2f},
    {"xhlrbExposureScoreT0", 1},
    {"xhlrbExposureScoreT1", 5},
    {"xhlrbClippedPixelsT0", 1},
    {"xhlrbClippedPixelsT1", 5},
    {"xhlrbRecoveryScoreT", 0.5f},
    {"xhlrbPreFilterGain", 25},
    {"xhlrbWeightGain", 4},
    {"xhlrbIntensityGain", 2},
    {"faces.maxBlurOnEyes", 0.0022f},
    {"faces.maxBlurDistFromFocus", 0.00074405f},
    {"faces.eyeToEyebrowRatio", 1.4f},
    {"faces.linearBlurGrowthM", 0.01f},
    {"faces.linearBlurGrowthC", 0.00027901f},
    {"faces.distToBlurScaling", 0.091f},
    {"faces.capMultip", 1},
    {"faces.gainMultip", 1},
    {"faces.chinThetaLimit", 1},
    {"faces.chinThetaMultip", 1},
    {"faces.chinVectorSnapping", 0.5f},
};

constexpr TuningValue kLensModel[] = {
    {"fallbackFocusROI_height", 0.1f}, {"fallbackFocusROI_left", 0.45f}, {"fallbackFocusROI_top", 0.45f},
    {"fallbackFocusROI_width", 0.1f},  {"maxFGBlur", 0.0002f},           {"shiftDeadZone", 0.3f},
    {"simulatedAperture", 4.5f},       {"zeroShiftPercentile", 0.75f},
};

constexpr TuningValue kBlurMapSmoothing[] = {
    {"nIterations", 5},
    {"originalBlurValueT0", 0.2f},
    {"originalBlurValueT1", 0.5f},
    {"localMinimumBlurValueT0", 0.05f},
    {"localMinimumBlurValueT1", 0.3f},
};

constexpr TuningValue kFusion[] = {
    {"additiveLowerAlpha", 0},       {"additiveUpperAlpha", 0.2f}, {"additiveMaxBlur", 0},
    {"subtractiveLowerAlpha", 0.8f}, {"subtractiveUpperAlpha", 1}, {"subtractiveMaxBlur", 0.001f},
};

constexpr TuningValue kBlurMapRefinement[] = {
    {"distanceAdd", 0.08f},
    {"faceMaskAdditiveMaxBlur", 0.005f},
    {"faceMaskSubtractiveMaxBlur", 0.01f},
    {"hairAdditiveLowerAlpha", 0},
    {"hairAdditiveMaxBlur", 0.005f},
    {"hairAdditiveUpperAlpha", 1},
    {"hairDistance", 20},
    {"hairMaxBlur", 0},
    {"hairSubtractiveLowerAlpha", 0.8f},
    {"hairSubtractiveMaxBlur", 0.005f},
    {"hairSubtractiveUpperAlpha", 1},
    {"hairThreshold", 0.4f},
    {"maxBlur", 1},
    {"maximumFocusDistance", 5},
    {"minimumFocusDistance", 0.3f},
    {"personDistance", 70},
    {"personMaxBlur", 0.07f},
    {"personThreshold", 0.4f},
    {"protectBodyStrength", 1},
    {"relativeApertureScalingStrength", 1},
    {"smoothstepMax", 0.9f},
    {"smoothstepMin", -0.7f},
    {"subjectDistanceOffset", 0},
    {"subjectDistanceScalingFactor", 1},
};

// Values that the standard tuning has in addition to the built-in ones.

constexpr TuningValue kStandardRendering[] = {
    {"blendingQuarterResAlphaGain", 1},
    {"blendingFullResAlphaGain", 1},
    {"minimumSimulatedAperture", 0},
};

constexpr TuningValue kStandardLensModel[] = {
    {"defaultSimulatedAperture", 4.5f},
    {"maximumSimulatedAperture", 0},
    {"disparityScalingFactor", 0},
};

constexpr TuningValue kStandardHighlightRecovery[] = {
    {"mode", 0},
    {"iterations", 50},
    {"blurRadiusT0", 0.0025f},
    {"blurRadiusT1", 0.0075f},
    {"maxIntensityT0", 0.9f},
    {"maxIntensityT1", 1},
    {"minIntensityT0", 0},
    {"minIntensityT1", 0.2f},
    {"preFilterGain", 25},
    {"weightGain", 4},
    {"intensityGain", 2},
};

constexpr TuningValue kStandardDisparityRefinement[] = {
    {"Version", 1},
    {"radius", 1},
    {"disparitySigma", 0.03f},
    {"weightScaling", 0.2f},
    {"maxReconstructionWeight", 0.1f},
    {"innerSamplingRadius", 0.5f},
    {"outerSamplingRadius", 2.5f},
    {"nSamples", 20},
    {"lumaSigma", 0.05f},
    {"chromaSigma", 0.02f},
    {"segmentationSigma", 0.1f},
    {"accumulatedWeightT0", 0.01f},
    {"accumulatedWeightT1", 0.1f},
    {"aaLumaSigma", 0.05f},
    {"aaChromaSigma", 0.02f},
    {"aaSpatialSigma", 1},
    {"aaSegmentationSigma", 1.4f},
};

constexpr TuningGroup kBuiltIn[] = {
    {"DisparitySmoothing", kDisparitySmoothing},
    {"Rendering", kRendering},
    {"RenderingV3", kRenderingV3},
    {"SLM", kLensModel},
    {"BlurMapSmoothing", kBlurMapSmoothing},
    {"Fusion", kFusion},
    {"BlurMapRefinement", kBlurMapRefinement},
};

constexpr TuningGroup kStandard[] = {
    {"Rendering", kRenderingV3},
    {"Rendering", kStandardRendering},
    {"HighlightRecovery", kStandardHighlightRecovery},
    {"DisparityRefinement", kStandardDisparityRefinement},
    {"SLM", kLensModel},
    {"SLM", kStandardLensModel},
    {"BlurMapSmoothing", kBlurMapSmoothing},
    {"Fusion", kFusion},
    {"BlurMapRefinement", kBlurMapRefinement},
};

}  // namespace

std::span<const TuningGroup> builtInGroups() { return kBuiltIn; }
std::span<const TuningGroup> standardGroups() { return kStandard; }
