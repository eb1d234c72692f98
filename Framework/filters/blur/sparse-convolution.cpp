// A convolution with any offsets, which may be far apart and between pixels.
#include <cmath>
#include <span>

#include "core/geometry.h"
#include "filters/blur/sparse-convolution.vlkl.h"
#include "filters/filter-kit.h"

namespace {

struct Tap {
  LXPoint offset;
  double weight;
};

// The kernel at index n - 1 takes n taps. The size of this array is also the size of a batch in
// VLConvolution, so the two can't drift apart.
constexpr const VL::GeneralKernel* kKernels[] = {&VL::_convolutionAdd_1, &VL::_convolutionAdd_2, &VL::_convolutionAdd_3,
                                                 &VL::_convolutionAdd_4, &VL::_convolutionAdd_5, &VL::_convolutionAdd_6,
                                                 &VL::_convolutionAdd_7, &VL::_convolutionAdd_8};

// Returns the whole pixels that the rectangle covers when it is moved by each offset, or back by each.
LXRect swept(const LXRect& r, std::span<const Tap> taps, double sign) {
  VL::Rectangle all;
  for (const Tap& tap : taps) all = all.Union(VL::Rectangle(r).translate(sign * tap.offset.x, sign * tap.offset.y));
  return LXRectIntegral(all);
}

// Cuts the numbers into vectors of `size`; the last one takes what is left, so five weights become
// vectors of four and one.
void appendAsVectors(Arguments& arguments, const std::vector<double>& numbers, size_t size) {
  for (size_t i = 0; i < numbers.size(); i += size)
    arguments.push_back(VLVector::vectorWithValues(&numbers[i], std::min(size, numbers.size() - i)));
}

Ref<VLImage> doConvolutionPass(const Ref<VLImage>& image, const std::vector<Tap>& taps, const Ref<VLImage>& sums) {
  std::vector<double> offsets, weights;
  for (const Tap& tap : taps) {
    offsets.insert(offsets.end(), {tap.offset.x, tap.offset.y});
    weights.push_back(tap.weight);
  }
  Arguments arguments{image, sums};
  // Up to three offsets get a vector of their own; from four on, two share one. Five taps thus
  // pass vectors of 4, 4 and 2 numbers, then weights of 4 and 1. The kernels' parameters must
  // match this layout.
  appendAsVectors(arguments, offsets, taps.size() < 4 ? 2 : 4);
  appendAsVectors(arguments, weights, 4);
  const Region region = [=](int input, const LXRect& r) { return input ? r : swept(r, taps, 1); };
  // A pixel reads at its place plus the offset, so the image shows up moved back by it: with an
  // offset of 3, columns 0 to 10 affect -3 to 7. The union keeps what earlier batches drew
  // elsewhere.
  return kernelImage(*kKernels[taps.size() - 1], LXRectUnion(swept(image->extent(), taps, -1), sums->extent()), region,
                     arguments);
}

class VLConvolution final : public VLFilter {
  VL_FILTER(VLConvolution, VLFilter,
            .about = "Adds up the colours at given offsets from each pixel, with given weights.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWArray, inputPoints, .about = "The offsets in pixels, as vectors.");
  VL_INPUT(BWArray, inputWeights, .about = "A number for each offset. They need not add up to 1.");
  VL_INPUT(BWNumber, inputLinearFilterModeEnabled, .about = "Has no effect.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputPoints || !inputWeights) return nullptr;
    const size_t count = inputPoints->count();
    if (count == 0 || inputWeights->count() != count) return nullptr;
    Ref<VLImage> sums = VLImage::emptyImage();
    std::vector<Tap> taps;
    for (size_t i = 0; i < count; ++i) {
      const auto point = as<VLVector>((*inputPoints)[i]);
      const LXPoint offset{static_cast<float>(point->X()), static_cast<float>(point->Y())};
      // The sum is infinite or NaN as soon as one coordinate is, so one test covers both.
      if (!std::isfinite(offset.x + offset.y)) return nullptr;
      taps.push_back({offset, (*inputWeights)[i]->floatValue()});
      // Runs a pass for every eight taps and for the remainder: 20 points take passes of 8, 8 and
      // 4, each adding to the sums so far. The exchange leaves `taps` empty for the next batch.
      if (taps.size() == std::size(kKernels) || i + 1 == count)
        sums = doConvolutionPass(inputImage, std::exchange(taps, {}), sums);
    }
    return sums;
  }
};

}  // namespace
