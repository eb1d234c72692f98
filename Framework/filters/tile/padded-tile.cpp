#include "filters/tile/padded-tile.h"

#include "filters/filter-kit.h"
#include "filters/tile/tile.vlkl.h"

Ref<VLImage> paddedTileRepeated(const Ref<VLImage>& padded) {
  const Ref<VLImage> tile = padded->imageByApplyingTransform({1, 0, 0, 1, -1, -1});
  const LXRect all = tile->extent();
  const double size = all.width - 2;
  return kernelImage(VL::_tile, LXRectInfinite, [all](int, const LXRect&) { return all; }, tile,
                     {vec(0, 0), vec(size, size, 1 / size, 1 / size)});
}
