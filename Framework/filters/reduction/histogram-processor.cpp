/*
 * Counts the pixels of a region into bins on the device. The values are first turned into bin
 * numbers, except with 256 bins, where bytes already are such numbers. The processor then lets QKB
 * count them into a buffer, and a compute function turns that buffer into a row of float pixels.
 * All steps have to agree on unitOfBins(), the distance between the values of neighbouring bins.
 */
#include "filters/reduction/histogram-processor.h"

#include <algorithm>
#include <bit>

#include "Quarn/Quarn.h"
#include "filters/bank-processor.h"
#include "filters/reduction/area-histogram.vlkl.h"

namespace {

constexpr uint32_t kByteValues = 256;

class VLAreaHistogramProcessor final : public RegionProcessor {
  VL_PROCESSOR(VLAreaHistogramProcessor)

  VLFormat formatForInputAtIndex(int, const Ref<BWDictionary>& arguments) const override {
    // Up to 256 bins, a bin number times 1/255 is exactly a byte. Larger numbers need half floats,
    // which hold whole numbers exactly up to 2048.
    return binsOf(arguments) > kByteValues ? kVLFormatRGBAh : kVLFormatBGRA8;
  }
  // Half floats would end at 65504 pixels, and lose small counts.
  VLFormat outputFormat(const Ref<BWDictionary>&) const override { return kVLFormatRGBAf; }
  bool _joinsParts() const override { return true; }
  std::string logDescription(const Ref<BWDictionary>& arguments) const override {
    return bwFormat("VLAreaHistogramQKB_%ubins", binsOf(arguments));
  }

 private:
  static uint32_t binsOf(const Ref<BWDictionary>& arguments) { return (*arguments)["bins"]->intValue(); }

  bool process(const Call& call) const override {
    // The histogram has at least 256 entries, even for fewer bins: 100 bins fill the first 100
    // entries. The conversion gets both numbers, because the layout of the buffer follows the
    // entries and the length of the row follows the bins.
    const uint32_t bins = binsOf(call.arguments), entries = std::max(bins, kByteValues);
    const float scale = (*call.arguments)["scale"]->floatValue();
    QKBImageHistogramInfo info{.numberOfHistogramEntries = entries, .histogramForAlpha = true};
    // Bins begin half a step early, so that values count in the nearest one, even if reading the source decodes them.
    std::fill_n(info.minPixelValue, 4, -0.5f * unitOfBins(bins));
    // For 256 entries the range is -0.5/255 to 255.5/255, so each entry is 1/255 wide and the byte
    // 7 lies in the middle of entry 7. For 1024 it is -0.5 to 1023.5.
    std::fill_n(info.maxPixelValue, 4, (static_cast<float>(entries) - 0.5f) * unitOfBins(bins));
    const auto histogram = QKBImageHistogram::withDevice(call.device, info);
    const auto conversion = pipelineOfFunction("convertQKBHistogram");
    if (!histogram || !conversion) return false;
    const Ref<QRNTexture> source = call.input.quarnTexture();
    const auto counts =
        call.device->newBufferWithLength(histogram->histogramSizeForSourceFormat(source->pixelFormat()));
    if (!counts) return false;
    call.readOnly(*histogram, call.input._part());
    histogram->encodeToCommandBuffer(call.commands, source, counts, 0);

    const auto encoder = call.commands->computeCommandEncoder();
    encoder->setComputePipelineState(conversion);
    // The indices 0 to 4 are the argument slots of convertQKBHistogram and must change together
    // with it.
    encoder->setBytes(&bins, sizeof bins, 0);
    encoder->setBytes(&entries, sizeof entries, 1);
    encoder->setBytes(&scale, sizeof scale, 2);
    encoder->setBuffer(counts, 0, 3);
    const uint32_t isFirst = call.input.roiTileIndex() == 0;
    encoder->setBytes(&isFirst, sizeof isFirst, 4);
    encoder->setTexture(call.output.quarnTexture(), 0);
    // One group takes as many bins as the pipeline allows, and the number of groups is rounded up.
    // With 1000 bins and a limit of 512, two groups make 1024 threads, so the last ones have
    // positions past the row.
    const uint64_t threads = std::min<uint64_t>(std::bit_ceil(bins), conversion->maxTotalThreadsPerThreadgroup());
    encoder->dispatchThreadgroups({(bins + threads - 1) / threads, 1, 1}, {threads, 1, 1});
    encoder->endEncoding();
    return true;
  }
};

}  // namespace

Ref<VLImage> inNumbersOfBins(const Ref<VLImage>& image, int bins) {
  if (bins == kByteValues) return image;
  // With fewer than 256 bins, white belongs to the last one, as for bytes.
  const double steps = bins < 256 ? bins * 255 / 256.0 : bins;
  // With 100 bins, white becomes 100 * 255 / 256 = 99.6 and so lies in bin 99. With 1000 bins it
  // becomes 1000, one past the end, which is why the kernel also gets the last bin's number.
  return kernelImage(VL::_VLAreaHistogramBin, image->extent(), {image, steps, bins - 1, unitOfBins(bins)});
}

Ref<VLImage> bankHistogram(const Ref<VLImage>& image, const LXRect& region, int bins, double scale) {
  return VLAreaHistogramProcessor::shared().applyWithExtent(
      {0, 0, static_cast<double>(bins), 1}, {inNumbersOfBins(image, bins)},
      {{"region", VLVector::vectorWithLXRect(region)}, {"bins", bins}, {"scale", scale}});
}
