// The numbers that steer the two-image repair. The filter has an input for each, and a session's tuning a value.
#pragma once

// The key; the default tuning's value; those of tunings 3, 4 and 5, where they have their own; what it is for.
// clang-format off
#define VL_RED_EYE_REPAIR_NUMBERS(X) \
  /* The whole. */ \
  X(inputScale, 1, 2.0, , , "A factor on the eye's length, for choosing among the three sizes.") \
  X(inputRepairSource, 1, , , , "0 looks for red in the primary, all else in the secondary.") \
  X(inputShowMask, 0, , , , "From 1 to 16, shows a stage of the repair in place of its result.") \
  /* Redness. */ \
  X(inputDetectWhite, 0.1, 0.3, , , "How much brightness counts as red in large eyes.") \
  X(inputDetectRed, 0.75, 0.8, , , "How much strong colour counts there.") \
  X(inputMidSpectrumWhiteOffsetsX, 0.0, , 0.1, 0.2, "The same for the smallest of the medium eyes, less 0.3.") \
  X(inputMidSpectrumWhiteOffsetsY, 0.0, , 0.2, 0.1, "And for the largest of them.") \
  X(inputClosingDilation, 0.05, 0.0, , , "Fills gaps in the redness, in tenths of the long axis.") \
  /* The centre. */ \
  X(inputSpecularCutoff, 0.2, , , 0.1, "Brighter glints don't count in the search for the pupil.") \
  X(inputCentroidIterations, 0, , , , "A fifth of the number of discs that refine the centre.") \
  X(inputCentroidGamma, 5.5, 5, , , "The power of the redness that weighs a pixel.") \
  X(inputCentroidRadius, 0.5, 0.4, , 0.48, "A factor on the window in which the pupil is sought.") \
  X(inputCentroidRadiusSmall, 0.5, , 0.8, , "The same for small eyes.") \
  X(inputSearchLong, 1.0, , , 0.75, "That window's length.") \
  X(inputSearchShort, 0.5, , , 0.5, "Its width.") \
  /* Responses. */ \
  X(inputRadiusRepair, 0.4, 0.5, , , "The length of the window in which red is repaired.") \
  X(inputFalloffRepair, -0.1, , , , "How much of it is fully on.") \
  X(inputRadiusSpecular, 0.5, , , , "The size of the disc in which a highlight is sought.") \
  X(inputFalloffSpecular, 0.2, , , , "How much of it is fully on.") \
  X(inputCenterSpecRad, 0.6, 0.7, , , "The size of a second disc, around the given centre.") \
  /* Judging. */ \
  X(inputRepairPercentile, 0.95, , , , "The percentile of the redness from which a pupil's level is taken.") \
  X(inputRepairPercent, 0.25, , , , "A factor on that level.") \
  X(inputClipMin, 0.1, , , 0.05, "The least that it may be.") \
  X(inputInterPeakMin, 0.04, , , 0.0, "How far it must be above the first quartile.") \
  X(inputSpecular, 0.9, 0.0, , 0.97, "The percentile of a highlight's level; in small eyes, its size.") \
  X(inputSpecMin, 0.1, 0.005, , , "The least that this level may be.") \
  X(inputSpecArea, 0.025, 0.05, , 0.05, "The largest highlight, in tenths of the eye's rectangle.") \
  X(inputSpecAreaScale, 0, 0.125, , , "Above 0, highlights are always discs.") \
  X(inputAbortDensityLo, 0.003, , , 0.3, "How much of a disc around the centre must be red.") \
  X(inputAbortDensityDiff, 0.9, , , 90.0, "And how much may be.") \
  X(inputFalloffDensity, 0.25, , , , "That disc's radius.") \
  X(inputMinInterDispersion, 0.05, , , 0.0, "The least contrast of the redness around a centre.") \
  X(inputMaxInterDispersion, 0.45, 0.65, , 45.0, "How much the contrasts of the two eyes may differ.") \
  X(inputMinMaskDiff, 0.14, , , 0.0, "By how much the redness in a mask must stand out.") \
  X(inputIntersect, 0.005, 0.002, 0.025, 0.001, "How much of a rectangle the masks of the two eyes must share.") \
  /* The mask. */ \
  X(inputClosingErosion, 0.1, 0.2, , , "Removes specks from a mask, in tenths of the long axis.") \
  X(inputCircularity, 0.26, , , 0.0, "How round a mask must be.") \
  X(inputFlooding, 0.8, , , 0.9199999999999999, "The radius of the largest pupil, in short axes.") \
  X(inputSplat, 1, , , , "A factor on the disc that is added around the centre.") \
  X(inputGamma, 0.25, , , , "The power to which a mask is raised.") \
  X(inputCutoff, 0.2, , , , "From this value on a mask is fully on.") \
  X(inputFeathering, 0.3, , , , "How soft a mask's edge is.") \
  X(inputRefilterSpace, 0.1, 0.15, , , "The reach of the smoothing that keeps edges, in long axes.") \
  X(inputRefilterRange, 0.1, 0.03, , , "Ten times the contrast that is an edge to it.") \
  X(inputFSmooth, 0.3, 0.4, , , "How much a mask grows after that.") \
  X(inputSkinThreshold, 0.25, 0.2, , 1, "How far a large pupil's colour must be from that around it; 1 doesn't ask.") \
  X(inputSkinThresholdMed, 1.0, , 0.08, 1, "The same for medium eyes.") \
  X(inputScleraThreshold, 0.0, , 0.25, , "What is bright and less red than this is the eye's white.") \
  /* Colour. */ \
  X(inputTargetClosing, 0, 6, , , "The radius by which dark spreads before it becomes the pupil's gray.") \
  X(inputRepairDither, 1.5, 0.75, , , "The grain of a repaired pupil.") \
  X(inputRepairDarken, 0.2, 0.4, , , "Its brightness.") \
  X(inputRepairChroma, 1.0, 0.4, , , "How far it takes on the mean colour of the eye.") \
  X(inputWhiteCutoff, 1, 1.4, , , "The luminance from which pixels keep their brightness.") \
  X(inputRecover, 0, , , , "How far highlights are first lowered to those of the primary.") \
  X(inputSpecMax, 0.0, 0.1, , , "Fills gaps in a highlight, in halves of the long axis.") \
  X(inputSpecIntensity, 2, 4, , 5.0, "The brightness of the highlight.") \
  X(inputGlintThreshold, 0.0, 0.0, , , "Above 0, the highlight is what was whiter than this in the primary.") \
  /* Segments: where red is sought, where it may be masked, and what is skin. */ \
  X(inputDetectionThresholdIrisSmall, 0.005, , , , nullptr) \
  X(inputDetectionThresholdIrisMedium, 0.01, , , , nullptr) \
  X(inputDetectionThresholdIrisLarge, 0.01, , , , nullptr) \
  X(inputDetectionThresholdScleraSmall, 0.5, , , , nullptr) \
  X(inputDetectionThresholdScleraMedium, 0.5, , , , nullptr) \
  X(inputDetectionThresholdScleraLarge, 0.5, , , , nullptr) \
  X(inputDetectionThresholdSkinSmall, 0.8, , , , nullptr) \
  X(inputDetectionThresholdSkinMedium, 0.9, , , , nullptr) \
  X(inputDetectionThresholdSkinLarge, 0.9, , , , nullptr) \
  X(inputScleraProtectionThresholdIrisSmall, 0.005, , , , nullptr) \
  X(inputScleraProtectionThresholdIrisMedium, 0.05, , , , nullptr) \
  X(inputScleraProtectionThresholdIrisLarge, 0.2, , , , nullptr) \
  X(inputScleraProtectionThresholdScleraSmall, 0.5, , , , nullptr) \
  X(inputScleraProtectionThresholdScleraMedium, 0.5, , , , nullptr) \
  X(inputScleraProtectionThresholdScleraLarge, 0.1, , , , nullptr) \
  X(inputScleraProtectionThresholdSkinSmall, 0.8, , , , nullptr) \
  X(inputScleraProtectionThresholdSkinMedium, 0.9, , , , nullptr) \
  X(inputScleraProtectionThresholdSkinLarge, 0.9, , , , nullptr) \
  X(inputSkinProtectionThresholdSmall, 0.8, , , , nullptr) \
  X(inputSkinProtectionThresholdMedium, 0.3, , , , nullptr) \
  X(inputSkinProtectionThresholdLarge, 0.0, , , , nullptr) \
  /* Tunings name these too. */ \
  X(inputOrientationHint, 0.0, , , , "Changes nothing.") \
  X(inputOrientationScale, 5.0, , , , "Changes nothing.") \
  X(inputParam, 0.5, , , , "Changes nothing.") \
  X(inputParam2, 0.5, , , , "Changes nothing.") \
  X(inputParam3, 0.5, , , , "Changes nothing.") \
  X(inputParam4, 0.5, , , , "Changes nothing.") \
  X(inputRadiusDensity, 0.5, , , 50.0, "Changes nothing.")
