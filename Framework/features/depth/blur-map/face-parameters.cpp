/*
 * Draws five pixels of half floats that tell the face mask filters how to treat each face. The
 * filter's version chooses between two kernels: from version 3 on the landmarks are fractions of
 * the map, before that they are pixels. The kernels take their arguments in different orders, so
 * the list is built separately for each. Of the blur map only the region around the eyes is asked
 * for.
 */
#include "depth/blur-map/face-mask.vlkl.h"
#include "depth/faces.h"
#include "depth/maps.h"
#include "depth/stage-image.h"
#include "depth/tuning/tuning.h"

namespace {

class VLFaceMaskCalculator final : public VLFilter {
  VL_FILTER(
      VLFaceMaskCalculator, VLFilter,
      .about = "Works out from the blur at their eyes how up to four faces are kept sharp, as a row of five pixels.")
  VL_INPUT(VLImage, inputImage, .about = "The blur map.");
  VL_INPUT(VLVector, inputFacesLeftEyeX,
           .about = "A number for each face, or -1: in pixels, and from version 3 on from 0 to 1.");
  VL_INPUT(VLVector, inputFacesLeftEyeY);
  VL_INPUT(VLVector, inputFacesRightEyeX);
  VL_INPUT(VLVector, inputFacesRightEyeY);
  VL_INPUT(VLVector, inputFacesCenterX);
  VL_INPUT(VLVector, inputFacesCenterY);
  VL_INPUT(VLVector, inputFacesChinX);
  VL_INPUT(VLVector, inputFacesChinY);
  VL_INPUT(BWNumber, inputMaxBlur, .about = "The largest radius, as a part of the width.");
  VL_INPUT(BWNumber, inputFacesCapMultip, .about = "The limit of the gain that takes the blur off the eyes.");
  VL_INPUT(BWNumber, inputFacesMaxBlurOnEyes, .about = "Below this a face is in focus.");
  VL_INPUT(BWNumber, inputFacesMaxBlurDistFromFocus, .about = "Changes nothing.");
  VL_INPUT(BWNumber, inputFacesLinearBlurGrowthM,
           .about = "The most that a face adds is this times its radius, plus the next.");
  VL_INPUT(BWNumber, inputFacesLinearBlurGrowthC);
  VL_INPUT(BWNumber, inputFacesEyeToEyebrowRatio,
           .about = "A face's radius against the distance from its centre to an eye.");
  VL_INPUT(BWNumber, inputFacesDistToBlurScaling);
  VL_INPUT(BWNumber, inputFacesGainMultip);
  VL_INPUT(BWNumber, inputApertureScaling);
  VL_INPUT(BWDictionary, inputTuningParameters);

  Ref<VLImage> output() override {
    // The result is a row of parameters and not a map, so the input can't be passed through here
    // as VLFaceMaskApply does.
    if (!hasFiniteArea(inputImage)) return VLImage::emptyImage();
    const Faces faces{{inputFacesLeftEyeX, inputFacesLeftEyeY},
                      {inputFacesRightEyeX, inputFacesRightEyeY},
                      {inputFacesCenterX, inputFacesCenterY},
                      {inputFacesChinX, inputFacesChinY}};
    const auto [width, height] = sizeOf(inputImage);
    const float maxBlur = inputMaxBlur->floatValue(), cap = inputFacesCapMultip->floatValue(),
                onEyes = inputFacesMaxBlurOnEyes->floatValue(),
                fromFocus = inputFacesMaxBlurDistFromFocus->floatValue(),
                growthM = inputFacesLinearBlurGrowthM->floatValue(),
                growthC = inputFacesLinearBlurGrowthC->floatValue(), ratio = inputFacesEyeToEyebrowRatio->floatValue(),
                perDistance = inputFacesDistToBlurScaling->floatValue(), gain = inputFacesGainMultip->floatValue(),
                scaling = inputApertureScaling->floatValue();
    const bool normalized = valueForKey(kVLInputVersionKey)->intValue() >= 3;

    Arguments arguments{inputImage};
    // The kernels take arguments by position. The newer one gets the centre before the left eye,
    // the older one the left eye first. Each landmark fills two places, x and then y, so eight
    // arguments follow the image.
    for (const Landmark& landmark : {normalized ? faces.center : faces.leftEye,
                                     normalized ? faces.leftEye : faces.center, faces.rightEye, faces.chin})
      arguments.insert(arguments.end(), {fourLanes(landmark.x), fourLanes(landmark.y)});
    // Only the older kernel gets the tuned chin snapping and a separate validity vector; the newer
    // one gets constants in the places after the gain.
    if (normalized)
      arguments.insert(arguments.end(),
                       {vec(maxBlur, onEyes, fromFocus, ratio), vec(growthM, growthC, perDistance, cap),
                        vec(gain, 1, 1, 0.5), vec(height / width, scaling, width, height)});
    else
      arguments.insert(
          arguments.end(),
          {vec(maxBlur, cap, onEyes, fromFocus), vec(growthM, growthC, ratio, perDistance),
           vec(gain, height / width, width, height),
           vec(SDOFFaceMaskValue("chinVectorSnapping", inputTuningParameters), scaling, 0, 0), faces.validity()});
    // The region has to be in pixels: an eye at 0.25 in a map 400 wide is scaled to 100, while
    // landmarks already in pixels are scaled by 1.
    const LXRect eyes = faces.eyeRegion(normalized ? LXSize{width, height} : LXSize{1, 1});
    // The five pixels depend on the blur at the eyes, so the region is the same for any output
    // rectangle.
    return stageImage(
        normalized ? VL::_FMCalculator : VL::_faceMaskCalculator, {0, 0, 5, 1}, [=](int, LXRect) { return eyes; },
        arguments, kVLFormatRGBAh);
  }
};

}  // namespace
