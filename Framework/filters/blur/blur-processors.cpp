/*
 * Wraps kernels of the bank as image processors and offers them as functions on images. Each
 * function checks sizes, chooses the extent of the result and passes its numbers in a dictionary
 * to a shared processor. The processors hold no settings of their own: roiForInput and rowKernel
 * read the same dictionary later, so keys must agree on both sides. Sizes that the checks let
 * through can still fail at that point, when rowKernel returns nil.
 */
#include "filters/blur/blur-processors.h"

#include <algorithm>
#include <cmath>

#include "Quarn/Bank/GaussianSteps.h"
#include "filters/bank-processor.h"
#include "filters/processor-rows.h"

namespace {

float sigmaOf(const BWDictionary& arguments) { return arguments["sigma"]->floatValue(); }

// Wide blurs read further than three sigmas. With a smaller region, seams would show between tiles.
LXRect readByBlur(const LXRect& r, float sigma) {
  // The larger of both reaches counts. For a sigma of 4 that is at least 12 pixels, so a tile 100
  // wide reads at least 124.
  const double reach = std::max(3.0 * sigma, static_cast<double>(QKBImageGaussianBlur::reachForSigma(sigma)));
  return LXRectInset(r, -reach, -reach);
}

// Only "floats" asks for a certain output format, RGBAf; otherwise the format is left open with 0.
class VLBlurProcessor final : public RowProcessor {
  VL_PROCESSOR(VLBlurProcessor)

  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect& r) const override {
    return readByBlur(r, sigmaOf(*arguments));
  }
  VLFormat outputFormat(const Ref<BWDictionary>& arguments) const override {
    return (*arguments)["floats"]->boolValue() ? kVLFormatRGBAf : 0;
  }
  bool canReduceOutputChannels() const override { return true; }
  std::string logDescription(const Ref<BWDictionary>& arguments) const override {
    return bwFormat("VLBlurProcessor-%@", (*arguments)["sigma"]);
  }

 private:
  Ref<QKBUnaryImageKernel> rowKernel(const Ref<QRNDevice>& device, const BWDictionary& arguments) const override {
    return QKBImageGaussianBlur::withDevice(device, sigmaOf(arguments));
  }
};

// Reads as far as a blur of the same sigma, since sharpening adds the difference between the
// picture and its blur.
class VLUnsharpMaskProcessor final : public RowProcessor {
  VL_PROCESSOR(VLUnsharpMaskProcessor)

  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect& r) const override {
    return readByBlur(r, sigmaOf(*arguments));
  }

 private:
  Ref<QKBUnaryImageKernel> rowKernel(const Ref<QRNDevice>& device, const BWDictionary& arguments) const override {
    return QKBImageUnsharpMask::withDevice(device, sigmaOf(arguments), arguments["intensity"]->floatValue());
  }
};

// Region of interest of kernels that read "w" × "h" pixels around each.
LXRect readByRectangle(const LXRect& r, const BWDictionary& arguments) {
  // A width of 5 reads 2 pixels to each side, a width of 1 none. This agrees with the margins of
  // `grown` for odd sizes only: for 4 it gives 1, not 2.
  return LXRectInset(r, -((arguments["w"]->intValue() - 1) / 2), -((arguments["h"]->intValue() - 1) / 2));
}

// A convolution with the argument "weights", or a box blur without it.
class VLConvolutionProcessor final : public RowProcessor {
  VL_PROCESSOR(VLConvolutionProcessor)

  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect& r) const override {
    return readByRectangle(r, *arguments);
  }
  std::string logDescription(const Ref<BWDictionary>& arguments) const override {
    if (!(*arguments)["weights"]) return "VLConvolutionProcessor-Box";
    return bwFormat("VLConvolutionProcessor-%@x%@", (*arguments)["w"], (*arguments)["h"]);
  }

 private:
  Ref<QKBUnaryImageKernel> rowKernel(const Ref<QRNDevice>& device, const BWDictionary& arguments) const override {
    const size_t w = arguments["w"]->intValue(), h = arguments["h"]->intValue();
    const auto given = as<VLVector>(arguments["weights"]);
    if (!given) return QKBImageBox::withDevice(device, w, h);
    float weights[7 * 7];
    // The first test keeps the copying within the given weights, the second within the array. 3 ×
    // 3 needs exactly 9 values; 9 × 9 would be 81, more than the 49 there is room for. After nil,
    // NeighborhoodProcessor::process returns false.
    if (w * h != given->count() || w * h > std::size(weights)) return nullptr;
    // If textures begin with the bottom row and h is 3, row 0 takes the given row 2, row 1 stays,
    // and row 2 takes row 0.
    for (size_t row = 0; row < h; ++row)  // copies the rows in the order in which textures have them
      std::copy_n(given->_values() + (topRowFirst() ? row : h - 1 - row) * w, w, weights + row * w);
    const auto convolution = QKBImageConvolution::withDevice(device, w, h, weights);
    if (convolution) convolution->setBias(arguments["bias"]->floatValue());
    return convolution;
  }
};

