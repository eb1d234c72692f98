/*
 * Checks the inputs for the repair of a face's two eyes, packs them into plain structures and
 * hands them to repairedEyes(). The tuning numbers come from the table in repair-numbers.h,
 * expanded once to declare the inputs and once to copy their values into a RepairNumbers. output()
 * gives null when something needed is missing or unusable, and an empty image when the eye
 * rectangles have no area.
 */
#include "filters/filter-kit.h"
#include "redeye/two-image/face-repair.h"

namespace VL::RedEye {
namespace {

// Each eye is held in memory as a whole, whatever part of it is rendered.
constexpr double kLargestEye = 8192;

class VLRedEyeRaw final : public VLFilter {
  VL_FILTER(VLRedEyeRaw, VLFilter,
            .about = "Repairs both red pupils of a face, with the help of a darker copy of the photo.")
  VL_INPUT(VLImage, inputPrimary, .about = "The photo.");
  // Optional: without it the extent of inputPrimary is used, so it is needed when that image has
  // been extended beyond the photo.
  VL_INPUT(VLVector, inputPhotoExtent, .about = "Where the photo ends, if its edge pixels go on beyond that.");
  VL_INPUT(VLImage, inputSecondary, .about = "The same exposure, at about a third of its light.");
  // When this is on, all three masks must be set, or there is no output.
  VL_INPUT(BWNumber, inputUseFaceSegmentationMask, .about = "Keeps the repair to the iris, by the next three.");
  VL_INPUT(VLImage, inputIrisMask);
  VL_INPUT(VLImage, inputScleraMask);
  VL_INPUT(VLImage, inputSkinMask);
  // Shared by both eyes; only the origins differ.
  VL_INPUT(VLVector, inputSize, .about = "Of the rectangle around each eye.");
  VL_INPUT(VLVector, inputOriginLeft);
  VL_INPUT(VLVector, inputOriginRight);
  VL_INPUT(VLVector, inputAxisLongLeft, .about = "From the middle of the eye to its corner.");
  VL_INPUT(VLVector, inputAxisLongRight);
  VL_INPUT(VLVector, inputAxisShortLeft, .about = "From the middle of the eye to its lid.");
  VL_INPUT(VLVector, inputAxisShortRight);
  VL_INPUT(VLVector, inputPupilCenterLeft, .about = "A first guess.");
  VL_INPUT(VLVector, inputPupilCenterRight);
// Uses just the key and the text of a row. The tuning values are not passed on to the input, and
// the text may be nullptr.
#define VL_DECLARE(key, usual, three, four, five, text) VL_INPUT(BWNumber, key, .about = text);
  VL_RED_EYE_REPAIR_NUMBERS(VL_DECLARE)
#undef VL_DECLARE

  RepairNumbers numbers() const {
// Turns a row into an initializer such as .inputScale = inputScale->floatValue(), with the member
// on the left and this filter's input on the right. Designated initializers must follow the order
// of the members, which holds because RepairNumbers is built from the same table.
#define VL_READ(key, ...) .key = key->floatValue(),
    return {VL_RED_EYE_REPAIR_NUMBERS(VL_READ)};
#undef VL_READ
  }

  LXRect rectAt(const Ref<VLVector>& origin) const {
    return {origin->X(), origin->Y(), inputSize->X(), inputSize->Y()};
  }

  Ref<VLImage> output() override {
    if (!inputPrimary || !inputSecondary) return nullptr;
    std::optional<SegmentMasks> segments;
    if (inputUseFaceSegmentationMask->boolValue()) {
      if (!inputSkinMask || !inputScleraMask || !inputIrisMask) return nullptr;
      // The order here is skin, sclera, iris, the reverse of the declarations. All three are
      // images, so the compiler wouldn't notice a mix-up.
      segments = {inputSkinMask, inputScleraMask, inputIrisMask};
    }
    const EyePair eyes{{{rectAt(inputOriginLeft), inputAxisLongLeft, inputAxisShortLeft, inputPupilCenterLeft},
                        {rectAt(inputOriginRight), inputAxisLongRight, inputAxisShortRight, inputPupilCenterRight}}};
    // One test of the sum covers both coordinates: if either is infinite or not a number, so is
    // the sum, even for opposite infinities.
    for (const EyeGeometry& eye : eyes)
      if (!eye.axisLong || !eye.axisShort || !eye.pupil || !std::isfinite(eye.rect.x + eye.rect.y)) return nullptr;
    // Written as a negated "at most" so that a size that is not a number is refused too, since
    // every comparison with it is false. A size of exactly 8192 passes.
    if (!(inputSize->X() <= kLargestEye && inputSize->Y() <= kLargestEye)) return nullptr;
    if (inputSize->X() <= 0 || inputSize->Y() <= 0) return VLImage::emptyImage();
    const LXRect photo = inputPhotoExtent ? inputPhotoExtent->LXRectValue() : inputPrimary->extent();
    return repairedEyes(inputPrimary, photo, inputSecondary, eyes, segments, numbers());
  }
};

}  // namespace
}  // namespace VL::RedEye
