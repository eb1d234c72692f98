/*
 * Builds the dictionary of a face along one of three paths, chosen by the type of the face and by
 * hasFullForm. Landmarks of a detected face are scaled to the searched image and go through
 * FaceWriter, which turns them upright and measures y from the top. A dictionary in the full form
 * is copied without any conversion, while single points from an application are made relative to
 * the searched image and then go through FaceWriter too. One table of landmarks serves the test
 * for the full form, the conversion and the copying, so these agree on the names.
 */
#include "enhance/face-dictionary.h"

#include <algorithm>
#include <optional>

#include "Velorin/VLFaceFunctions.h"
#include "Velorin/VLFeature.h"
#include "Velorin/image/orientation.h"
#include "core/settings.h"
#include "enhance/face-place.h"

namespace VL::Enhance {
namespace {

// A landmark of the full form: the point midway between two points of a region of the detector. For most landmarks
// these are the same point.
struct Landmark {
  const char *name, *region;
  // Without a second index the midpoint is the first point itself. In the table below, mouthCenter
  // alone names two different points.
  size_t first, second = first;
};
// The names are the beginnings of the keys: 21 landmarks give 42 numbers. The points of both eyes
// run in the same order, from the left corner over the upper lid to the right corner and back
// along the lower lid.
constexpr Landmark kFullForm[] = {
    {"leftEye", kVLOQLandmarkLeftPupil, 0},        {"rightEye", kVLOQLandmarkRightPupil, 0},
    {"mouthCenter", kVLOQLandmarkInnerLips, 1, 4}, {"noseBridge", kVLOQLandmarkNoseCrest, 0},
    {"noseTip", kVLOQLandmarkNoseCrest, 2},        {"leftEyeLeft", kVLOQLandmarkLeftEye, 0},
    {"leftEyelidNW", kVLOQLandmarkLeftEye, 1},     {"leftEyelidUpper", kVLOQLandmarkLeftEye, 2},
    {"leftEyelidNE", kVLOQLandmarkLeftEye, 3},     {"leftEyeRight", kVLOQLandmarkLeftEye, 4},
    {"leftEyelidSE", kVLOQLandmarkLeftEye, 5},     {"leftEyelidLower", kVLOQLandmarkLeftEye, 6},
    {"leftEyelidSW", kVLOQLandmarkLeftEye, 7},     {"rightEyeLeft", kVLOQLandmarkRightEye, 0},
    {"rightEyelidNW", kVLOQLandmarkRightEye, 1},   {"rightEyelidUpper", kVLOQLandmarkRightEye, 2},
    {"rightEyelidNE", kVLOQLandmarkRightEye, 3},   {"rightEyeRight", kVLOQLandmarkRightEye, 4},
    {"rightEyelidSE", kVLOQLandmarkRightEye, 5},   {"rightEyelidLower", kVLOQLandmarkRightEye, 6},
    {"rightEyelidSW", kVLOQLandmarkRightEye, 7}};

// Empty if either of the two points is missing, which is how hasFullForm finds out that a face
// lacks a landmark.
std::optional<LXPoint> pointOf(const VLFaceFeature& face, const Landmark& landmark) {
  const Ref<BWArray> region = as<BWArray>((*face.landmarks())[landmark.region]);
  const Ref<VLVector> a = as<VLVector>((*region)[landmark.first]), b = as<VLVector>((*region)[landmark.second]);
  if (!a || !b) return std::nullopt;
  return LXPoint{(a->X() + b->X()) / 2, (a->Y() + b->Y()) / 2};
}

// Writes landmarks into the dictionary of a face. Takes points relative to the corner of the searched image, before the
// image is turned upright.
class FaceWriter {
 public:
  explicit FaceWriter(const FaceFrames& frames) {
    const LXRect atOrigin{0, 0, frames.searched.width, frames.searched.height};
    upright_ = orientationTransform(frames.orientation, atOrigin);
    // The height after turning, because the flip in add comes after the turn. If a searched image
    // of 400 x 300 is turned by a quarter, this is 400, and an upright y of 100 is written as 300.
    height_ = LXRectApplyAffineTransform(atOrigin, upright_).height;
  }
  void add(const std::string& name, LXPoint p) const {
    p = LXPointApplyAffineTransform(p, upright_);
    face->set(name + "X", p.x);
    face->set(name + "Y", height_ - p.y);
  }

