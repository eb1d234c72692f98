// Each channel becomes the median of its 3 × 3 neighbours: specks go, edges stay.
#include "filters/blur/blur-processors.h"
#include "filters/blur/median.vlkl.h"
#include "filters/blur/own-edge.h"

namespace {

class VLMedianFilter final : public VLFilter {
  VL_FILTER(VLMedianFilter, VLFilter, "9", "10.4", {Blur, StillImage, Video, BuiltIn},
            "Removes specks: each pixel becomes the median of the nine around it.")
  VL_INPUT(VLImage, inputImage);

  Ref<VLImage> output() override {
    if (LXRectIsEmpty(inputImage->extent())) return VLImage::emptyImage();
    // Clamped: otherwise most neighbours of a corner would be transparent, and so would their median.
    const auto endless = inputImage->imageByClampingToExtent();
    return endingLike(inputImage, withBankForm(kernelImage(VL::_median3x3, LXRectInfinite, grownBy(1),
                                                           {endless->imageBySamplingLinear()}),
                                               [&] { return bankMedian(endless); }));
  }
};

}  // namespace
