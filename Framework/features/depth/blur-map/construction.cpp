/*
 * Builds a blur map from a shift map by chaining filters, with most of their numbers looked up in
 * the tuning. In each version, lensModelParams() derives parameters from shifts, lensModelApply()
 * turns shifts into blur with them, and corrections around faces follow if there are any. Version
 * 2 smooths the shifts first and uses them for both steps. Versions 3 and 4 take the parameters
 * from the raw shift map, as the refinement that comes next may need them. Version 3 can end with
 * a fusion with the matte, version 4 with one filter for face, person and hair.
 */
#include "depth/blur-map/construction.h"

#include <cctype>
#include <cmath>

#include "core/log.h"
#include "depth/maps.h"
#include "depth/tuning/tuning.h"
#include "filters/filter-kit.h"

namespace {

using Lookup = float (*)(std::string_view, const Ref<BWDictionary>&);

// Most inputs are named after their value in the tuning: "inputFaces" and "capMultip" give "inputFacesCapMultip".
void addValues(BWDictionary& inputs, const std::string& prefix, Lookup lookup, const Ref<BWDictionary>& tuning,
               std::initializer_list<std::string_view> keys) {
  // The tuning is asked for the key as it is; only the name of the input gets the prefix and the
  // capital. A key must not be empty, since its first character is read.
  for (const std::string_view key : keys)
    inputs.set(prefix + static_cast<char>(std::toupper(key[0])) + std::string(key.substr(1)), lookup(key, tuning));
}

// One point becomes two inputs: "inputFacesChin" gives "inputFacesChinX" and "inputFacesChinY".
void addLandmark(BWDictionary& inputs, const std::string& key, const Landmark& landmark) {
  inputs.set(key + "X", landmark.x);
  inputs.set(key + "Y", landmark.y);
}

// The coordinates keep the unit in which the caller made the faces, pixels or fractions of the
// image. The dictionary is new on each call, so callers can add their own inputs to it.
Ref<BWDictionary> faceInputs(const Faces& faces) {
  const auto inputs = make<BWDictionary>();
  addLandmark(*inputs, "inputFacesLeftEye", faces.leftEye);
  addLandmark(*inputs, "inputFacesRightEye", faces.rightEye);
  addLandmark(*inputs, "inputFacesCenter", faces.center);
  addLandmark(*inputs, "inputFacesChin", faces.chin);
  return inputs;
}

// Packs three values of the tuning into one vector, in the order lower alpha, upper alpha, most
// blur. The name "additive" reads "additiveLowerAlpha", "additiveUpperAlpha" and
// "additiveMaxBlur".
Ref<VLVector> rampOf(Lookup lookup, const std::string& name, const Ref<BWDictionary>& tuning) {
  return vec(lookup(name + "LowerAlpha", tuning), lookup(name + "UpperAlpha", tuning),
             lookup(name + "MaxBlur", tuning));
}

}  // namespace

// Parameters and blur come from the same smoothed shifts. Neither the photo nor the matte plays a
// part here.
Ref<VLImage> BlurMapConstruction::blurMapV2() const {
  const auto shifts = smoothShiftMapV2();
  return faceMaskApply(lensModelApply(lensModelParams(shifts), shifts));
}

Ref<VLImage> BlurMapConstruction::blurMapV3() const {
  // Has to come before the refinement, which gets the lens model as an argument. The parameters
  // thus describe the raw shifts, while the blur is computed from the refined ones.
  const auto lensModel = lensModelParams(shiftmap);
  const auto blurMap = faceMaskApply(lensModelApply(lensModel, refineShiftMapV3(photo, lensModel)));
  // The fusion needs the matte. Without one, or with the fusion switched off, the map with its
  // face corrections is the result.
  if (!matte || VL_DISABLE_SEGMENTATION_FUSION()) return blurMap;
  return blurMap->imageByApplyingFilter("VLSegmentationFusion",
                                        {{"inputMatteImage", resizedTo(matte, sizeOf(blurMap))},
                                         {"inputTuningParameters", tuning},
                                         {"inputAddBlur", rampOf(SDOFFusionValue, "additive", tuning)},
                                         {"inputRemoveBlur", rampOf(SDOFFusionValue, "subtractive", tuning)},
                                         {"inputApertureScaling", apertureScaling(tuning, aperture)}});
}

