// Scales with windowed sinc functions: sharp, with a little ringing at hard edges.
#include <cmath>

#include "Velorin/image/smaller-copies.h"
#include "core/geometry.h"
#include "filters/bank-processor.h"
#include "filters/geometry/lanczos-scale.vlkl.h"
#include "filters/geometry/scaling-pass.h"

namespace {

// The number of lobes for reductions and for enlargements.
constexpr double kLobesDown = 3, kLobesUp = 2;
// Factors that are this close to a half or to 1 count as such.
constexpr double kHalf = 0.50001, kWhole = 0.99999;

Ref<VLImage> halvedAcross(const Ref<VLImage>& image) {
  return scaled(image, VL::_lanczosDown2, ScalingPass::horizontal(0.5, kLobesDown), {vec(2, 1, 1, 0)});
}
Ref<VLImage> halvedDown(const Ref<VLImage>& image) {
  return scaled(image, VL::_lanczosDown2, ScalingPass::vertical(0.5, kLobesDown), {vec(1, 2, 0, 1)});
}

// `image` is clamped to `picture`.
Ref<VLImage> scaledByKernels(Ref<VLImage> image, const LXRect& picture, double sx, double sy) {
  const double allX = sx, allY = sy;
  const auto soFar = [&] { return clampedNearby(image, picture, allX / sx, allY / sy); };
  for (; sx < kHalf && sy < kHalf; sx *= 2, sy *= 2) image = halvedDown(halvedAcross(soFar()));
  for (; sx < kHalf; sx *= 2) image = halvedAcross(soFar());
  for (; sy < kHalf; sy *= 2) image = halvedDown(soFar());
  if (sx < kWhole)
    image = scaled(image, VL::_lanczosDownH, ScalingPass::horizontal(sx, kLobesDown), {vec(1 / sx, 1, 1, 0)});
  if (sy < kWhole)
    image = scaled(image, VL::_lanczosDownV, ScalingPass::vertical(sy, kLobesDown), {vec(1, 1 / sy, 0, 1)});
  if (sx > 1.00001) image = scaled(image, VL::_lanczosUpH, ScalingPass::horizontal(sx, kLobesUp), {1 / sx});
  if (sy > 1.00001) image = scaled(image, VL::_lanczosUpV, ScalingPass::vertical(sy, kLobesUp), {1 / sy});
  return image;
}

class VLLanczosProcessor final : public RowProcessor {
  VL_PROCESSOR(VLLanczosProcessor)

  Ref<VLImage> reduced(const Ref<VLImage>& image, double sx, double sy, bool last) const {
    const LXRect extent = VL::Rectangle(image->extent()).scale(sx, sy).inset(-kLobesDown, -kLobesDown).integralize(0);
    return applyWithExtent(extent, {image}, {{"x", sx}, {"y", sy}, {"last", last}});
  }
  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect& r) const override {
    constexpr double kReach = QKBImageLanczosScale::kReach;
    return VL::Rectangle(r)
        .scale(1 / (*arguments)["x"]->doubleValue(), 1 / (*arguments)["y"]->doubleValue())
        .inset(-kReach, -kReach)
        .integralize(0);
  }

 private:
  Ref<QKBUnaryImageKernel> rowKernel(const Ref<QRNDevice>& device, const BWDictionary& arguments) const override {
    return QKBImageLanczosScale::withDevice(device, arguments["x"]->doubleValue(), arguments["y"]->doubleValue(),
                                            arguments["last"]->boolValue());
  }
};

// Whether the kernel bank suits the reduction. A processor's input is rendered as a whole, with a margin of some pixels
// of the result. Below a sixteenth of the size that margin may be many times larger than the image, unless the result
// is large. Huge images are made in tiles, which all have the margin, so the result must be larger still.
bool suitsBank(const LXRect& picture, double sx, double sy) {
  if (std::max(sx, sy) > 1) return false;
  const double least = picture.width * picture.height <= 1 << 27 ? 32 : 256;
  return std::min(sx, sy) >= 1.0 / 16 || std::min(picture.width * sx, picture.height * sy) >= least;
}

Ref<VLImage> reducedByBank(Ref<VLImage> image, const LXRect& picture, double sx, double sy) {
  if (!suitsBank(picture, sx, sy)) return nullptr;
  const auto stepOf = [](double s) { return s < kHalf ? 0.5 : s < kWhole ? s : 1; };
  while (std::min(sx, sy) < kWhole) {
    const double x = stepOf(sx), y = stepOf(sy);
    sx /= x, sy /= y;
    image = VLLanczosProcessor::shared().reduced(image, x, y, std::min(sx, sy) >= kWhole);
  }
  return image;
}

// Returns the factor by which the decoder should scale a photo that isn't decoded yet, since decoders can halve images
// at no cost. The last halvings are left to the filter, which then determines the quality.
double halvedByDecoder(const Ref<VLImage>& image, double scale) {
  constexpr double kLeft = 0.25, kWorthwhile = 0.25;
  double share = 1;
  while (scale / share < kLeft / 2 * 1.00001) share /= 2;
  return share <= kWorthwhile && comesSmaller(image) ? share : 1;
}

class VLLanczosScaleTransform final : public VLFilter {
  VL_FILTER(VLLanczosScaleTransform, VLFilter, "6", "10.4", {GeometryAdjustment, Video, StillImage, BuiltIn},
            "Scales a picture with a Lanczos filter, which keeps it sharp.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0.05, .sliderMax = 1.5,
           .identity = 1);
  VL_INPUT(BWNumber, inputAspectRatio, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0.5, .sliderMax = 2,
           .identity = 1);

  bool isIdentity() override { return inputScale->doubleValue() == 1 && inputAspectRatio->doubleValue() == 1; }
  Ref<VLImage> output() override {
    const auto factor = [](double f) { return !std::isfinite(f) ? 0 : std::fabs(f - 1) <= 1 - kWhole ? 1 : f; };
    double sy = factor(inputScale->doubleValue()), sx = factor(sy * inputAspectRatio->doubleValue());
    if (!inputImage || (sx == 1 && sy == 1)) return inputImage;
    if (sx < 1e-6f || sy < 1e-6f) return inputImage->imageByApplyingTransform({sx, 0, 0, sy, 0, 0});
    const LXRect extent = scaledPixels(inputImage->extent(), sx, sy);
    Ref<VLImage> endless = withEndlessEdge(inputImage);
    LXRect picture = endless->_extentThatRepeats();
    if (const double share = halvedByDecoder(inputImage, std::max(sx, sy)); share < 1) {
      endless = endless->imageByApplyingTransform(LXAffineTransformMakeScale(share, share), true);
      picture = VL::Rectangle(picture).scale(share).integralize(0);
      sx /= share, sy /= share;
    }
    const Ref<VLImage> image = withoutRinging(scaledByKernels(endless, picture, sx, sy));
    return withBankForm(image, [&] { return reducedByBank(endless, picture, sx, sy); })->imageByCroppingToRect(extent);
  }
};

}  // namespace
