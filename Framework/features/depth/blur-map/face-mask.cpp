// Keeps faces sharp that lie a little behind the focus. Both filters read the parameters that VLFaceMaskCalculator
// computes.
#include "depth/blur-map/face-mask.vlkl.h"
#include "depth/faces.h"
#include "depth/maps.h"
#include "depth/stage-dumps.h"
#include "depth/stage-image.h"
#include "depth/tuning/tuning.h"

namespace {

// The row is needed whole for whatever part of the output is drawn, so the region functions below
// return it without looking at the rectangle they get.
constexpr LXRect kParameters{0, 0, 5, 1};

// Dividing by the width or height turns pixels into fractions; dividing by 1 just packs the four
// lanes into a vector.
Ref<VLVector> divided(const std::array<float, kMostFaces>& lanes, double by) {
  return vec(lanes[0] / by, lanes[1] / by, lanes[2] / by, lanes[3] / by);
}

class VLFaceMaskApply final : public VLFilter {
  VL_FILTER(VLFaceMaskApply, VLFilter,
            .about = "Lowers a blur map within up to four faces, and lets it rise around them.")
  VL_INPUT(VLImage, inputImage, .about = "The blur map.");
  VL_INPUT(VLImage, inputParameterImage, .about = "What VLFaceMaskCalculator made.");
  VL_INPUT(VLVector, inputFacesCenterX, .about = "A number for each face, in pixels, or -1.");
  VL_INPUT(VLVector, inputFacesCenterY);
  VL_INPUT(VLVector, inputFacesChinX);
  VL_INPUT(VLVector, inputFacesChinY);
  VL_INPUT(VLVector, inputK0, .about = "Changes nothing, like the next four.");
  VL_INPUT(VLVector, inputK1);
  VL_INPUT(VLVector, inputK2);
  VL_INPUT(VLVector, inputK3);
  VL_INPUT(BWNumber, inputK4);
  VL_INPUT(BWDictionary, inputTuningParameters);

  Ref<VLImage> output() override {
    // An empty map is returned before its size becomes a divisor below.
    if (!hasFiniteArea(inputImage) || !inputParameterImage) return orEmpty(inputImage);
    const auto [width, height] = sizeOf(inputImage);
    const Faces faces{.center = {inputFacesCenterX, inputFacesCenterY}, .chin = {inputFacesChinX, inputFacesChinY}};
    const auto [dx, dy] = faces.chinOffsets(height / width);
    const auto normalized = [](const Ref<VLVector>& pixels, double size) {
      // A missing face has to stay exactly -1. Divided by a width of 1000 it would become -0.001
      // and look like a place near the left edge.
      const auto lane = [&](double v) { return v == -1 ? v : v / size; };
      return vec(lane(pixels->X()), lane(pixels->Y()), lane(pixels->Z()), lane(pixels->W()));
    };

    saveImage(inputImage, "/tmp/inputFaceMask-VL.tiff");
    const auto masked = stageImage(
        VL::_VLFaceMaskApply, inputImage->extent(), [](int index, LXRect r) { return index == 0 ? r : kParameters; },
        {inputImage, normalized(faces.center.x, width), normalized(faces.center.y, height), divided(dx, width),
         divided(dy, height), height / width, inputParameterImage, vec(1 / width, 1 / height),
         vec(SDOFFaceMaskValue("chinThetaLimit", inputTuningParameters),
             SDOFFaceMaskValue("chinThetaMultip", inputTuningParameters))},
        kVLFormatRh);
    saveImage(masked, "/tmp/outputFaceMask-VL.tiff");
    return masked;
  }
};

// Returns the face of which most lies in the rectangle; else the first valid one, or 0.
int findMostProminentFace(const Faces& faces, const LXRect& focus) {
  // The first valid face is taken even if it has no area in the rectangle, since best is still
  // negative. Later ones replace it only with a strictly larger area, so a tie goes to the lower
  // index.
  int best = -1;
  double largest = 0;
  for (int face = 0; face < kMostFaces; ++face) {
    if (!faces.isValid(face)) continue;
    // The face counts as the box from the left eye to the right and from the chin up to the higher
    // eye. Eyes at (0.4, 0.6) and (0.6, 0.62) with a chin at (0.5, 0.3) give a box at (0.4, 0.3)
    // of 0.2 by 0.32.
    const LXPoint left = faces.leftEye.of(face), right = faces.rightEye.of(face), chin = faces.chin.of(face);
    const LXRect shared =
        LXRectIntersection({left.x, chin.y, right.x - left.x, std::max(left.y, right.y) - chin.y}, focus);
    const double area = LXRectIsNull(shared) ? 0 : shared.width * shared.height;
    if (best < 0 || area > largest) best = face, largest = area;
  }
  // The result is used as an index at once, so without any valid face it is 0 and not -1.
  return std::max(best, 0);
}

// Estimates the distance in metres from the size of the face in the image.
double distanceOfFace(const Faces& faces, int face) {
  const auto apart = [&](const Landmark& a, const Landmark& b) {
    return std::max(std::hypot(a.of(face).x - b.of(face).x, a.of(face).y - b.of(face).y), 0.001);
  };
  // The names bind by position to the members of Faces, so a new order there would swap landmarks
  // here without an error.
  const auto& [left, right, center, chin] = faces;
  const double eyes = apart(left, right), height = apart(center, chin);
  // A linear fit with one product term, over distances in fractions of the image. Eyes 0.1 apart,
  // with the centre midway and the chin 0.15 below it, give about 1.06 m; the same face at half
  // the size gives about 1.91 m.
  return 3.1214 - 3.3737 * apart(left, center) - 3.025 * apart(right, center) - 12.1925 * eyes - 11.9485 * height +
         1.6734 * apart(left, chin) + 1.8423 * apart(right, chin) + 47.7061 * eyes * height;
}

class VLFaceMaskDelta final : public VLFilter {
  VL_FILTER(VLFaceMaskDelta, VLFilter,
            .about = "By how much up to four faces change the radii of a blur map, for VLModifyBlurmap.")
  VL_INPUT(VLVector, inputImageSize, .about = "Of the blur map.");
  VL_INPUT(VLImage, inputParameterImage, .about = "What VLFaceMaskCalculator made.");
  VL_INPUT(VLVector, inputFacesCenterX, .about = "A number for each face, from 0 to 1, or -1.");
  VL_INPUT(VLVector, inputFacesCenterY);
  VL_INPUT(VLVector, inputFacesChinX);
  VL_INPUT(VLVector, inputFacesChinY);
  VL_INPUT(VLVector, inputFacesLeftEyeX);
  VL_INPUT(VLVector, inputFacesLeftEyeY);
  VL_INPUT(VLVector, inputFacesRightEyeX);
  VL_INPUT(VLVector, inputFacesRightEyeY);
  VL_INPUT(VLVector, inputK0, .about = "Changes nothing, like the next three.");
  VL_INPUT(VLVector, inputK1);
  VL_INPUT(VLVector, inputK2);
  VL_INPUT(VLVector, inputK3);
  VL_INPUT(BWDictionary, inputTuningParameters);
  VL_INPUT(
      BWNumber, inputDistanceAdd,
      .about =
          "In metres. The key distanceToAdd answers how much less disparity the subject has so much farther away.");
  VL_INPUT(BWNumber, inputAdditiveMaxBlur, .about = "As a part of the width.");
  VL_INPUT(BWNumber, inputSubtractiveMaxBlur, .about = "As a part of the width.");
  VL_INPUT(BWNumber, inputApertureScaling);
  VL_INPUT(BWNumber, inputMaxBlur, .about = "Changes nothing.");
  VL_INPUT(VLVector, inputFocusRect, .about = "From 0 to 1; chooses the subject among the faces.");
  VL_INPUT(BWNumber, inputSubjectDistanceMinimumFocusDistance);
  VL_INPUT(BWNumber, inputSubjectDistanceMaximumFocusDistance);
  VL_INPUT(BWNumber, inputSubjectDistanceScalingFactor);
  VL_INPUT(BWNumber, inputSubjectDistanceOffset);

