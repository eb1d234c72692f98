#pragma once
#include "Basework/Object.h"
#include "Lattix/Region.h"

// The area where an image has pixels: everything, or a rectangle with integer edges. Immutable.
class VLFilterShape : public BWObject {
  BW_CLASS(VLFilterShape)
  VLFilterShape() = default;  // an infinite shape
  static Ref<VLFilterShape> shapeWithRect(const LXRect&);

  LXRect extent() const { return rect_; }
  Ref<LXRegion> LXSRegion() const;  // the shape as window servers take it; nil if infinite
  Ref<VLFilterShape> unionWith(const Ref<VLFilterShape>&) const;  // nil if the other shape is nil
  Ref<VLFilterShape> intersectWith(const Ref<VLFilterShape>&) const;
  Ref<VLFilterShape> unionWithRect(const LXRect&) const;
  Ref<VLFilterShape> intersectWithRect(const LXRect&) const;
  Ref<VLFilterShape> insetByX(int dx, int dy) const;  // negative values grow it
  // Returns the bounds of the transformed shape in whole pixels: all that it touches, or with `interior` only those
  // that it covers.
  Ref<VLFilterShape> transformBy(const LXAffineTransform&, bool interior) const;

  static std::string extentText(const LXRect&);  // "[infinite]", "[empty]" or "[x y width height]"
  std::string description() const override;
  bool isEqual(const BWObject& other) const override;
  uint64_t hash() const override;
  Ref<BWObject> copy() const override;

 private:
  explicit VLFilterShape(const LXRect& r) : rect_(r) {}
  template <class T, class... A>
  friend Ref<T> make(A&&...);
  LXRect rect_ = LXRectInfinite;
};
