/*
 * Places a crop by the faces of a levelled photo, and falls back to the levelled rectangle if the
 * crop fails a test. Each face that counts yields a rectangle that guides the crop and a head that
 * must stay whole. Both are shifted so that the levelled rectangle begins at zero, as AutoCropper
 * expects, and only an accepted crop is shifted back.
 */
#include "enhance/auto-crop.h"

#include "Velorin/AutoCropper.h"
#include "core/log.h"
#include "enhance/face-place.h"
#include "filters/geometry/warp-geometry.h"

namespace VL::Enhance {
namespace {

// Crops are placed by the eyes: the face's box grows until they are its centre, as far as the frame allows.
LXRect centeredOn(LXPoint eyes, const LXRect& face, const LXRect& frame) {
  // Half the length of the box: from the eyes to the farther edge of the face, but no farther than
  // the nearer edge of the frame. Eyes at 50, a face from 40 to 70 and a frame from 0 to 60 give
  // min(20, 50, 10) = 10, so the box runs from 40 to 60. The eyes must lie in the frame, or the
  // length turns negative.
  const auto reach = [](double p, Stretch covered, Stretch room) {
    return std::min({std::max(p - covered.start, covered.start + covered.length - p), p - room.start,
                     room.start + room.length - p});
  };
  const double x = reach(eyes.x, {face.x, face.width}, {frame.x, frame.width});
  const double y = reach(eyes.y, {face.y, face.height}, {frame.y, frame.height});
  return {eyes.x - x, eyes.y - y, 2 * x, 2 * y};
}

// Returns the rectangle by which a face is placed in a crop. Nothing for a face without eyes and bounds, or with its
// centre outside the frame.
std::optional<LXRect> importantRect(const FacePlace& face, int index, const LXAffineTransform& transform,
                                    const LXRect& frame) {
  const LXRect bounds = LXRectApplyAffineTransform(face.bounds, transform);
  if (!face.leftEye || !face.rightEye) {
    const bool inside = LXRectContainsPoint(frame, {LXRectGetMidX(bounds), LXRectGetMidY(bounds)});
    return inside && face.bounds != LXRectZero ? std::optional(bounds) : std::nullopt;
  }
  const LXPoint left = LXPointApplyAffineTransform(*face.leftEye, transform);
  const LXPoint right = LXPointApplyAffineTransform(*face.rightEye, transform), eyes = (left + right) * 0.5;
  acLog("  feature%d has left eye at (%.3f,%.3f), right eye at (%.3f,%.3f)\n", index, left.x, left.y, right.x, right.y);
  return LXRectContainsPoint(frame, eyes) ? std::optional(centeredOn(eyes, bounds, frame)) : std::nullopt;
}

// The head with its hair and ears, for a face from the brows to the chin.
LXRect headAround(const LXRect& face) {
  // Here y grows towards the hair, so the chin stays where it is. A face of 100 by 100 at x = 0
  // gives a head from -25 to 125 that is 170 high.
  return {LXRectGetMidX(face) - 0.75 * face.width, face.y, 1.5 * face.width, 1.7 * face.height};
}

}  // namespace

LXRect getAutocropRect(const Ref<BWArray>& faces, const LXAffineTransform& straightening, const LXRect& extent,
                       const LXRect& straightened) {
  acLog("Crop: Based on %d features\n", int(faces->count()));
  const auto inFrame = [&](const LXRect& r) { return LXRectOffset(r, -straightened.x, -straightened.y); };
  std::vector<LXRect> important, heads;
  LXRect all = LXRectNull;
  for (int index = 0; const Ref<BWObject>& face : *faces) {
    const FacePlace place = placeOfFace(face, extent);
    if (const auto rect = importantRect(place, index++, straightening, straightened)) {
      important.push_back(inFrame(*rect));
      heads.push_back(headAround(inFrame(LXRectApplyAffineTransform(place.bounds, straightening))));
      all = LXRectUnion(all, important.back());
    }
  }
  if (important.empty()) return straightened;

  const LXRect crop = AutoCropper().computeClippingWithinSize({straightened.width, straightened.height},
                                                              AutoCropper::clusterRects(important).front(), all);
  const LXRect frame{0, 0, straightened.width, straightened.height};
  // The first cluster alone places the crop, but the heads of all counted faces can veto it. What
  // the frame cuts off already doesn't matter.
  if (std::ranges::any_of(
          heads, [&](const LXRect& head) { return !LXRectContainsRect(crop, LXRectIntersection(head, frame)); })) {
    acLog("    a head would be cut - reverting back to rotated crop only\n");
    return straightened;
  }
  // The share is of the original photo, so what the levelling removed counts too. If that left 90%
  // and the crop keeps 80% of it, the result is 0.72 and the crop is dropped.
  const double kept = crop.width * crop.height / (extent.width * extent.height);
  acLog("  clip overall %% = %.3f\n", 100 * kept);
  if (kept >= 0.75 && kept <= 0.99) return LXRectOffset(crop, straightened.x, straightened.y);
  acLog(kept < 0.75 ? "    too much clipping - reverting back to rotated crop only\n"
                    : "    too little clipping - reverting back\n");
  return straightened;
}

}  // namespace VL::Enhance
