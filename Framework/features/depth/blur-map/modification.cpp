/*
 * Corrects a blur map in one last kernel that is fed by two side branches. One branch, allDeltas,
 * turns the person and hair mattes into changes of blur through the filters of matte-deltas.cpp,
 * which it finds by name, and merges them with the face mask's delta. The other, eyeOvals, reads
 * the blur map around the facial landmarks and writes a tiny table about the eyes to protect. The
 * output method brings the mattes to the map's scale before either is used, and gives null if a
 * branch does.
 */
#include "depth/blur-map/face-mask.vlkl.h"
#include "depth/faces.h"
#include "depth/ramp.h"
#include "depth/stage-image.h"
#include "depth/tuning/tuning.h"

namespace {

// The extent of the table that eyeOvals renders: seven pixels in one row, holding data and not a
// picture. The same rectangle is requested when the table is read, so the two uses must change
// together, along with the kernels.
constexpr LXRect kOvals{0, 0, 7, 1};

// The nine weights add up to 4 * 0.0625 + 4 * 0.125 + 0.25 = 1, so flat parts of the matte keep
// their value and only edges soften. Clamping keeps the border from fading into transparency, and
// the crop restores the finite extent.
Ref<VLImage> softened(const Ref<VLImage>& matte) {
  return matte->imageByClampingToExtent()
      ->imageByApplyingFilter("VLConvolution3X3",
                              {{"inputWeights", vec(0.0625, 0.125, 0.0625, 0.125, 0.25, 0.125, 0.0625, 0.125, 0.0625)}})
      ->imageByCroppingToRect(matte->extent());
}

// Strengths outside 0 to 1 are limited, because they are used to go from no scaling to scaling in
// full proportion to the aperture.
double strengthOf(const Ref<BWNumber>& input) { return within(input->doubleValue(), 0, 1); }

Ramp between(const Ref<BWNumber>& from, const Ref<BWNumber>& to) { return {from->floatValue(), to->floatValue()}; }

class VLModifyBlurmap final : public VLFilter {
  VL_FILTER(VLModifyBlurmap, VLFilter, "13", "10.15", {ColorAdjustment, StillImage, BuiltIn, TavrinPrivate},
            "Corrects a blur map by where the person, the hair, the faces and the eyes are.")
  VL_INPUT(VLImage, inputImage, .about = "The blur map.");
  VL_INPUT(VLImage, inputPersonAlpha);
  VL_INPUT(VLImage, inputHairAlpha);
  VL_INPUT(VLImage, inputFaceMaskDeltaImage, .about = "What VLFaceMaskDelta made.");
  VL_INPUT(BWNumber, inputScale, .about = "From the mattes to the blur map.");
  VL_INPUT(BWNumber, inputDistanceAdd, .about = "By how much disparity what is beside the person is moved away.");
  VL_INPUT(BWNumber, inputSmoothstepMin, .about = "Between this blur and the next, additions set in.");
  VL_INPUT(BWNumber, inputSmoothstepMax);
  VL_INPUT(BWNumber, inputMaxBlur, .about = "The limit of the result, as a part of the largest radius.");
  VL_INPUT(BWNumber, inputApertureScaling);
  VL_INPUT(BWNumber, inputRelativeApertureScalingStrength,
           .about = "How far the changes grow with the aperture: 0 for not at all, 1 for in proportion.");
  VL_INPUT(BWNumber, inputPersonDistance, .about = "Over how many pixels the added blur fades within the person.");
  VL_INPUT(BWNumber, inputPersonThreshold);
  VL_INPUT(VLVector, inputPersonAdditive, .about = "As VLFusionDelta takes it, like the next.");
  VL_INPUT(VLVector, inputPersonSubtractive);
  VL_INPUT(BWNumber, inputPersonMaxBlur, .about = "With 0 the person changes nothing.");
  VL_INPUT(BWNumber, inputHairDistance);
  VL_INPUT(BWNumber, inputHairThreshold);
  VL_INPUT(VLVector, inputHairAdditive);
  VL_INPUT(VLVector, inputHairSubtractive);
  VL_INPUT(BWNumber, inputHairMaxBlur, .about = "With 0 the hair changes nothing.");
  VL_INPUT(BWNumber, inputProtectBodyStrength);
  VL_INPUT(VLVector, inputLeftEyeX, .about = "A number for each face, in pixels, or -1.");
  VL_INPUT(VLVector, inputLeftEyeY);
  VL_INPUT(VLVector, inputRightEyeX);
  VL_INPUT(VLVector, inputRightEyeY);
  VL_INPUT(VLVector, inputFaceMidPointX);
  VL_INPUT(VLVector, inputFaceMidPointY);
  VL_INPUT(BWNumber, inputEyeProtectionMaxFaces);
  VL_INPUT(BWNumber, inputEyeProtectionFaceWeightsSmoothStepMin,
           .about = "Between this blur and the next, a face loses its protection.");
  VL_INPUT(BWNumber, inputEyeProtectionFaceWeightsSmoothStepMax);
  VL_INPUT(BWNumber, inputEyeProtectionOvalDimsDistanceScale,
           .about = "An oval's size is this times the distance of the eyes, plus the next.");
  VL_INPUT(BWNumber, inputEyeProtectionOvalDimsDistanceOffset);
  VL_INPUT(BWNumber, inputEyeProtectionOvalDimsRadiusHorizontal, .about = "Against the oval's size.");
  VL_INPUT(BWNumber, inputEyeProtectionOvalDimsRadiusVertical);
  VL_INPUT(BWNumber, inputEyeProtectionOvalFallOffSmoothStepMin,
           .about = "Between this part of its radius and the next, an oval fades.");
  VL_INPUT(BWNumber, inputEyeProtectionOvalFallOffSmoothStepMax);
  VL_INPUT(BWNumber, inputEyeProtectionPersonMaskSmoothStepMin,
           .about = "Between this value of the matte and the next, protection sets in.");
  VL_INPUT(BWNumber, inputEyeProtectionPersonMaskSmoothStepMax);
  VL_INPUT(BWNumber, inputEyeProtectionPreventStrength, .about = "How much of an addition protected eyes are spared.");
  VL_INPUT(BWNumber, inputEyeProtectionSubtractiveMaxBlur,
           .about = "What is removed from them, as a part of the width.");
  VL_INPUT(BWNumber, inputEyeProtectionSubtractiveApertureScaling,
           .about = "How far that grows with the aperture, from 0 to 1.");

