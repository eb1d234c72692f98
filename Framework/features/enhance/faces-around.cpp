#include "enhance/faces-around.h"

#include "Velorin/VLDetector.h"
#include "enhance/face-dictionary.h"

namespace VL::Enhance {
using namespace RedEye;

FacesAround::FacesAround(Ref<VLContext> context, Ref<VLImage> picture, Ref<BWObject> orientation)
    : context_(std::move(context)), picture_(std::move(picture)), orientation_(std::move(orientation)) {}

static bool findEye(const FaceArray& faces, LXPoint pointedAt, EyePair& only) {
  // The tap may be as far from the eye's centre as the corners of the eye, in distances between the eyes.
  constexpr double kEye = 0.3;
  for (const FaceRecord& face : faces) {
    const std::array eyes{face.leftEye.center, face.rightEye.center};
    const double iod = length(eyes[1] - eyes[0]);
    for (const size_t side : {0, 1}) {
      if (length(eyes[side] - pointedAt) > kEye * iod) continue;
      const Ref<BWObject> repair = only.repairs[0] ? only.repairs[0] : only.repairs[1];
      only = {.iod = iod, .places = {eyes[0], eyes[1]}, .pointedAt = pointedAt, .meant = side};
      only.repairs[side] = repair;
      return true;
    }
  }
  return false;
}

void FacesAround::complete(EyePair& only, LXPoint pointedAt) {
  // Small faces, as in a group, are only found in a part of the image: this share of its longer side, around the tap.
  constexpr double kCloser = 0.25;
  if (!faces_) faces_ = facesIn(picture_->extent());
  if (findEye(*faces_, pointedAt, only)) return;
  const LXRect whole = picture_->extent();
  const double reach = std::round(kCloser * std::max(whole.width, whole.height) / 2);
  const LXRect part{std::round(pointedAt.x) - reach, std::round(whole.height - pointedAt.y) - reach, 2 * reach,
                    2 * reach};
  findEye(facesIn(LXRectIntersection(part, whole)), pointedAt, only);
}

FaceArray FacesAround::facesIn(const LXRect& part) const {
  if (LXRectIsEmpty(part)) return {};
  const Ref<BWArray> found =
      VLDetector::detectorOfType(VLDetectorTypeFace, context_, {{VLDetectorBetterEyeLocs, true}})
          ->featuresInImage(picture_->imageByCroppingToRect(part), {{VLDetectorImageOrientation, orientation_}});
  const LXPoint corner{part.x, picture_->extent().height - LXRectGetMaxY(part)};
  FaceArray faces;
  for (const Ref<BWObject>& feature : *found) {
    FaceRecord& face = faces.emplace_back(faceRecordFromDictionary(*faceDictionary(feature, {part, part})));
    for (EyeLandmarks* eye : {&face.leftEye, &face.rightEye}) eye->center = eye->center + corner;
  }
  return faces;
}

}  // namespace VL::Enhance
