#include "filters/reduction/bank-statistics.h"

#include "filters/bank-processor.h"
#include "filters/processor-rows.h"

namespace {

class StatisticsProcessor : public RegionProcessor {
 public:
  // A row of so many pixels.
  Ref<VLImage> of(const Ref<VLImage>& image, double count) const {
    const LXRect region = image->extent();
    if (std::max(region.width, region.height) > kMostSize) return nullptr;
    return applyWithExtent({0, 0, count, 1}, {image}, {{"region", VLVector::vectorWithLXRect(region)}});
  }
  // Half floats lose the share of a few pixels among millions.
  VLFormat outputFormat(const Ref<BWDictionary>&) const final { return kVLFormatRGBAf; }
  bool canReduceOutputChannels() const final { return true; }

 private:
  virtual Ref<QKBUnaryImageKernel> kernel(const Ref<QRNDevice>&) const = 0;
  bool process(const Call& call) const final {
    const auto statistic = kernel(call.device);
    if (!statistic) return false;
    call.readOnly(*statistic, regionOf(call.arguments));
    return call.encode(statistic);
  }
};

#define VL_STATISTIC(Self, Kernel, ...)                                            \
  class Self final : public StatisticsProcessor {                                  \
    VL_PROCESSOR(Self)                                                             \
    Ref<QKBUnaryImageKernel> kernel(const Ref<QRNDevice>& device) const override { \
      return Kernel::withDevice(device __VA_OPT__(, ) __VA_ARGS__);                \
    }                                                                              \
  };
VL_STATISTIC(VLAreaAverageProcessor, QKBImageStatisticsMean)
VL_STATISTIC(VLColumnAverageProcessor, QKBImageStatisticsColumnMeans)
VL_STATISTIC(VLRowAverageProcessor, QKBImageStatisticsRowMeans, topRowFirst())
VL_STATISTIC(VLAreaMinMaxProcessor, QKBImageStatisticsMinAndMax)
VL_STATISTIC(VLAreaMomentsProcessor, QKBImageStatisticsMoments, topRowFirst())

}  // namespace

Ref<VLImage> bankMean(const Ref<VLImage>& image) { return VLAreaAverageProcessor::shared().of(image, 1); }
Ref<VLImage> bankColumnMeans(const Ref<VLImage>& image) {
  return VLColumnAverageProcessor::shared().of(image, image->extent().width);
}
Ref<VLImage> bankRowMeans(const Ref<VLImage>& image) {
  return VLRowAverageProcessor::shared().of(image, image->extent().height);
}
Ref<VLImage> bankMinAndMax(const Ref<VLImage>& image) { return VLAreaMinMaxProcessor::shared().of(image, 2); }
Ref<VLImage> bankRedMoments(const Ref<VLImage>& image) { return VLAreaMomentsProcessor::shared().of(image, 1); }
