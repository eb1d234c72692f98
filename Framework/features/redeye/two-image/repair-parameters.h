// The parameters of the two-image repair for eyes of one size, worked out from its numbers.
#pragma once
#include "redeye/masks/eye-size.h"
#include "redeye/two-image/repair-numbers.h"

namespace VL::RedEye {

// A pixel is iris if its probability of iris reaches the first threshold, and the others stay below theirs.
struct SegmentThresholds {
  float iris, sclera, skin;
};

struct RepairParameters {
  RedEyeSize size;
  SegmentThresholds detection, scleraProtection;
  float skinProtection;

  float whiteness, spectrum, dilationClosing;            // the redness
  float specularCutoff, glintTuning, specularGamma;      // glints, which must not attract the centre
  float localizerRadius, localizerGamma, localizerClip;  // the centre
  float repairRadius, repairFalloff;                     // the window around it
  float repairPercentile, repairPercent, clipMinimum, minimumDensity, specularPercentile, specularMinimum;
  float circularity, skinThreshold;
  float guideGamma, refilterRange, refilterSpace;  // the last two are factors
  float noiseAmount, chroma, brightness, whiteCutoff;
  float centerHighlight, highlightIntensity;
  bool glintMode;  // the highlight comes from the primary
};

// `length` is the longer one of the two long axes, which run from the middle of an eye to its corner.
RepairParameters repairParameters(const RepairNumbers&, float length);

}  // namespace VL::RedEye