// clang-format on

namespace VL::RedEye {

// Holds one float for each row of the table, in the order of the rows. A new row thus adds a
// member here, an input to the filter and the line that copies one to the other, with no further
// edit. Members start at 0, not at the default tuning's value, so whoever fills this must set each
// number: a RepairNumbers left as it is has an inputScale of 0, where the default tuning has 1.
struct RepairNumbers {
// Takes the key and swallows the rest of the row. Columns may be empty: the row of inputScale has
// 1 for the default tuning, 2.0 for tuning 3 and nothing for 4 and 5. A macro that does use those
// columns must cope with an empty argument, which would otherwise leave a hole in the expression
// it builds. Values are written as doubles but stored as floats, so 0.1 is kept only approximately
// and shouldn't be compared for equality with the double.
#define VL_MEMBER(key, ...) float key = 0;
  // The backslashes join the whole table into one logical line. Notes between its rows must
  // therefore be block comments, as a line comment would swallow all the rows after it, and each
  // row but the last must end in a backslash with nothing behind it. The keys that end in Small,
  // Medium and Large are put together from a common stem in repairParameters(), so the three of a
  // group have to be renamed or removed together with their use there.
  VL_RED_EYE_REPAIR_NUMBERS(VL_MEMBER)
#undef VL_MEMBER
};

}  // namespace VL::RedEye
