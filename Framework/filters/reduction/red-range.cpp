// The minimum and the maximum of red in a region, as the pixel (minimum, maximum, 0, 1).
#include "filters/reduction/bank-statistics.h"
#include "filters/reduction/red-range.vlkl.h"
#include "filters/reduction/reduction-filter.h"

namespace {

class VLAreaMinMaxRed final : public VLAreaReductionFilter {
  VL_FILTER(VLAreaMinMaxRed, VLAreaReductionFilter, "11", "10.13",
            {Reduction, Video, StillImage, HighDynamicRange, BuiltIn},
            "Answers one pixel with the least red of a rectangle in red, and the greatest in green.")
  const VL::GeneralKernel* _reduce4X4() const override { return &VL::_areaMinMaxRed16; }
  const VL::GeneralKernel* _reduce2X2() const override { return &VL::_areaMinMaxRed4; }
  const VL::GeneralKernel* _reduce1X4() const override { return &VL::_vertMinMaxRed4; }
  const VL::GeneralKernel* _reduce4X1() const override { return &VL::_horizMinMaxRed4; }

  Ref<VLImage> output() override {
    const auto image = offsetAndCrop();
    if (!image) return VLImage::emptyImage();
    // A single pixel takes no reduction pass, so its green would be taken for the maximum of red.
    if (image->extent() == LXRect{0, 0, 1, 1}) return onePixelOf(VL::_redOfMinMax, {image, image});
    return withBankForm(VLAreaReductionFilter::output(), [&]() -> Ref<VLImage> {
      const auto both = bankMinAndMax(image);
      return both ? onePixelOf(VL::_redOfMinMax, {pixelOfRow(both, 0), pixelOfRow(both, 1)}) : nullptr;
    });
  }
};

}  // namespace
