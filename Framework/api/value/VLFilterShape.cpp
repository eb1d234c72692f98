/*
 * Describes the area of a filter as a rectangle that may be infinite. Finite results go through
 * shapeWithRect(), which standardizes them and makes them integral, while infinite rectangles are
 * handled apart so that no arithmetic touches them. The operations return new shapes and leave
 * this one as it is.
 */
#include "Velorin/VLFilterShape.h"

#include <cmath>

#include "Basework/Format.h"

BW_CLASS_IMPLEMENT(VLFilterShape, BWObject)

Ref<VLFilterShape> VLFilterShape::shapeWithRect(const LXRect& r) {
  return make<VLFilterShape>(LXRectIsInfinite(r) ? r : LXRectIntegral(LXRectStandardize(r)));
}

// A null region stands for the infinite rectangle.
Ref<LXRegion> VLFilterShape::LXSRegion() const {
  return LXRectIsInfinite(rect_) ? nullptr : LXSNewRegionWithRect(rect_);
}

Ref<VLFilterShape> VLFilterShape::unionWithRect(const LXRect& r) const {
  if (isNil()) return nullptr;
  if (LXRectIsInfinite(rect_) || LXRectIsInfinite(r)) return make<VLFilterShape>();
  return shapeWithRect(LXRectUnion(rect_, LXRectStandardize(r)));
}
Ref<VLFilterShape> VLFilterShape::intersectWithRect(const LXRect& r) const {
  if (isNil()) return nullptr;
  // An infinite operand leaves the other one as the result: this shape's rectangle unchanged, or
  // the given one after rounding.
  if (LXRectIsInfinite(r)) return make<VLFilterShape>(rect_);
  if (LXRectIsInfinite(rect_)) return shapeWithRect(r);
  return shapeWithRect(LXRectIntersection(rect_, LXRectStandardize(r)));
}
// A missing operand gives null here and in intersectWith(), not this shape unchanged.
Ref<VLFilterShape> VLFilterShape::unionWith(const Ref<VLFilterShape>& other) const {
  return other ? unionWithRect(other->rect_) : nullptr;
}
Ref<VLFilterShape> VLFilterShape::intersectWith(const Ref<VLFilterShape>& other) const {
  return other ? intersectWithRect(other->rect_) : nullptr;
}

// Positive amounts shrink the rectangle and negative ones enlarge it. An infinite shape stays as
// it is.
Ref<VLFilterShape> VLFilterShape::insetByX(int dx, int dy) const {
  if (isNil()) return nullptr;
  return LXRectIsInfinite(rect_) ? make<VLFilterShape>() : shapeWithRect(LXRectInset(rect_, dx, dy));
}

Ref<VLFilterShape> VLFilterShape::transformBy(const LXAffineTransform& t, bool interior) const {
  if (isNil()) return nullptr;
  if (LXRectIsInfinite(rect_) || LXRectIsNull(rect_) || LXAffineTransformIsIdentity(t))
    return make<VLFilterShape>(rect_);
  // A rotated rectangle is no longer upright, so the work goes on with its bounding box.
  const LXRect box = LXRectStandardize(LXRectApplyAffineTransform(rect_, t));
  if (!interior) return shapeWithRect(box);
  // Rounds the edges inwards, where shapeWithRect() alone would round outwards. A box from 0.5 to
  // 3.5 becomes 1 to 3, a width of 2.
  const double x = std::ceil(box.x), y = std::ceil(box.y);
  return shapeWithRect({x, y, std::floor(box.x + box.width) - x, std::floor(box.y + box.height) - y});
}

std::string VLFilterShape::extentText(const LXRect& r) {
  if (LXRectIsInfinite(r)) return "[infinite]";
  return LXRectIsEmpty(r) ? "[empty]" : bwFormat("[%g %g %g %g]", r.x, r.y, r.width, r.height);
}
std::string VLFilterShape::description() const {
  return bwFormat("<VLFilterShape: %p extent %s>", this, extentText(rect_));
}
bool VLFilterShape::isEqual(const BWObject& other) const {
  auto* s = bwCast<VLFilterShape>(&other);
  return s && LXRectEqualToRect(s->rect_, rect_);
}
// Leaves out y and height, so shapes that differ only in these share a hash, as do x 1 with width
// 2 and x 4 with width 1, both 7. isEqual() tells them apart.
uint64_t VLFilterShape::hash() const { return std::hash<double>{}(rect_.x + 3 * rect_.width); }
Ref<BWObject> VLFilterShape::copy() const { return isNil() ? nullptr : make<VLFilterShape>(rect_); }
