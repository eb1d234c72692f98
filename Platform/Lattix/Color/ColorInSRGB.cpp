/*
 * Converts through extended sRGB, which keeps components below 0 or above 1, and labels the result
 * as sRGB, which has the same primaries and curve.
 */
#include "Lattix/Color/ColorInSRGB.h"

Ref<LXColor> LXColorCreateCopyInSRGB(const Ref<LXColor>& color) {
  static const auto& sRGB = *new Ref<LXColorSpace>(LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  static const auto& unbounded =
      *new Ref<LXColorTransform>(LXColorTransformCreate(LXColorSpaceCreateWithName(kLXColorSpaceExtendedSRGB)));
  if (color->colorSpace() == sRGB) return color;
  const auto converted = LXColorTransformConvertColor(unbounded, color);
  return converted ? LXColorCreate(sRGB, converted->components()) : nullptr;
}