  Ref<VLImage> output() override {
    if (!inputImage) return VLImage::emptyImage();
    // A missing scale counts as 1, which means the mattes already have the size of the blur map.
    const double scale = inputScale ? inputScale->floatValue() : 1;
    const auto toMap = LXAffineTransformMakeScale(scale, scale);
    // Softening comes before scaling, so the filter covers three pixels of the matte and not three
    // of the map. The hair matte is scaled in the same way but is not softened.
    const auto person = softened(inputPersonAlpha)->imageByApplyingTransform(toMap);
    const auto ovals = eyeOvals(), deltas = allDeltas(person, inputHairAlpha->imageByApplyingTransform(toMap));
    if (!ovals || !deltas) return nullptr;

    // The removal strength goes from a factor of 1 to the full aperture scaling. With a strength
    // of 0.5 and an aperture scaling of 3 the factor handed to the kernel is 1 + 0.5 * (3 - 1) =
    // 2; with strength 0 it is 1 at any aperture.
    const double relative = strengthOf(inputRelativeApertureScalingStrength),
                 removal = strengthOf(inputEyeProtectionSubtractiveApertureScaling);
    const Ramp adding = between(inputSmoothstepMin, inputSmoothstepMax),
               matte = between(inputEyeProtectionPersonMaskSmoothStepMin, inputEyeProtectionPersonMaskSmoothStepMax),
               fading = between(inputEyeProtectionOvalFallOffSmoothStepMin, inputEyeProtectionOvalFallOffSmoothStepMax);
    // Input 1 is the table of ovals, which is needed whole for any part of the output. With the
    // output's own rectangle, a tile away from the origin would ask for pixels the table doesn't
    // have. The other inputs are read at the place that is written.
    return stageImage(
        VL::_modifyBlurmap, inputImage->extent(), [](int index, LXRect r) { return index == 1 ? kOvals : r; },
        {inputImage, ovals, deltas, orEmpty(person), vec(adding.from, adding.to, inputMaxBlur->floatValue(), relative),
         vec(matte.from, matte.to, inputEyeProtectionPreventStrength->floatValue(), relative),
         vec(1 + removal * (inputApertureScaling->floatValue() - 1), inputEyeProtectionSubtractiveMaxBlur->floatValue(),
             fading.from, fading.to)},
        kVLFormatRh);
  }