  Ref<VLImage> output() override {
    const double width = inputImageSize->X(), height = inputImageSize->Y();
    if (!inputParameterImage || !(width > 0 && height > 0)) return VLImage::emptyImage();
    const auto [dx, dy] = faces().chinOffsets(height / width);
    return stageImage(
        VL::_modifyFaceMask, {0, 0, width, height}, [](int, LXRect) { return kParameters; },
        {inputParameterImage, fourLanes(inputFacesCenterX), fourLanes(inputFacesCenterY), height / width,
         divided(dx, 1), divided(dy, 1), SDOFFaceMaskValue("chinThetaLimit", inputTuningParameters),
         SDOFFaceMaskValue("chinThetaMultip", inputTuningParameters), vec(width, height),
         inputSubtractiveMaxBlur->floatValue(), inputAdditiveMaxBlur->floatValue(), inputDistanceAdd->floatValue(),
         inputApertureScaling->floatValue(), inputMaxBlur->floatValue()},
        kVLFormatRh);
  }

  // The disparity is worked out from the inputs when it is asked for, without drawing the image.
  Ref<BWObject> valueForKey(std::string_view key) const override {
    return key == "distanceToAdd" ? Any(distanceToAdd()) : Any(VLFilter::valueForKey(key));
  }

  float distanceToAdd() const {
    // If all landmarks of the chosen face are -1, each distance takes its least value of 0.001,
    // and the estimate is about 3.09 m.
    const double estimate = distanceOfFace(faces(), findMostProminentFace(faces(), inputFocusRect->LXRectValue()));
    const double scaled =
        inputSubjectDistanceOffset->floatValue() + inputSubjectDistanceScalingFactor->floatValue() * estimate;
    // The minimum is applied after the maximum and wins if the two conflict. The last bound keeps
    // 1 / distance finite. fmin and fmax pass over a NaN, so a NaN estimate is treated like the
    // maximum.
    const double distance =
        std::fmax(std::fmax(std::fmin(scaled, inputSubjectDistanceMaximumFocusDistance->doubleValue()),
                            inputSubjectDistanceMinimumFocusDistance->doubleValue()),
                  1e-5);
    // Disparity is the inverse of distance, so the same step counts less farther away: 0.25 m
    // added to 1 m gives 1 - 0.8 = 0.2, but added to 2 m about 0.056.
    return static_cast<float>(1 / distance - 1 / (distance + inputDistanceAdd->floatValue()));
  }

  Faces faces() const {
    return {{inputFacesLeftEyeX, inputFacesLeftEyeY},
            {inputFacesRightEyeX, inputFacesRightEyeY},
            {inputFacesCenterX, inputFacesCenterY},
            {inputFacesChinX, inputFacesChinY}};
  }
};

}  // namespace
