/*
 * Brings mattes, maps and photos to sizes at which the depth filters can combine them, and returns
 * an image untouched where nothing has to change.
 */
#include "depth/maps.h"

#include <algorithm>

const Ref<LXColorSpace>& linearP3ColorSpace() {
  static const auto& space = *new Ref<LXColorSpace>(LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearDisplayP3));
  return space;
}

Ref<VLImage> resizedTo(const Ref<VLImage>& image, LXSize size) {
  const LXRect from = image->extent(), to{0, 0, size.width, size.height};
  if (!hasFiniteArea(image) || LXRectEqualToRect(from, to)) return image;
  return fitted(image, to);
}

Ref<VLImage> laidOver(const Ref<VLImage>& matte, const Ref<VLImage>& map) {
  const LXRect to = map->extent();
  if (!hasFiniteArea(matte) || !hasFiniteArea(map) || LXRectEqualToRect(matte->extent(), to)) return matte;
  return fitted(matte, to);
}

Ref<VLImage> unlessPlaceholder(const Ref<VLImage>& image) {
  return image->extent().width > 1 && image->extent().height > 1 ? image : nullptr;
}

Ref<VLImage> matteFor(const Ref<VLImage>& photo, const Ref<VLImage>& matte) {
  // An infinite matte has to be cropped before the placeholder test, which it would pass while
  // staying infinite.
  const bool isColor = LXRectIsInfinite(matte->extent());
  return atOrigin(unlessPlaceholder(isColor ? matte->imageByCroppingToRect(photo->extent()) : matte));
}

LXSize shiftmapSize(LXSize image, LXSize shiftmap, LXSize capture) {
  // An image of 2000 x 1500 with a capture 4000 high gives 2000, which is cut to 1500. The shift
  // map's height comes last, so it wins even over the image's.
  const double height = std::max(std::min(std::max(image.height, capture.height) / 2, image.height), shiftmap.height);
  return {height * image.width / image.height, height};
}
