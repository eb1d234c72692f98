/*
 * Brings the bounds and eyes of a face into image coordinates, whatever form the face came in.
 * Detected features are shifted by the origin of their positions, while the values of a dictionary
 * are taken as they are. In all cases the bounds go through one check, so callers need to handle
 * empty bounds but no NaN.
 */
#include "enhance/face-place.h"

#include "Velorin/VLFeature.h"
#include "filters/geometry/warp-geometry.h"

namespace VL::Enhance {
namespace {

// A NaN or an infinity in any of the four numbers makes their sum non-finite, so one test covers
// them all. Negative sizes are turned round: x = 10 with a width of -4 becomes x = 6 with a width
// of 4.
LXRect finiteOrEmpty(const LXRect& r) {
  return std::isfinite(r.x + r.y + r.width + r.height) && !LXRectIsInfinite(r) ? LXRectStandardize(r) : LXRectZero;
}

LXRect rectOf(const Ref<BWObject>& object) {
  if (const Ref<VLVector> boxed = as<VLVector>(object)) return boxed->LXRectValue();
  const Ref<BWDictionary> fields = as<BWDictionary>(object);
  // A missing key becomes NaN, so finiteOrEmpty discards the whole rectangle even if the other
  // three are there.
  const auto field = [&](const char* key) { return (*fields)[key] ? (*fields)[key]->doubleValue() : double(NAN); };
  return {field("X"), field("Y"), field("Width"), field("Height")};
}

std::optional<LXPoint> pointIn(const Ref<BWObject>& object) {
  const Ref<VLVector> boxed = as<VLVector>(object);
  return boxed ? std::optional(boxed->LXPointValue()) : std::nullopt;
}

}  // namespace

// Positions are relative to the image's corner. Only the detector that finds no landmarks gives them relative to (0,
// 0).
LXPoint originOfPositions(const VLFaceFeature& face, const LXRect& extent) {
  return face.landmarks()->count() ? LXPoint{extent.x, extent.y} : LXPoint{};
}

FacePlace placeOfFace(const Any& face, const LXRect& extent) {
  if (const Ref<VLFaceFeature> feature = as<VLFaceFeature>(face)) {
    const LXPoint origin = originOfPositions(*feature, extent);
    FacePlace place{finiteOrEmpty(LXRectOffset(feature->bounds(), origin.x, origin.y))};
    if (feature->hasLeftEyePosition()) place.leftEye = feature->leftEyePosition() + origin;
    if (feature->hasRightEyePosition()) place.rightEye = feature->rightEyePosition() + origin;
    return place;
  }
  if (const Ref<VLFeature> other = as<VLFeature>(face)) {
    const LXPoint origin = as<VLTextFeature>(other) ? LXPoint{} : LXPoint{extent.x, extent.y};
    return {finiteOrEmpty(LXRectOffset(other->bounds(), origin.x, origin.y))};
  }
  const Ref<BWDictionary> given = as<BWDictionary>(face);
  return {finiteOrEmpty(rectOf((*given)["bounds"])), pointIn((*given)["leftEyePosition"]),
          pointIn((*given)["rightEyePosition"])};
}

}  // namespace VL::Enhance