// Differs from version 3 in its guide, a darkened photo, and in its last step, which joins the
// corrections for faces with those for person and hair.
Ref<VLImage> BlurMapConstruction::blurMapV4() const {
  constexpr float kGuideGain = 0.35f;
  // Each colour is multiplied by the gain without mixing channels: a red of 0.8 becomes 0.28.
  const auto guide = photo->imageByApplyingFilter("VLColorMatrix", {{"inputRVector", vec(kGuideGain, 0, 0, 0)},
                                                                    {"inputGVector", vec(0, kGuideGain, 0, 0)},
                                                                    {"inputBVector", vec(0, 0, kGuideGain, 0)}});
  const auto lensModel = lensModelParams(shiftmap);
  const auto blurMap = lensModelApply(lensModel, refineShiftMapV3(guide, lensModel));
  // Without a face the person and hair corrections are left out as well, since modified() does all
  // of them in one filter.
  return blurMap && needToRunFaceMask() ? modified(blurMap) : blurMap;
}

// Refinement of the shift map.

Ref<VLImage> BlurMapConstruction::upsampledShiftMap() const {
  // The aim is half the original's size. For an original of 4032 x 3024 and a shift map of 768 x
  // 576, the target is 2016 x 1512 and both factors are 2.625.
  const LXRect target{0, 0, originalSize.width / 2, originalSize.height / 2};
  const auto sx = static_cast<float>(target.width / shiftmap->extent().width),
             sy = static_cast<float>(target.height / shiftmap->extent().height);
  // The map is returned as it is only if neither side has to grow. If one does, both sides are
  // scaled to the target.
  if (sx <= 1 && sy <= 1) return shiftmap;
  // Clamping repeats the edge pixels outwards, so that the bicubic filter doesn't mix in
  // transparent ones at the border. It also makes the image endless, hence the crop. The scale
  // applies to the height, and the aspect ratio corrects the width: factors of 3 across and 2 down
  // give a scale of 2 and a ratio of 1.5.
  return shiftmap->imageByClampingToExtent()
      ->imageByApplyingFilter("VLBicubicScaleTransform",
                              {{"inputScale", sy}, {"inputAspectRatio", sx / sy}, {"inputB", 0.0}, {"inputC", 0.5}})
      ->imageByCroppingToRect(LXRectIntegral(target));
}

// The smoothing runs after the enlargement, so the tuning's number of iterations applies to pixels
// of the enlarged map.
Ref<VLImage> BlurMapConstruction::smoothShiftMapV2() const {
  return upsampledShiftMap()->imageByApplyingFilter(
      "VLDisparitySmoothing", {{"inputNumIterations", SDOFDisparitySmoothingParameterValue("nIterations", tuning)}});
}

// Refines the shifts along the main image in one of two ways, chosen by the tuning and by whether
// there is a matte. The lens model is used only in the second way, to find the plane of focus.
Ref<VLImage> BlurMapConstruction::refineShiftMapV3(const Ref<VLImage>& mainImage, const Ref<VLImage>& lensModel) const {
  const int configuration = truncated(SDOFDisparityRefinementParameterValue("Version", tuning));
  // A version of 5 or more is logged, and then handled like any other that isn't 0.
  if (configuration >= 5)
    vl_logger_api().log(BWLog::Error, "Unsupported disparity refinement configuration = %d", configuration);
  // The matte may be null in this branch, as the lack of one also leads here. The matting solver
  // below is reached only with a matte, which it takes as its predicate.
  if (configuration == 0 || !matte)
    return shiftmap->imageByApplyingFilter("VLDisparityRefinementV3", {{"inputMainImage", mainImage},
                                                                       {"inputMatteImage", matte},
                                                                       {"inputScale", scale},
                                                                       {"inputTuningParameters", tuning}});
  return focalPlane(lensModel)->imageByApplyingFilter("VLMattingSolver", {{"inputMainImage", mainImage},
                                                                          {"inputPredicateImage", matte},
                                                                          {"inputRadius", 2.0f},
                                                                          {"inputSubsampling", 8.0f},
                                                                          {"inputEPS", 0.0001f},
                                                                          {"inputNumIterations", 50u}});
}