  const Ref<BWDictionary> face = make<BWDictionary>();

 private:
  LXAffineTransform upright_;
  double height_;
};

Ref<BWDictionary> fromFeature(const Ref<VLFaceFeature>& feature, const FaceFrames& frames) {
  const LXPoint origin = originOfPositions(*feature, frames.detected);
  // Zero if the positions already count from the corner of the detected image, otherwise that
  // corner. With an extent that begins at x = 100 and positions relative to 0, a point at 130
  // becomes 30.
  const LXPoint corner{frames.detected.x - origin.x, frames.detected.y - origin.y};
  const FaceWriter writer(frames);
  const auto add = [&](const char* name, LXPoint p) {
    // The corner has to be taken off before scaling. If the detected image is 1000 wide and the
    // searched one 4000, an x of 250 becomes 1000.
    writer.add(name, {(p.x - corner.x) * frames.searched.width / frames.detected.width,
                      (p.y - corner.y) * frames.searched.height / frames.detected.height});
  };
  // hasFullForm has to be true before the loop, which reads the result of pointOf without testing
  // it. If a single landmark is missing, the short form below is used.
  if (VL_EDIT_RED_EYE_VERSION() >= 2 && hasFullForm(feature)) {
    for (const Landmark& landmark : kFullForm) add(landmark.name, *pointOf(*feature, landmark));
    return writer.face;
  }
  if (feature->hasLeftEyePosition()) add("leftEye", feature->leftEyePosition());
  if (feature->hasRightEyePosition()) add("rightEye", feature->rightEyePosition());
  if (feature->hasMouthPosition()) add("mouthCenter", feature->mouthPosition());
  return writer.face;
}

// The numbers must already be pixels from the top left corner of the upright searched image. Keys
// outside the table, such as the touch sizes, are not taken over.
Ref<BWDictionary> fromFullForm(const BWDictionary& given) {
  const auto face = make<BWDictionary>();
  for (const Landmark& landmark : kFullForm)
    for (const char* axis : {"X", "Y"}) {
      const std::string key = landmark.name + std::string(axis);
      face->set(key, given[key]);
    }
  return face;
}

// The longer key wins if both are present. If its value is not a VLVector, the point is left out,
// without a second try under the shorter key.
Ref<BWDictionary> fromPoints(const BWDictionary& given, const FaceFrames& frames) {
  const FaceWriter writer(frames);
  for (const auto& [name, preferred] :
       {std::pair{"leftEye", "leftEyePosition"}, {"rightEye", "rightEyePosition"}, {"mouthCenter", "mouthPosition"}})
    if (const Ref<VLVector> p = as<VLVector>(given[given[preferred] ? preferred : name]))
      writer.add(name, {p->X() - frames.searched.x, p->Y() - frames.searched.y});
  // The sizes are passed on as given, since points from an application are already in the scale of
  // the searched image.
  writer.face->set("leftEyeSize", given["leftEyeTouchSize"]);
  writer.face->set("rightEyeSize", given["rightEyeTouchSize"]);
  return writer.face;
}

}  // namespace

bool hasFullForm(const Any& face) {
  if (const Ref<VLFaceFeature> feature = as<VLFaceFeature>(face))
    return std::ranges::all_of(kFullForm, [&](const Landmark& l) { return pointOf(*feature, l).has_value(); });
  // For a dictionary this one key decides; the others aren't checked.
  return bool((*as<BWDictionary>(face))["leftEyeX"]);
}

Ref<BWDictionary> faceDictionary(const Any& face, const FaceFrames& frames) {
  if (const Ref<VLFaceFeature> feature = as<VLFaceFeature>(face)) return fromFeature(feature, frames);
  const Ref<BWDictionary> given = as<BWDictionary>(face);
  return hasFullForm(given) ? fromFullForm(*given) : fromPoints(*given, frames);
}

}  // namespace VL::Enhance
