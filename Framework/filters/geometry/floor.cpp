/*
 * Builds successively halved copies of a tile and lets a kernel combine them with the plane that
 * shows the tile in perspective. withMipmaps() lays out one rectangle for each level, has the
 * levels rendered into a single image at those places, and passes the same rectangles to the
 * kernel as a table. Image and table must therefore come from the same list. A tile that is
 * sampled without interpolation or exceeds the largest texture leaves the plane as it was.
 */
#include "filters/geometry/floor.h"

#include <cmath>
#include <span>
#include <vector>

#include "Velorin/image/nearest-sampling.h"
#include "filters/geometry/floor.vlkl.h"
#include "filters/geometry/homography.h"

namespace {

// Returns the rectangles of the mipmap levels, from half the size down to a pixel. They lie side by side, each with a
// border of a pixel.
std::vector<LXRect> placesOfHalved(LXSize size) {
  // The size is halved unrounded and only the places are rounded up. A tile of 5 by 3 gives widths
  // of 3, 2 and 1 at x = 1, 6 and 10. The loop runs at least once, so the list is never empty,
  // which halvedTiles() relies on.
  std::vector<LXRect> places;
  double x = 1;
  do {
    size = {size.width / 2, size.height / 2};
    places.push_back({x, 1, std::ceil(size.width), std::ceil(size.height)});
    x += places.back().width + 2;
  } while (std::max(size.width, size.height) > 1);
  return places;
}

// Renders all mipmap levels of the tile, side by side. They are cached, because often only the plane moves.
Ref<VLImage> halvedTiles(const Ref<VLImage>& larger, std::span<const LXRect> places) {
  // The ratio passed below uses rounded sizes: from 5 pixels to 3 it is 1.67, not 2, so a level
  // spans the whole tile.
  const LXRect place = places[0], before = larger->extent(), now{0, 0, place.width, place.height};
  const auto half = kernelImage(VL::_halvedTile, LXRectInfinite, always(before),
                                {larger->imageByClampingToExtent(), vec(now.width, now.height),
                                 vec(before.width / now.width, before.height / now.height)})
                        ->imageByCroppingToRect(LXRectInset(now, -1, -1))
                        ->_imageByRenderingToIntermediate();
  const auto placed = half->imageByApplyingTransform(LXAffineTransformMakeTranslation(place.x, place.y));
  if (places.size() == 1) return placed;
  // The next level is made from this one without its border, which would otherwise count as part
  // of the tile.
  return halvedTiles(half->imageByCroppingToRect(now), places.subspan(1))
      ->imageByCompositingOverImage(placed)
      ->imageByInsertingIntermediate();
}

// Each level becomes one pixel, with x, y, width and height in its four channels.
Ref<VLImage> tableOf(const std::vector<LXRect>& places) {
  std::vector<float> numbers;
  for (const auto& [x, y, width, height] : places)
    for (const double n : {x, y, width, height}) numbers.push_back(static_cast<float>(n));
  return tableImage("floor", BWData::withBytes(numbers.data(), numbers.size() * sizeof(float)), places.size(), 1,
                    kVLFormatRGBAf, false);
}

}  // namespace

Ref<VLImage> withMipmaps(const Ref<VLImage>& floor, const Ref<VLImage>& tile, const LXMatrix3& toUnit) {
  const auto [w, h] = LXSize{tile->extent().width, tile->extent().height};
  if (isSampledNearest(tile) || std::max(w, h) > kLargestTexture) return floor;
  const LXMatrix3 toTile = LXMatrix3Multiply({w, 0, 0, 0, h, 0, 0, 0, 1}, toUnit);
  const auto x = rowOf(toTile, 0), y = rowOf(toTile, 1), depth = rowOf(toTile, 2);
  const Region nearOnly = [](int, const LXRect& r) { return LXRectUnion(r, {0, 0, 1, 1}); };
  // Only the plane, image 0, is read in place. The levels and the table are requested whole.
  const Region all = [](int image, const LXRect& r) { return image ? LXRectInfinite : r; };
  const std::vector<LXRect> places = placesOfHalved({w, h});
  return kernelImage(
      VL::_floorOfMeans, LXRectInfinite, all,
      {kernelImage(VL::_nearFloor, LXRectInfinite, nearOnly, floor, {x, y, depth}), halvedTiles(atOrigin(tile), places),
       tableOf(places), places.size(), vec(1 / w, 1 / h), x, y, depth});
}