// Draws the person's shifts towards the plane of focus.
Ref<VLImage> BlurMapConstruction::focalPlane(const Ref<VLImage>& lensModel) const {
  // These inputs are common to both forms of the filter. Each form then gets its own way of
  // finding the focus: the native one from the lens model, the other from a rectangle and a
  // percentile.
  const Ref<BWDictionary> inputs = {{"inputMatteImage", matte}, {"inputAlphaThreshold", 0.9f}, {"inputAmplitude", 1.2f},
                                    {"inputExponent", 2.0f},    {"inputGamma", 0.4f},          {"inputMinFactor", 0.1f},
                                    {"inputMaxFactor", 1.0f}};
  if (VL_NATIVE_FOCAL_PLANE()) {
    inputs->set("inputLensModelCalculatorImage", lensModel);
  } else {
    // Turns the rectangle upside down within a height of 1, which needs the focus in fractions of
    // the image. With y = 0.2 and a height of 0.3, the new y is 1 - 0.2 - 0.3 = 0.5. x and the
    // size stay.
    const LXRect fromTheTop{focus.x, 1 - focus.y - focus.height, focus.width, focus.height};
    inputs->addEntriesFrom(*BWDictionary::of({{"inputFocusRect", fromTheTop}, {"inputZeroShiftPercentile", 0.75f}}));
  }
  // The choice of the filter has to agree with the inputs set above, so it asks the same switch.
  if (const auto drawn =
          shiftmap->imageByApplyingFilter(VL_NATIVE_FOCAL_PLANE() ? "VLFocalPlaneNative" : "VLFocalPlane", inputs))
    return drawn;
  // A missing result isn't fatal: the caller goes on to the matting solver with the shifts as they
  // were.
  vl_logger_api().log(BWLog::Error, "Unable to run VLFocalPlane");
  return shiftmap;
}

// The lens model, which turns shifts into blur.

Ref<VLImage> BlurMapConstruction::lensModelParams(const Ref<VLImage>& shifts) const {
  // The smallest and largest shift are taken over the whole extent of the same image, so they
  // always fit the shifts given here. The result is itself an image, which lensModelApply() and
  // the refinement pass on to other filters.
  return shifts->imageByApplyingFilter(
      "VLLensModelCalculator",
      {{"inputMinMaxImage", shifts->imageByApplyingFilter("VLAreaMinMaxRed", {{"inputExtent", shifts->extent()}})},
       {"inputOriginalSize", vec(originalSize.width, originalSize.height)},
       {"inputFocusRect", focus},
       {"inputSimulatedAperture", aperture},
       {"inputIntrinsicMatrixFocalLength", focalLength},
       {"inputTuningParameters", tuning}});
}

Ref<VLImage> BlurMapConstruction::lensModelApply(const Ref<VLImage>& lensModel, const Ref<VLImage>& shifts) {
  // The parameters are clamped so that a read outside their own small extent gives an edge pixel
  // instead of nothing.
  return shifts->imageByApplyingFilter("VLLensModelApply",
                                       {{"inputLensModelParams", lensModel->imageByClampingToExtent()}});
}

// Corrections of the blur map around faces.

bool BlurMapConstruction::needToRunFaceMask() const {
  // A coordinate of -1 means that there is no landmark. One coordinate that differs from it by
  // more than 0.01, in any of the four lists, is enough: -1 and -1.005 don't count, 0.42 does. The
  // tolerance allows for rounding, and empty lists count as no face.
  for (const auto& pairs : {leftEyes, rightEyes, midPoints, chins})
    for (size_t i = 0; i < pairs->count(); ++i)
      if (std::abs(pairs->valueAtIndex(i) + 1) > 0.01) return true;
  return false;
}

