// The box around the red pixels of a region.
#include <cmath>

#include "filters/reduction/red-bounds.vlkl.h"
#include "filters/reduction/reduction-filter.h"

namespace {

// Large masks are reduced first, in a way that loses none of their pixels.
Ref<VLImage> ofModerateSize(const Ref<VLImage>& mask) {
  constexpr double kMostSize = 1024;
  const LXRect all = mask->extent();
  const double w = std::min(all.width, kMostSize), h = std::min(all.height, kMostSize);
  if (w == all.width && h == all.height) return mask;
  const double scale = h / all.height;
  return mask
      ->imageByApplyingFilter("VLMaximumScaleTransform",
                              {{"inputScale", scale}, {"inputAspectRatio", w / all.width / scale}})
      ->imageByCroppingToRect({0, 0, w, h});
}

class VLAreaBoundsRed final : public VLAreaReductionFilter {
  VL_FILTER(VLAreaBoundsRed, VLAreaReductionFilter, "18", "15.0",
            {Reduction, Video, StillImage, HighDynamicRange, BuiltIn},
            "Answers one pixel with the box around all red in a rectangle: x, y, width and height, as parts of it.")

  Ref<VLImage> output() override {
    const Ref<VLImage> image = offsetAndCrop();
    if (!image) return VLImage::emptyImage();
    const auto mask = ofModerateSize(kernelImage(VL::_redThreshold, image->extent(), {image}));
    double w = mask->extent().width, h = mask->extent().height;
    if (!(w > 0 && h > 0)) return VLImage::emptyImage();
    auto boxes = kernelImage(VL::_maskBoundsInit, mask->extent(), {mask, vec(1 / w, 1 / h)});
    while (w > 1 || h > 1) {
      w = std::ceil(w / 2), h = std::ceil(h / 2);
      boxes = kernelImage(VL::_maskBoundsReduce, {0, 0, w, h}, scaledBy(2), {boxes});
    }
    return kernelImage(VL::_maskBoundsPost, boxes->extent(), {boxes});
  }
};

}  // namespace
