/*
 * Creates the features that detectors return and describes them for debugging. The factories fill
 * a new object from their arguments and check nothing, so bounds and corners are only as
 * consistent as the caller makes them. Collections are copied, which keeps a feature unchanged
 * when the caller goes on to alter its own.
 */
#include "Velorin/VLFeature.h"

BW_CLASS_IMPLEMENT(VLFeature, BWObject)
BW_CLASS_IMPLEMENT(VLFaceFeature, VLFeature)
BW_CLASS_IMPLEMENT(VLQuadrilateralFeature, VLFeature)
BW_CLASS_IMPLEMENT(VLRectangleFeature, VLQuadrilateralFeature)
BW_CLASS_IMPLEMENT(VLTextFeature, VLQuadrilateralFeature)

std::string VLFeature::debugDescription() const {
  const LXRect r = bounds();
  // Infinite and empty rectangles are named, since their raw numbers would tell a reader little.
  const std::string place = LXRectIsInfinite(r) ? "infinite"
                            : LXRectIsEmpty(r)  ? "empty"
                                                : bwFormat("%g %g %g %g", r.x, r.y, r.width, r.height);
  return bwFormat("<%s: %p [%s]>\n", isa().name, static_cast<const void*>(this), place);
}

Ref<VLFaceFeature> VLFaceFeature::withBounds(const LXRect& bounds, const Details& details) {
  auto face = make<VLFaceFeature>();
  face->bounds_ = bounds;
  face->details_ = details;
  // The assignment above has shared the caller's dictionary. A new one must take its place before
  // the loop, which would otherwise write the copies into the caller's.
  face->details_.landmarks = make<BWDictionary>();
  for (const auto& [region, points] : *details.landmarks) face->details_.landmarks->set(region, points->copy());
  return face;
}

std::string VLFaceFeature::debugDescription() const {
  // The inherited text ends with a line break, so the indented lines can follow directly.
  std::string text = VLFeature::debugDescription();
  // Leaves out a value that the feature doesn't have. The smile and eye flags have no such
  // condition and are printed even when false.
  const auto line = [&](bool has, std::string_view format, auto... values) {
    if (has) text += "    " + bwFormat(format, values...) + "\n";
  };
  line(hasLeftEyePosition(), "leftEye: (%g,%g)", leftEyePosition().x, leftEyePosition().y);
  line(hasRightEyePosition(), "rightEye: (%g,%g)", rightEyePosition().x, rightEyePosition().y);
  line(hasMouthPosition(), "mouth: (%g,%g)", mouthPosition().x, mouthPosition().y);
  line(hasFaceAngle(), "faceAngle: %g", faceAngle());
  line(true, "hasSmile: %d", hasSmile());
  line(true, "leftEyeClosed: %d", leftEyeClosed());
  line(true, "rightEyeClosed: %d", rightEyeClosed());
  line(hasTrackingID(), "trackingID: %d", trackingID());
  line(hasTrackingFrameCount(), "trackingFrameCount: %d", trackingFrameCount());
  return text;
}

Ref<VLRectangleFeature> VLRectangleFeature::withBounds(const LXRect& bounds, LXPoint topLeft, LXPoint topRight,
                                                       LXPoint bottomLeft, LXPoint bottomRight) {
  auto rectangle = make<VLRectangleFeature>();
  // The values go in by position, so this order must match the members of shape_.
  rectangle->shape_ = {bounds, topLeft, topRight, bottomLeft, bottomRight};
  return rectangle;
}

Ref<VLTextFeature> VLTextFeature::withBounds(const LXRect& bounds, LXPoint topLeft, LXPoint topRight,
                                             LXPoint bottomLeft, LXPoint bottomRight, const Ref<BWArray>& subFeatures,
                                             const Ref<BWString>& messageString) {
  auto text = make<VLTextFeature>();
  text->shape_ = {bounds, topLeft, topRight, bottomLeft, bottomRight};
  // The array is copied, but the features in it aren't copied one by one here.
  text->subFeatures_ = as<BWArray>(subFeatures->copy());
  text->messageString_ = messageString;
  return text;
}
