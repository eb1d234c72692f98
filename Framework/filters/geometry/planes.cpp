// Converts between interleaved and planar channels. Trained models take and return images with planar channels.
#include "filters/filter-kit.h"
#include "filters/geometry/planes.vlkl.h"

namespace {

#define PLANE_CATEGORIES {TileEffect, Video, Interlaced, StillImage, HighDynamicRange, BuiltIn, TavrinPrivate}

class VLPlanarize : public VLFilter {
  VL_FILTER(VLPlanarize, VLFilter, .categories = PLANE_CATEGORIES,
            .about = "Changes how the channels of a picture are laid out.")
  VL_INPUT(VLImage, inputImage);

 protected:
  // Converts an image with `from` planes into one with `to` planes, both stacked from y = 0.
  Ref<VLImage> repacked(const VL::GeneralKernel& kernel, int from, int to) const {
    const LXRect e = inputImage->extent();
    if (LXRectIsEmpty(e) || isEndless(*this, inputImage)) return nullptr;
    const double tileSize = e.height / from;
    const Region columns = [height = e.height](int, const LXRect& r) { return LXRect{r.x, 0, r.width, height}; };
    const auto image = inputImage->imageByApplyingTransform(LXAffineTransformMakeTranslation(0, -e.y));
    const LXRect extent = LXRectIntegral({e.x, 0, e.width, tileSize * to});
    // A result with one channel has no alpha, and so can't be transparent around the extent: it is cropped.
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