// The size sets the unit of the landmarks: that of the blur map gives pixels, and 1 x 1 leaves
// fractions of the image. The order must be that of the members of Faces, where the middle of the
// face is the center.
Faces BlurMapConstruction::faces(LXSize size) const {
  return {Landmark::fromPairs(leftEyes, size), Landmark::fromPairs(rightEyes, size),
          Landmark::fromPairs(midPoints, size), Landmark::fromPairs(chins, size)};
}

// The flag has to suit the filter that will read the result: faceMaskApply() works in pixels and
// passes false, faceMaskDelta() works in fractions and passes true.
Ref<VLImage> BlurMapConstruction::faceMaskParams(const Ref<VLImage>& blurMap, bool useNormalizedCoords) const {
  const auto inputs = faceInputs(faces(useNormalizedCoords ? LXSize{1, 1} : sizeOf(blurMap)));
  // This value comes from the rendering part of the tuning and becomes "inputMaxBlur". Those of
  // the face mask get the longer prefix, so "maxBlurOnEyes" becomes "inputFacesMaxBlurOnEyes".
  addValues(*inputs, "input", SDOFRenderingValue, tuning, {"maxBlur"});
  addValues(*inputs, "inputFaces", SDOFFaceMaskValue, tuning,
            {"maxBlurOnEyes", "maxBlurDistFromFocus", "eyeToEyebrowRatio", "linearBlurGrowthM", "linearBlurGrowthC",
             "distToBlurScaling", "capMultip", "gainMultip"});
  inputs->set("inputApertureScaling", apertureScaling(tuning, aperture));
  inputs->set("inputTuningParameters", tuning);
  inputs->set(kVLInputVersionKey, renderingVersion(tuning));
  return blurMap->imageByApplyingFilter("VLFaceMaskCalculator", inputs);
}

Ref<VLImage> BlurMapConstruction::faceMaskApply(const Ref<VLImage>& blurMap) const {
  // Without this, the -1 of missing landmarks would be taken for positions.
  if (!needToRunFaceMask()) return blurMap;
  const Ref<BWDictionary> inputs = {{"inputParameterImage", faceMaskParams(blurMap, false)},
                                    {"inputTuningParameters", tuning}};
  const Faces inPixels = faces(sizeOf(blurMap));
  // Only the center and the chin are given directly. The eyes have their effect through the
  // parameter image, for which faceMaskParams() gets all four landmarks.
  addLandmark(*inputs, "inputFacesCenter", inPixels.center);
  addLandmark(*inputs, "inputFacesChin", inPixels.chin);
  return blurMap->imageByApplyingFilter("VLFaceMaskApply", inputs);
}

// Has two results: the image of changes to the blur, and a distance, which it writes to
// distanceToAdd. modified() passes both on.
Ref<VLImage> BlurMapConstruction::faceMaskDelta(const Ref<VLImage>& blurMap, float& distanceToAdd) const {
  const auto value = [&](const char* key) { return SDOFBlurMapRefinementValue(key, tuning); };
  // The landmarks are fractions here, as in the parameter image below, and the size in pixels goes
  // along as an input of its own.
  const auto inputs = faceInputs(faces({1, 1}));
  inputs->addEntriesFrom(*BWDictionary::of({{"inputParameterImage", faceMaskParams(blurMap, true)},
                                            {"inputImageSize", vec(blurMap->extent().width, blurMap->extent().height)},
                                            {"inputAdditiveMaxBlur", value("faceMaskAdditiveMaxBlur")},
                                            {"inputSubtractiveMaxBlur", value("faceMaskSubtractiveMaxBlur")},
                                            {"inputApertureScaling", apertureScaling(tuning, aperture)},
                                            {"inputTuningParameters", tuning},
                                            {"inputFocusRect", focus}}));
  // The tuning's "distanceAdd" goes in as "inputDistanceAdd"; the filter's "distanceToAdd", read
  // below, is a separate value that comes out.
  addValues(*inputs, "input", SDOFBlurMapRefinementValue, tuning,
            {"distanceAdd", "maxBlur", "subjectDistanceScalingFactor", "subjectDistanceOffset"});
  addValues(*inputs, "inputSubjectDistance", SDOFBlurMapRefinementValue, tuning,
            {"minimumFocusDistance", "maximumFocusDistance"});
  // The filter is made by name, rather than applied to an image, because the number has to be read
  // from the same object as the image.
  const auto delta = VLFilter::filterWithName("VLFaceMaskDelta", inputs);
  distanceToAdd = delta->valueForKey("distanceToAdd")->floatValue();
  return delta->outputImage();
}