  // The mattes must already be in the map's scale, because the distances are counted in pixels of
  // the images passed in here.
  Ref<VLImage> allDeltas(const Ref<VLImage>& person, const Ref<VLImage>& hair) const {
    const float scaling = inputApertureScaling->floatValue();
    // The whole blur is a product of three values: an aperture scaling of 2, a distance of 0.1 and
    // a limit of 0.5 give 0.1. No second mask is passed, so the mapping filter takes its branch
    // for a single image.
    const auto byDistance = [&](const Ref<VLImage>& matte, const Ref<BWNumber>& distance,
                                const Ref<BWNumber>& threshold, const Ref<BWNumber>& most) {
      return matte->imageByApplyingFilter(
          "VLBlurmapRefinementDistanceDelta",
          {{"inputDistance", distance},
           {"inputThreshold", threshold},
           {"inputScalingFactor", scaling * (inputDistanceAdd->floatValue() * most->floatValue())}});
    };
    // A group that is switched off leaves its two images null. They are replaced by empty images
    // below, so that the combining kernel gets all its arguments in their places.
    Ref<VLImage> ofPerson, ofHair, besidePerson, besideHair;
    if (inputPersonMaxBlur->floatValue() > 0) {
      besidePerson = byDistance(person, inputPersonDistance, inputPersonThreshold, inputPersonMaxBlur);
      ofPerson = person->imageByApplyingFilter("VLFusionDelta", {{"inputAddBlur", inputPersonAdditive},
                                                                 {"inputRemoveBlur", inputPersonSubtractive},
                                                                 {"inputApertureScaling", scaling}});
    }
    // The person matte is used here even if the person's own changes are switched off. The ramps
    // of the hair run over the person matte, while the hair matte, as the first image, lowers
    // their effect.
    if (inputHairMaxBlur->floatValue() > 0) {
      besideHair = byDistance(hair, inputHairDistance, inputHairThreshold, inputHairMaxBlur);
      ofHair =
          hair->imageByApplyingFilter("VLFusionTwoImagesDelta", {{"inputSecondaryImage", person},
                                                                 {"inputAdditive", inputHairAdditive},
                                                                 {"inputSubtractive", inputHairSubtractive},
                                                                 {"inputApertureScaling", scaling},
                                                                 {"inputProtectStrength", inputProtectBodyStrength}});
    }
    // Arguments go by position: first the changes by matte value, hair before person, then those
    // by distance in the same order, then the face mask. Images of one kind look alike to the
    // kernel call, so a swap would go unnoticed.
    return stageImage(VL::_combineAllDeltas, inputImage->extent(),
                      {orEmpty(ofHair), orEmpty(ofPerson), orEmpty(besideHair), orEmpty(besidePerson),
                       orEmpty(inputFaceMaskDeltaImage), strengthOf(inputRelativeApertureScalingStrength), scaling},
                      kVLFormatRh);
  }

  Ref<VLImage> eyeOvals() const {
    Arguments arguments{inputImage};
    // The rectangle starts as null and not as zero, so that the origin isn't counted as one of the
    // points.
    LXRect points = LXRectNull;
    // The order of the landmarks is fixed by the kernel: left eye, right eye, middle of the face,
    // each as a vector of x and one of y. Together with the blur map in front that makes seven
    // arguments before the tuning vectors.
    for (const Landmark& landmark : {Landmark{inputLeftEyeX, inputLeftEyeY}, Landmark{inputRightEyeX, inputRightEyeY},
                                     Landmark{inputFaceMidPointX, inputFaceMidPointY}}) {
      arguments.insert(arguments.end(), {fourLanes(landmark.x), fourLanes(landmark.y)});
      points = addPoints(landmark, points, {1, 1});
    }
    const Ramp weights =
        between(inputEyeProtectionFaceWeightsSmoothStepMin, inputEyeProtectionFaceWeightsSmoothStepMax);
    // The number of faces is limited to kMostFaces, whatever the input says, because the vectors
    // above have room for a few faces only.
    arguments.insert(arguments.end(),
                     {vec(inputEyeProtectionOvalDimsDistanceScale->floatValue(),
                          inputEyeProtectionOvalDimsDistanceOffset->floatValue(),
                          inputEyeProtectionOvalDimsRadiusHorizontal->floatValue(),
                          inputEyeProtectionOvalDimsRadiusVertical->floatValue()),
                      vec(weights.from, weights.to, countOf(inputEyeProtectionMaxFaces->doubleValue(), kMostFaces),
                          inputEyeProtectionSubtractiveMaxBlur->floatValue())});
    // The calculator reads the blur at the landmarks, which have nothing to do with the table
    // pixel being written. The region is therefore the same for any output rectangle, and it is
    // captured by value because the callback may run after this method has returned.
    const LXRect read = pixelsAround(points);
    // The table is rendered on its own, so that the work for the faces isn't repeated for the
    // pixels of the blur map that look things up in it.
    return stageImage(
               VL::_eyeProtectionFaceCalculator, kOvals, [=](int, LXRect) { return read; }, arguments, kVLFormatRGBAh)
        ->_imageByRenderingToIntermediate();
  }
};

}  // namespace
