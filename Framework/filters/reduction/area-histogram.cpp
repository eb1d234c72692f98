// How many pixels of a region fall into each of some bins of equal width, for each channel by itself.
#include <algorithm>
#include <array>
#include <cmath>
#include <memory>

#include "Pixway/Pixway.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLImageProcessorInOut.h"
#include "core/geometry.h"
#include "core/hash.h"
#include "core/log.h"
#include "core/settings.h"
#include "filters/reduction/area-histogram.vlkl.h"
#include "filters/reduction/histogram-processor.h"

namespace {

constexpr size_t kByteValues = 256;

// Up to 256 bins count bytes, which were scaled to their bins; more count floats from 0 to 1.
class Counts {
 public:
  using Bin = std::array<uint32_t, 4>;
  explicit Counts(size_t bins) : bins_(bins), entries_(std::max(bins, kByteValues)), part_(4 * entries_) {}
  const std::vector<Bin>& bins() const { return bins_; }

  // `red` is where that channel is stored: first or third.
  void addBytes(const Pixway_Buffer& pixels, size_t red) {
    PixwayHistogramCalculation_ARGB8888(pixels, std::array{table(red), table(1), table(2 - red), table(3)}.data());
    gather();
  }
  void addFloats(const Pixway_Buffer& pixels) {
    PixwayHistogramCalculation_ARGBFFFF(pixels, std::array{table(0), table(1), table(2), table(3)}.data(),
                                        static_cast<uint32_t>(entries_), 0, 1);
    gather();
  }
  void addHalves(const Pixway_Buffer& pixels) {
    const size_t numbers = 4 * pixels.width;
    std::vector<float> row(numbers);
    for (size_t y = 0; y < pixels.height; ++y) {
      PixwayConvert_Planar16FtoPlanarF({static_cast<char*>(pixels.data) + y * pixels.rowBytes, 1, numbers, 2 * numbers},
                                       {row.data(), 1, numbers, 4 * numbers});
      addFloats({row.data(), 1, pixels.width, 4 * numbers});
    }
  }

 private:
  uint32_t* table(size_t channel) { return &part_[channel * entries_]; }
  // What lies beyond the last bin belongs to it.
  void gather() {
    for (size_t k = 0; k < 4; ++k)
      for (size_t i = 0; i < entries_; ++i) bins_[std::min(i, bins_.size() - 1)][k] += table(k)[i];
  }

  std::vector<Bin> bins_;
  const size_t entries_;
  std::vector<uint32_t> part_;
};

// The input may hold more than the area.
Counts countsOf(VLImageProcessorInput& input, const LXRect& area, size_t bins) {
  Counts counts(bins);
  const LXRect& all = input.region();
  const auto* first = static_cast<const char*>(input.baseAddress());
  if (!first || !LXRectContainsRect(all, area)) return counts;
  const bool halves = input.format() == kVLFormatRGBAh;
  const double above = VL_FLIP_IMAGE_PROCESSOR() ? LXRectGetMaxY(all) - LXRectGetMaxY(area) : area.y - all.y;
  first += static_cast<size_t>(above) * input.bytesPerRow() + static_cast<size_t>(area.x - all.x) * (halves ? 8 : 4);
  const Pixway_Buffer pixels{const_cast<char*>(first), static_cast<size_t>(area.height),
                             static_cast<size_t>(area.width), input.bytesPerRow()};
  halves ? counts.addHalves(pixels) : counts.addBytes(pixels, input.format() == kVLFormatBGRA8 ? 2 : 0);
  return counts;
}

void writeRow(const Counts& counts, double scale, VLImageProcessorOutput& output) {
  const LXRect& r = output.region();
  std::vector<float> row(4 * counts.bins().size());
  for (size_t i = 0; i < row.size(); ++i) row[i] = static_cast<float>(counts.bins()[i / 4][i % 4] * scale);
  if (r.width == static_cast<double>(counts.bins().size()))
    PixwayConvert_PlanarFtoPlanar16F({row.data(), 1, row.size(), 4 * row.size()},
                                     {output.baseAddress(), 1, row.size(), output.bytesPerRow()});
}

Ref<VLImage> scaledToBins(const Ref<VLImage>& image, size_t bins) {
  if (bins >= kByteValues) return image;
  return kernelImage(VL::_VLAreaHistogramScale, image->extent(), {image, static_cast<double>(bins) / kByteValues});
}

Ref<VLImage> countedInMemory(const Ref<VLImage>& image, const LXRect& area, size_t bins, double scale) {
  VL::XXHashHelper hash;
  hash.add(IRectFromLXRect(area));
  hash.add(static_cast<int32_t>(bins));
  hash.add(scale);
  return scaledToBins(image, bins)
      ->imageWithExtent(
          {0, 0, static_cast<double>(bins), 1}, bwFormat("VLAreaHistogram_%dbins", bins), hash.digest(),
          bins > kByteValues ? kVLFormatRGBAh : kVLFormatBGRA8, kVLFormatRGBAh,
          {{kVLImageProcessorAllowPartialOutputRegion, false}}, [=](int, const LXRect&) { return area; },
          [=](const Ref<VLImageProcessorInput>& input, const Ref<VLImageProcessorOutput>& output) {
            writeRow(countsOf(*input, area, bins), scale, *output);
          });
}

class VLAreaHistogram final : public VLFilter {
  VL_FILTER(VLAreaHistogram, VLFilter, "8", "10.5", {Reduction, Video, StillImage, BuiltIn},
            "Answers a row of pixels with the histogram of each channel of a rectangle.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputExtent);
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0, .sliderMax = 1,
           .about = "What the bins of a channel sum to.");
  VL_INPUT(BWNumber, inputCount, .type = Scalar, .def = 64, .min = 1, .max = 2048, .sliderMin = 10, .sliderMax = 1000,
           .about = "The number of bins.");

