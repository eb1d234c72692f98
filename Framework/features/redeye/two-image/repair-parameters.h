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

  float whiteness, spectrum, dilationClosing;  // for the map of redness
  // For the map of glints, which must not attract the pupil's centre.
  float specularCutoff, glintTuning, specularGamma;
  float localizerRadius, localizerGamma, localizerClip;  // for the search for the pupil's centre
  float repairRadius, repairFalloff;                     // for the window around the pupil's centre
  float repairPercentile, repairPercent, clipMinimum, minimumDensity, specularPercentile, specularMinimum;
  float circularity, skinThreshold;
  float guideGamma, refilterRange, refilterSpace;  // the last two multiply the numbers of the same names
  float noiseAmount, chroma, brightness, whiteCutoff;
  float centerHighlight, highlightIntensity;
  bool glintMode;  // whether the highlight is taken from the primary
};

// `length` is the longer one of the two long axes, which run from the middle of an eye to its corner.
RepairParameters repairParameters(const RepairNumbers&, float length);

}  // namespace VL::RedEye
