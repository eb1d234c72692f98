// The mean colour of a region.
#include <algorithm>
#include <cmath>

#include "filters/bank-processor.h"
#include "filters/reduction/area-average.vlkl.h"
#include "filters/reduction/reduction-filter.h"

namespace {

// A pass makes one pixel of each block; it runs as long as both sides exceed its limits.
struct Pass {
  const VL::GeneralKernel& kernel;
  int across, down;
  double limitX, limitY;
};
const Pass kPasses[] = {
    {VL::_areaAvg8, 8, 8, 4, 4},    {VL::_areaAvg4, 4, 4, 2, 2},     {VL::_areaAvg2, 2, 2, 1, 1},
    {VL::_vertAvg16, 1, 16, 0, 15}, {VL::_vertAvg8, 1, 8, 0, 7},     {VL::_vertAvg4, 1, 4, 0, 3},
    {VL::_vertAvg2, 1, 2, 0, 1},    {VL::_horizAvg16, 16, 1, 15, 0}, {VL::_horizAvg8, 8, 1, 7, 0},
    {VL::_horizAvg4, 4, 1, 3, 0},   {VL::_horizAvg2, 2, 1, 1, 0},
};

Ref<VLImage> averageByKernels(Ref<VLImage> image) {
  double w = image->extent().width, h = image->extent().height;
  double count = 1 / (w * h);
  for (const Pass& p : kPasses)
    while (w > p.limitX && h > p.limitY) {
      w = std::ceil(w / p.across), h = std::ceil(h / p.down);
      count *= p.across * p.down;
      image = kernelImage(p.kernel, {0, 0, w, h}, scaledBy(p.across, p.down), {image->imageBySamplingLinear()});
    }
  // Blocks that reach past the edge were divided by their full size.
  if (count == 1) return image;
  return image->imageByApplyingFilter("VLColorMatrix", {{"inputAVector", vec(0, 0, 0, count)}});
}

class VLAreaAverageProcessor final : public RegionProcessor {
  VL_PROCESSOR(VLAreaAverageProcessor)
  bool canReduceOutputChannels() const override { return true; }

 private:
  bool process(const Call& call) const override {
    const auto mean = QKBImageStatisticsMean::withDevice(call.device);
    if (!mean) return false;
    call.readOnly(*mean, regionOf(call.arguments));
    return call.encode(mean);
  }
};

class VLAreaAverage final : public VLReductionFilter {
  VL_FILTER(VLAreaAverage, VLReductionFilter, .about = "Answers one pixel with the mean colour of a rectangle.")

  Ref<VLImage> output() override {
    const Ref<VLImage> image = offsetAndCrop();
    if (!image) return VLImage::emptyImage();
    const LXRect region = image->extent();
    const double side = std::max(region.width, region.height);
    const Ref<VLImage> average = averageByKernels(image);
    if (side == 1 || side > RegionProcessor::kMostSize) return average;
    return withBankForm(average, [&] {
      return VLAreaAverageProcessor::shared().applyWithExtent({0, 0, 1, 1}, {image},
                                                              {{"region", VLVector::vectorWithLXRect(region)}});
    });
  }
};

}  // namespace