  // A row of pixels, one for each bin. The counts of a channel add up to the scale.
  Ref<VLImage> output() override {
    if (!_inputsAreOK()) return nullptr;
    const LXRect area = _netExtent();
    const int bins = inputCount->intValue();
    if (LXRectIsEmpty(area) || inputScale->doubleValue() < 1e-6)
      return VLImage::imageWithColor(VLColor::clearColor())->imageByCroppingToRect(LXRectMake(0, 0, bins, 1));
    const double scale = inputScale->doubleValue() / (area.width * area.height);
    return withBankForm(countedInMemory(inputImage, area, bins, scale),
                        [&] { return bankHistogram(inputImage, area, bins, scale); });
  }

  // For each bin the counts of red, green, blue and alpha, in 32 bits.
  VL_OUTPUT(BWData, outputData) {
    if (!_inputsAreOK()) return nullptr;
    const LXRect area = _netExtent();
    Counts counts(inputCount->intValue());
    const size_t bins = counts.bins().size();
    if (!LXRectIsEmpty(area)) {
      const bool floats = bins > kByteValues;
      const auto width = static_cast<size_t>(area.width), height = static_cast<size_t>(area.height);
      const size_t row = width * (floats ? 16 : 4);
      const std::unique_ptr<void, decltype(&std::free)> memory(std::calloc(height, row), &std::free);
      if (!memory) return x_log("VLAreaHistogram failed to allocate memory.\n"), nullptr;
      VLContext::_singletonContext()->render(scaledToBins(inputImage, bins), memory.get(), static_cast<ptrdiff_t>(row),
                                             area, floats ? kVLFormatRGBAf : kVLFormatRGBA8,
                                             VLContext::defaultWorkingColorSpace());
      const Pixway_Buffer pixels{memory.get(), height, width, row};
      floats ? counts.addFloats(pixels) : counts.addBytes(pixels, 0);
    }
    return BWData::withBytes(counts.bins().data(), bins * sizeof(Counts::Bin));
  }

 private:
  // All pixels that the region touches.
  LXRect _netExtent() const {
    const LXRect r = LXRectIntersection(inputImage->extent(), inputExtent->LXRectValue());
    return LXRectIsEmpty(r) ? LXRectNull : LXRectIntegral(r);
  }
  bool _inputsAreOK() const {
    constexpr double kLargest = 32768;
    if (!inputImage) return false;
    if (const int bins = inputCount->intValue(); bins < 1 || bins > 2048)
      return x_log("VLAreaHistogram requires inputCount >= 1 and <= 2048\n"), false;
    if (const LXRect area = _netExtent(); area.width > kLargest || area.height > kLargest)
      return x_log("VLAreaHistogram area width or height is greater than 32768.\n"), false;
    return true;
  }
};

}  // namespace
