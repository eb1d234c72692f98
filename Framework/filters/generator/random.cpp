#include "filters/filter-kit.h"
#include "filters/tile/tile.vlkl.h"

namespace {

// The same noise everywhere and always, in all four channels.
class VLRandomGenerator final : public VLFilter {
  VL_FILTER(VLRandomGenerator, VLFilter, "6", "10.4", {Generator, Video, StillImage, BuiltIn},
            "Fills the plane with noise in all four channels.")

  Ref<VLImage> output() override {
    // A tile with a border that repeats the pixels across, so that no seam shows between pixels.
    const Ref<VLImage> tile = VLImage::noiseImagePadded()->imageByApplyingTransform({1, 0, 0, 1, -1, -1});
    const LXRect all = tile->extent();
    const double size = all.width - 2;
    return kernelImage(VL::_tile, LXRectInfinite, [all](int, const LXRect&) { return all; }, tile,
                       {vec(0, 0), vec(size, size, 1 / size, 1 / size)});
  }
};

}  // namespace