class VLMedianProcessor final : public RowProcessor {
  VL_PROCESSOR(VLMedianProcessor)

  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect& r) const override {
    // A width of 3 reads one pixel to each side.
    const int reach = (*arguments)["w"]->intValue() / 2;
    return LXRectInset(r, -reach, -reach);
  }
  bool canReduceOutputChannels() const override { return true; }
  std::string logDescription(const Ref<BWDictionary>& arguments) const override {
    return bwFormat("VLMedianProcessor-%@", (*arguments)["w"]);
  }

 private:
  Ref<QKBUnaryImageKernel> rowKernel(const Ref<QRNDevice>& device, const BWDictionary& arguments) const override {
    return QKBImageMedian::withDevice(device, arguments["w"]->intValue());
  }
};

class VLMorphologyProcessor final : public RowProcessor {
  VL_PROCESSOR(VLMorphologyProcessor)

  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect& r) const override {
    return readByRectangle(r, *arguments);
  }
  bool canReduceOutputChannels() const override { return true; }
  std::string logDescription(const Ref<BWDictionary>& arguments) const override {
    return bwFormat("VLMorphologyProcessor-%s%@x%@", (*arguments)["doMin"]->boolValue() ? "Min" : "Max",
                    (*arguments)["w"], (*arguments)["h"]);
  }

 private:
  Ref<QKBUnaryImageKernel> rowKernel(const Ref<QRNDevice>& device, const BWDictionary& arguments) const override {
    const size_t w = arguments["w"]->intValue(), h = arguments["h"]->intValue();
    // The choice between minimum and maximum travels as an argument, so one processor serves both.
    if (arguments["doMin"]->boolValue()) return QKBImageAreaMin::withDevice(device, w, h);
    return QKBImageAreaMax::withDevice(device, w, h);
  }
};

LXRect grown(const Ref<VLImage>& image, int width, int height) {
  return LXRectInset(image->extent(), -(width / 2), -(height / 2));
}

// Larger rectangles take two passes, for the row and the column: in one pass, their tiles would be mostly margin.
bool takesTwoPasses(int width, int height) { return std::min(width, height) > 1 && std::max(width, height) > 64; }

}  // namespace

Ref<VLImage> bankGaussianBlur(const Ref<VLImage>& image, double sigma, const LXRect& extent, bool inFloats) {
  // Written as a negation so that NaN is refused too. A sigma of 0 is allowed.
  if (!(sigma >= 0 && sigma <= QKBImageGaussianBlur::kMostSigma)) return nullptr;
  // Computes a border of one pixel, and crops it away: renders read a pixel beyond an extent, which must be
  // transparent.
  return VLBlurProcessor::shared()
      .applyWithExtent(LXRectInset(extent, -1, -1), {image}, {{"sigma", sigma}, {"floats", inFloats}})
      ->imageByCroppingToRect(extent);
}

Ref<VLImage> bankUnsharpMask(const Ref<VLImage>& image, double sigma, double intensity) {
  // Small sigmas are refused because the matrix form has slightly different weights there. The
  // upper limit is compared as a float, since the kernel gets a float and rounding could lift a
  // sigma just below the limit onto it.
  if (!(sigma > kWidestGaussianMatrix && static_cast<float>(sigma) < QKBGaussianSteps::kWide)) return nullptr;
  return VLUnsharpMaskProcessor::shared().applyWithExtent(image->extent(), {image},
                                                          {{"sigma", sigma}, {"intensity", intensity}});
}

Ref<VLImage> bankConvolution(const Ref<VLImage>& image, int width, int height, double bias,
                             const Ref<VLVector>& weights) {
  // With a bias even the empty surroundings get a value, so the result has no bounds. Without one,
  // it ends half a matrix beyond the image.
  return VLConvolutionProcessor::shared().applyWithExtent(
      std::fabs(bias) < 1e-10 ? grown(image, width, height) : LXRectInfinite, {image},
      {{"w", width}, {"h", height}, {"bias", bias}, {"weights", weights}});
}

Ref<VLImage> bankBox(const Ref<VLImage>& image, int width, int height) {
  if (!image || std::max(width, height) > QKBImageBox::kMostSize) return nullptr;
  // The mean over a rectangle is the mean of its row means, so two passes give the same box. 101 ×
  // 101 becomes 101 × 1 and then 1 × 101; each has a side of 1, which ends the recursion. If the
  // first pass returns nil, the test above passes that on.
  if (takesTwoPasses(width, height)) return bankBox(bankBox(image, width, 1), 1, height);
  return VLConvolutionProcessor::shared().applyWithExtent(grown(image, width, height), {image},
                                                          {{"w", width}, {"h", height}});
}

Ref<VLImage> bankMedian(const Ref<VLImage>& image) {
  // Keeps the extent of the image, although the median also reads a pixel beyond it.
  return VLMedianProcessor::shared().applyWithExtent(image->extent(), {image}, {{"w", 3}});
}

Ref<VLImage> bankMorphology(const Ref<VLImage>& image, int width, int height, bool minimum) {
  if (!image || std::max(width, height) > QKBAreaKernel::kMostSize) return nullptr;
  if (width == 1 && height == 1) return image;
  if (takesTwoPasses(width, height))
    return bankMorphology(bankMorphology(image, width, 1, minimum), 1, height, minimum);
  // A minimum shrinks the image, because near the border it takes in the transparent surroundings:
  // a width of 5 removes 2 columns on each side. A maximum spreads the image by as much.
  return VLMorphologyProcessor::shared().applyWithExtent(
      minimum ? LXRectInset(image->extent(), width / 2, height / 2) : grown(image, width, height), {image},
      {{"w", width}, {"h", height}, {"doMin", minimum}});
}
