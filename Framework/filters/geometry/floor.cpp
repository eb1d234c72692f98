#include "filters/geometry/floor.h"

#include <cmath>

#include "Velorin/image/nearest-sampling.h"
#include "filters/geometry/floor.vlkl.h"
#include "filters/geometry/homography.h"

namespace {

// The tile at half the size, and beside it all smaller ones, down to a pixel. Floors that move have it stored.
Ref<VLImage> halvedTiles(const Ref<VLImage>& larger, LXSize size, int level = 1) {
  const LXSize exact{std::ldexp(size.width, -level), std::ldexp(size.height, -level)};
  const LXRect before = larger->extent(), now{0, 0, std::ceil(exact.width), std::ceil(exact.height)};
  const auto half = kernelImage(VL::_halvedTile, LXRectInfinite, always(before),
                                {larger->imageByClampingToExtent(), vec(now.width, now.height),
                                 vec(before.width / now.width, before.height / now.height)})
                        ->imageByCroppingToRect(LXRectInset(now, -1, -1))
                        ->_imageByRenderingToIntermediate();
  const double left = size.width - std::floor(2 * exact.width) + 3 * level - 2;  // as floor.vlkl has it
  const auto placed = half->imageByApplyingTransform(LXAffineTransformMakeTranslation(left, 1));
  if (now.width == 1 && now.height == 1) return placed;
  return halvedTiles(half->imageByCroppingToRect(now), size, level + 1)
      ->imageByCompositingOverImage(placed)
      ->imageByInsertingIntermediate();
}

}  // namespace

Ref<VLImage> floorOfMeans(const Ref<VLImage>& floor, const Ref<VLImage>& tile, const LXMatrix3& toUnit) {
  const auto [w, h] = LXSize{tile->extent().width, tile->extent().height};
  if (isSampledNearest(tile) || std::max(w, h) > kLargestTexture) return floor;
  const LXMatrix3 toTile = LXMatrix3Multiply({w, 0, 0, 0, h, 0, 0, 0, 1}, toUnit);
  const auto x = rowOf(toTile, 0), y = rowOf(toTile, 1), depth = rowOf(toTile, 2);
  const Region nearOnly = [](int, const LXRect& r) { return LXRectUnion(r, {0, 0, 1, 1}); };
  const Region all = [](int image, const LXRect& r) { return image ? LXRectInfinite : r; };
  const double levels = std::max(std::ceil(std::log2(std::max(w, h))), 1.0);
  return kernelImage(VL::_floorOfMeans, LXRectInfinite, all,
                     {kernelImage(VL::_nearFloor, LXRectInfinite, nearOnly, floor, {x, y, depth}),
                      halvedTiles(atOrigin(tile), {w, h}), vec(w, h, 1 / w, 1 / h), levels, x, y, depth});
}
