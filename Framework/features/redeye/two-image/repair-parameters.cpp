/*
 * Turns the tuning numbers into the parameters for one size of eye. The length, times inputScale,
 * selects small, medium or large, and nearly every parameter is then a number from the table, a
 * constant or a product of the two, chosen by that size. Some values for medium eyes also slide
 * with the length, so that they don't stay the same across the whole class. Nothing is stored
 * between calls.
 */
#include "redeye/two-image/repair-parameters.h"

namespace VL::RedEye {

RepairParameters repairParameters(const RepairNumbers& n, float length) {
  // The scale affects only this choice. The interpolation below uses the plain length: 35 gives t
  // = 0, 62.5 gives 0.5 and 90 gives 1.
  const RedEyeSize size = VLRedEyeUtilsSizeFromScale(n.inputScale * length);
  // All three arguments are worked out whatever the size is, so each must be harmless for any
  // length. The result is a float because the braces below don't accept a double for a float
  // member.
  const auto bySize = [size](double small, double medium, double large) {
    return float(size == RedEyeSize::Small ? small : size == RedEyeSize::Medium ? medium : large);
  };
  // Interpolates between the values for the smallest and the largest of the medium eyes.
  const auto between = [t = (length - 35) / 55](double a, double b) { return interpolate(float(a), float(b), t); };
  // The small margin keeps the mode off for a threshold of 0 or a mere rounding remainder. When
  // on, it also replaces inputWhiteCutoff by 4, which gives a cutoff of 4 for small and medium
  // eyes and 2 for large ones.
  const bool glintMode = n.inputGlintThreshold > 1e-5;

// Pastes the size onto the stem, so inputSkinProtectionThreshold reads the three numbers that end
// in Small, Medium and Large. A stem that lacks one of them doesn't compile.
#define VL_BY_SIZE(key) bySize(n.key##Small, n.key##Medium, n.key##Large)
  // The initializers must stay in the order of the members of RepairParameters. With the default
  // tuning and a medium eye of length 62.5, whiteness is halfway from 0.3 to 0.7, so 0.5, and
  // spectrum halfway from 0.3 to 0, so 0.15. An inputRepairDarken of 0.2 gives a brightness of
  // 0.15, 0.4 or 0.2 by size; the doubling for medium eyes is capped at 1. A chroma factor of 0
  // means small eyes take on none of the eye's mean colour.
  return {
      .size = size,
      .detection = {VL_BY_SIZE(inputDetectionThresholdIris), VL_BY_SIZE(inputDetectionThresholdSclera),
                    VL_BY_SIZE(inputDetectionThresholdSkin)},
      .scleraProtection = {VL_BY_SIZE(inputScleraProtectionThresholdIris),
                           VL_BY_SIZE(inputScleraProtectionThresholdSclera),
                           VL_BY_SIZE(inputScleraProtectionThresholdSkin)},
      .skinProtection = VL_BY_SIZE(inputSkinProtectionThreshold),

      .whiteness = bySize(0.6272, between(0.3, 0.7), n.inputDetectWhite),
      .spectrum =
          bySize(1, between(n.inputMidSpectrumWhiteOffsetsX + 0.3, n.inputMidSpectrumWhiteOffsetsY), n.inputDetectRed),
      .dilationClosing = n.inputClosingDilation * bySize(1, 1, 10),

      .specularCutoff = bySize(n.inputSpecularCutoff, n.inputSpecularCutoff, 0),
      .glintTuning = bySize(0.8, 0.8, 0),
      .specularGamma = bySize(2, 2, 1),

      .localizerRadius = bySize(n.inputCentroidRadiusSmall, n.inputCentroidRadius, n.inputCentroidRadius),
      .localizerGamma = n.inputCentroidGamma * bySize(1, 0.75, 1),
      .localizerClip = bySize(0.1, 0.1, 0.05),

      .repairRadius = n.inputRadiusRepair * bySize(0.75, 0.9, 1),
      .repairFalloff = n.inputFalloffRepair + bySize(0.2, 0.3, 0),

      .repairPercentile = n.inputRepairPercentile * bySize(0.9, 0.9, 1),
      .repairPercent = bySize(n.inputRepairPercent * 0.2, n.inputRepairPercent * 0.95, n.inputRepairPercent - 0.02),
      .clipMinimum = n.inputClipMin * bySize(0.75, 0.55, 1),
      .minimumDensity = n.inputAbortDensityLo * bySize(0.05, 0.15, 0.05),
      .specularPercentile = bySize(0, n.inputSpecular, n.inputSpecular),
      .specularMinimum = bySize(0, 0, n.inputSpecMin),

      .circularity = n.inputCircularity * bySize(0.25, between(0.4, 0.75), 1),
      .skinThreshold = bySize(1, n.inputSkinThresholdMed, n.inputSkinThreshold),

      .guideGamma = bySize(1, 0.4, 2.5),
      .refilterRange = bySize(1, 5, 1.5),
      .refilterSpace = bySize(1, 1.5, 1),

      .noiseAmount = n.inputRepairDither * bySize(0.3, 0.3, 0.5),
      .chroma = n.inputRepairChroma * bySize(0, 0.75, 1),
      .brightness = bySize(0.75 * n.inputRepairDarken, std::min(1.0, 2.0 * n.inputRepairDarken), n.inputRepairDarken),
      .whiteCutoff = (glintMode ? 4 : n.inputWhiteCutoff) * bySize(1, 1, 0.5),

      .centerHighlight = bySize(0.2 * n.inputSpecular, 0, 0),
      .highlightIntensity = n.inputSpecIntensity * bySize(0.75, 1, 1),
      .glintMode = glintMode,
  };
#undef VL_BY_SIZE
}

}  // namespace VL::RedEye
