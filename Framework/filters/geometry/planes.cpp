// Between colours side by side and one channel after the other, which is how learned models take and give pictures.
#include "filters/filter-kit.h"
#include "filters/geometry/planes.vlkl.h"

namespace {

#define PLANE_CATEGORIES {TileEffect, Video, Interlaced, StillImage, HighDynamicRange, BuiltIn, TavrinPrivate}

class VLPlanarize : public VLFilter {
  VL_FILTER(VLPlanarize, VLFilter, .categories = PLANE_CATEGORIES,
            .about = "Changes how the channels of a picture are laid out.")
  VL_INPUT(VLImage, inputImage);

 protected:
  // From an image of so many planes to one of so many, each counted from y = 0.
  Ref<VLImage> repacked(const VL::GeneralKernel& kernel, int from, int to) const {
    const LXRect e = inputImage->extent();
    if (LXRectIsEmpty(e) || isEndless(*this, inputImage)) return nullptr;
    const double tileSize = e.height / from;
    const Region columns = [height = e.height](int, const LXRect& r) { return LXRect{r.x, 0, r.width, height}; };
    const auto image = inputImage->imageByApplyingTransform(LXAffineTransformMakeTranslation(0, -e.y));
    const LXRect extent = LXRectIntegral({e.x, 0, e.width, tileSize * to});
    // One channel has no alpha that could be clear around the extent.
    if (to > 1) return kernelImage(kernel, extent, columns, {image, tileSize});
    return kernelImage(kernel, LXRectInfinite, columns, {image, tileSize})->imageByCroppingToRect(extent);
  }
};

#define REPACKING(Self, kernel, from, to, text)                                 \
  class Self final : public VLPlanarize {                                       \
    VL_FILTER(Self, VLPlanarize, .categories = PLANE_CATEGORIES, .about = text) \
    Ref<VLImage> output() override { return repacked(VL::kernel, from, to); }   \
  };
REPACKING(VLInterleavedToPlanar3, _interleavedToPlanar3, 1, 3,
          "Stacks the blue, green and red of a picture, from the bottom up, in an image of one channel.")
REPACKING(VLInterleavedToPlanar4, _interleavedToPlanar4, 1, 4,
          "Stacks the alpha, blue, green and red of a picture, from the bottom up, in an image of one channel.")
REPACKING(VLPlanarToInterleaved3, _planarToInterleaved3, 3, 1,
          "Makes an opaque picture of its blue, green and red, which are stacked from the bottom up.")
REPACKING(VLPlanarToInterleaved4, _planarToInterleaved4, 4, 1,
          "Makes a picture of its alpha, blue, green and red, which are stacked from the bottom up.")

}  // namespace