// Applies the corrections for face, person and hair in a single filter. Called only if there is a
// blur map and at least one landmark.
Ref<VLImage> BlurMapConstruction::modified(const Ref<VLImage>& blurMap) const {
  const LXSize size = sizeOf(blurMap);
  float distanceToAdd = 0;
  // Must run before the inputs are put together, because it sets distanceToAdd, which is copied
  // into them.
  const auto delta = faceMaskDelta(blurMap, distanceToAdd);
  const auto value = [&](const char* key) { return SDOFBlurMapRefinementValue(key, tuning); };
  // Both mattes are brought to the size of the blur map. The distances for person and hair are
  // multiplied by the scale here, while "inputScale" itself stays 1: a distance of 4 at a scale of
  // 0.5 goes in as 2. The number of faces whose eyes are protected is limited to kMostFaces.
  const Ref<BWDictionary> inputs = {
      {"inputFaceMaskDeltaImage", delta},
      {"inputPersonAlpha", resizedTo(matte, size)},
      {"inputHairAlpha", resizedTo(hair, size)},
      {"inputScale", 1},
      {"inputDistanceAdd", distanceToAdd},
      {"inputApertureScaling", apertureScaling(tuning, aperture)},
      {"inputPersonDistance", value("personDistance") * scale->floatValue()},
      {"inputPersonAdditive", rampOf(SDOFFusionValue, "additive", tuning)},
      {"inputPersonSubtractive", rampOf(SDOFFusionValue, "subtractive", tuning)},
      {"inputHairDistance", value("hairDistance") * scale->floatValue()},
      {"inputHairAdditive", rampOf(SDOFBlurMapRefinementValue, "hairAdditive", tuning)},
      {"inputHairSubtractive", rampOf(SDOFBlurMapRefinementValue, "hairSubtractive", tuning)},
      {"inputEyeProtectionMaxFaces", countOf(value("eyeProtectionMaxFaces"), kMostFaces)}};
  addValues(*inputs, "input", SDOFBlurMapRefinementValue, tuning,
            {"relativeApertureScalingStrength",
             "smoothstepMin",
             "smoothstepMax",
             "maxBlur",
             "personThreshold",
             "personMaxBlur",
             "hairThreshold",
             "hairMaxBlur",
             "protectBodyStrength",
             "eyeProtectionFaceWeightsSmoothStepMin",
             "eyeProtectionFaceWeightsSmoothStepMax",
             "eyeProtectionOvalDimsDistanceScale",
             "eyeProtectionOvalDimsDistanceOffset",
             "eyeProtectionOvalDimsRadiusHorizontal",
             "eyeProtectionOvalDimsRadiusVertical",
             "eyeProtectionOvalFallOffSmoothStepMin",
             "eyeProtectionOvalFallOffSmoothStepMax",
             "eyeProtectionPersonMaskSmoothStepMin",
             "eyeProtectionPersonMaskSmoothStepMax",
             "eyeProtectionPreventStrength",
             "eyeProtectionSubtractiveMaxBlur",
             "eyeProtectionSubtractiveApertureScaling"});
  // The landmarks are in pixels of the blur map this time, unlike those for the delta. The input
  // names differ from the ones in faceInputs(), so they are added one by one, and the chin isn't
  // used.
  const Faces inPixels = faces(size);
  addLandmark(*inputs, "inputLeftEye", inPixels.leftEye);
  addLandmark(*inputs, "inputRightEye", inPixels.rightEye);
  addLandmark(*inputs, "inputFaceMidPoint", inPixels.center);
  return blurMap->imageByApplyingFilter("VLModifyBlurmap", inputs);
}
