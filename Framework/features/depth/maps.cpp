#include "depth/maps.h"

#include <algorithm>

#include "core/settings.h"

const Ref<LXColorSpace>& linearP3ColorSpace() {
  static const auto& space = *new Ref<LXColorSpace>(LXColorSpaceCreateWithName(kLXColorSpaceLinearDisplayP3));
  return space;
}

Ref<VLImage> resizedTo(const Ref<VLImage>& image, LXSize size) {
  const LXRect from = image->extent(), to{0, 0, size.width, size.height};
  if (!hasFiniteArea(image) || LXRectEqualToRect(from, to)) return image;
  const double sx = to.width / from.width, sy = to.height / from.height;
  return image->imageByClampingToExtent()
      ->imageByApplyingTransform({sx, 0, 0, sy, -from.x * sx, -from.y * sy})
      ->imageByCroppingToRect(to);
}

Ref<VLImage> movedToOrigin(const Ref<VLImage>& image) {
  const LXRect extent = image->extent();
  if (!hasFiniteArea(image) || (extent.x == 0 && extent.y == 0)) return image;
  return image->imageByApplyingTransform(LXAffineTransformMakeTranslation(-extent.x, -extent.y));
}

Ref<VLImage> laidOver(const Ref<VLImage>& matte, const Ref<VLImage>& map) {
  const LXRect to = map->extent();
  if (!hasFiniteArea(matte) || !hasFiniteArea(map) || LXRectEqualToRect(matte->extent(), to)) return matte;
  return resizedTo(matte, sizeOf(map))->imageByApplyingTransform(LXAffineTransformMakeTranslation(to.x, to.y));
}

Ref<VLImage> unlessPlaceholder(const Ref<VLImage>& image) {
  return image->extent().width > 1 && image->extent().height > 1 ? image : nullptr;
}

Ref<VLImage> matteFor(const Ref<VLImage>& photo, const Ref<VLImage>& matte) {
  const bool endless = LXRectIsInfinite(matte->extent());
  return movedToOrigin(unlessPlaceholder(endless ? matte->imageByCroppingToRect(photo->extent()) : matte));
}

LXSize shiftmapSize(LXSize image, LXSize shiftmap, LXSize capture) {
  const double height = std::max(std::min(std::max(image.height, capture.height) / 2, image.height), shiftmap.height);
  return {height * image.width / image.height, height};
}

bool useQuarnImage(const Ref<BWDictionary>& contextInfo) {
  return VL_QUARN_SDOF() && contextInfo->valueForKey("kContextInfoIsQuarn")->boolValue();
}
