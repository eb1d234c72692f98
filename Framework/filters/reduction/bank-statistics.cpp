/*
 * Measures an image with the statistics kernels of the bank and answers a short row of float
 * pixels. Each public function hands its image to a shared processor and says how many results it
 * expects. The processor passes the image's full extent along as an argument, because process()
 * may see only a part of the input and must tell the kernel where that part lies. The subclasses
 * differ only in the kernel they create.
 */
#include "filters/reduction/bank-statistics.h"

#include "filters/bank-processor.h"
#include "filters/processor-rows.h"

namespace {

class StatisticsProcessor : public RegionProcessor {
 public:
  // Returns a row of `count` pixels.
  Ref<VLImage> of(const Ref<VLImage>& image, double count) const {
    constexpr double kMostCount = 32768;
    // Rows and columns yield one result each, so a long side can exceed the limit. The caller then
    // gets null in place of an image.
    if (count > kMostCount) return nullptr;
    return applyWithExtent({0, 0, count, 1}, {image}, {{"region", VLVector::vectorWithLXRect(image->extent())}});
  }
  // Half floats would lose the share of a few pixels among millions.
  VLFormat outputFormat(const Ref<BWDictionary>&) const final { return kVLFormatRGBAf; }
  bool canReduceOutputChannels() const final { return true; }
  bool _joinsParts() const final { return true; }

 private:
  virtual Ref<QKBImageStatistics> kernel(const Ref<QRNDevice>&) const = 0;
  bool process(const Call& call) const final {
    const auto statistic = kernel(call.device);
    if (!statistic) return false;
    const LXRect all = regionOf(call.arguments), part = call.input._part();
    // The place of the part within the region, followed by the size of the whole region. A part
    // that begins at x = 4096 of a region that begins at 0 gets the offset 4096.
    statistic->setPart({part.x - all.x, part.y - all.y, all.width, all.height});
    call.readOnly(*statistic, part);
    return call.encode(statistic);
  }
};

// Further arguments are passed to the kernel after the device; without any, the comma disappears
// too.
#define VL_STATISTIC(Self, Kernel, ...)                                           \
  class Self final : public StatisticsProcessor {                                 \
    VL_PROCESSOR(Self)                                                            \
    Ref<QKBImageStatistics> kernel(const Ref<QRNDevice>& device) const override { \
      return Kernel::withDevice(device __VA_OPT__(, ) __VA_ARGS__);               \
    }                                                                             \
  };
// Only row means and moments depend on which row is the lowest, so only they are told the order of
// rows.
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
