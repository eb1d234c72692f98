// The bounding box of a region's red pixels.
#include <cmath>

#include "filters/reduction/red-bounds.vlkl.h"
#include "filters/reduction/reduction-filter.h"

namespace {

// Red pixels are marked, each block of 4 x 4 gets a box, and boxes are joined in fours until one
// is left.
class VLAreaBoundsRed final : public VLAreaReductionFilter {
  VL_FILTER(VLAreaBoundsRed, VLAreaReductionFilter, "18", "15.0",
            {Reduction, Video, StillImage, HighDynamicRange, BuiltIn},
            "Answers one pixel with the box around all red in a rectangle: x, y, width and height, as parts of it, or "
            "of what of it lies on the image. "
            "In pixels they are to be rounded to the nearest whole ones.")

  Ref<VLImage> output() override {
    const Ref<VLImage> image = offsetAndCrop();
    if (!image) return VLImage::emptyImage();
    constexpr double kBlock = 4;
    double w = image->extent().width, h = image->extent().height;
    // Taken before w and h are reused as numbers of blocks, because boxes are measured in parts of
    // the image.
    const auto size = vec(1 / w, 1 / h);
    w = std::ceil(w / kBlock), h = std::ceil(h / kBlock);
    auto boxes = kernelImage(VL::_maskBoundsInit, {0, 0, w, h}, scaledBy(kBlock),
                             {kernelImage(VL::_redThreshold, image->extent(), {image}), size});
    // Rounding up keeps incomplete blocks at the edges: 100 x 50 pixels give 25 x 13 boxes, then
    // 13 x 7, 7 x 4, 4 x 2, 2 x 1 and 1 x 1.
    while (w > 1 || h > 1) {
      w = std::ceil(w / 2), h = std::ceil(h / 2);
      boxes = kernelImage(VL::_maskBoundsReduce, {0, 0, w, h}, scaledBy(2), {boxes});
    }
    return kernelImage(VL::_maskBoundsPost, boxes->extent(), {boxes});
  }
};

}  // namespace
