/*
 * Moves a bordered tile so that its content begins at the origin, and repeats it at its size
 * without the border.
 */
#include "filters/tile/padded-tile.h"

#include "filters/filter-kit.h"
#include "filters/tile/tile.vlkl.h"

Ref<VLImage> paddedTileRepeated(const Ref<VLImage>& padded) {
  const Ref<VLImage> tile = padded->imageByApplyingTransform({1, 0, 0, 1, -1, -1});
  const LXRect all = tile->extent();
  // A padded width of 102 repeats every 100 pixels.
  const double width = all.width - 2, height = all.height - 2;
  return kernelImage(VL::_tile, LXRectInfinite, [all](int, const LXRect&) { return all; }, tile,
                     {vec(0, 0), vec(width, height, 1 / width, 1 / height)});
}
