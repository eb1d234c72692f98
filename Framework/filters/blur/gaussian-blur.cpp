// Gaussian blurs. Wide ones work on reduced copies, so that their cost hardly grows with the radius.
#include <algorithm>
#include <array>
#include <cmath>

#include "core/geometry.h"
#include "core/host.h"
#include "filters/blur/blur-processors.h"
#include "filters/blur/gaussian-blur.vlkl.h"
#include "filters/blur/gaussian-pass.h"
#include "filters/blur/reach.h"
#include "filters/geometry/scaling-pass.h"

namespace {

// Blurs images with a Gaussian, by a method that depends on its width. VLGaussianBlur sends small
// radii to a single convolution matrix and the rest to blurImage. There the image is reduced along
// each axis, by 4 and then by 2, as often as QKBGaussianSteps says, then blurred by gaussianPass
// and enlarged again. If both sigmas nearly agree, a kernel bank blur of the same extent is
// attached to that chain. VL::host().current selects between two ways of setting extents.
struct Reduction {
  const VL::GeneralKernel& kernel;
  double factor;
  double reach;      // how far the kernel reads, in pixels of the larger image
  double oldMargin;  // the margin around the smaller image in older applications
  int QKBGaussianSteps::* count;
};
constexpr Reduction kReductions[] = {{VL::_gaussianReduce4, 4, 7, 4, &QKBGaussianSteps::quarterings},
                                     {VL::_gaussianReduce2, 2, 4, 3, &QKBGaussianSteps::halvings}};

Ref<VLImage> reduced(const Ref<VLImage>& image, const Reduction& r, Axis axis, const Ref<BWDictionary>& options) {
  const auto [x, y] = asXY(axis, 1);
  const auto [sx, sy] = asXY(axis, r.factor, 1);
  const double gx = r.reach * x, gy = r.reach * y;
  const Region region = [=](int, const LXRect& d) {
    // An empty rectangle stays as it is, since growing it would make it an area to read. With a
    // factor of 4 and a reach of 7, output from 0 to 10 needs input from -8 to 48.
    return LXRectIsEmpty(d) ? d : LXRect(VL::Rectangle(d).scale(sx, sy).inset(-gx - 1, -gy - 1).integralize(0.0001));
  };
  // With a factor of 4, an image from 0 to 100 is first widened to -7 to 107, then scaled to -1.75
  // to 26.75 and rounded. The other branch adds its margin after scaling, so 0 to 25 becomes -4 to
  // 29.
  const VL::Rectangle larger(image->extent());
  const LXRect extent = VL::host().current ? larger.inset(-gx, -gy).scale(1 / sx, 1 / sy).integralize(0.0001)
                                           : larger.scale(1 / sx, 1 / sy).inset(-r.oldMargin * x, -r.oldMargin * y);
  return kernelImage(r.kernel, extent, region, {image, vec(sx, sy, x, y)}, options);
}

Ref<VLImage> blurredByKernels(const Ref<VLImage>& source, double sigmaX, double sigmaY, bool inFloats) {
  const Ref<BWDictionary> options = inFloats ? BWDictionary::of({{kVLKernelOutputFormat, kVLFormatRGBAf}}) : nullptr;
  const bool shrinks = std::max(sigmaX, sigmaY) >= QKBGaussianSteps::kWide;
  const QKBGaussianSteps x(sigmaX, shrinks), y(sigmaY, shrinks);
  Ref<VLImage> image = source->imageBySamplingLinear();
  for (const Reduction& r : kReductions)
    for (int i = 0; i < std::max(x.*r.count, y.*r.count); ++i) {
      // The axes may need different counts, so the loop runs to the larger one and each axis stops
      // at its own: counts of 2 and 1 give X, Y, X.
      if (i < x.*r.count) image = reduced(image, r, Axis::X, options);
      if (i < y.*r.count) image = reduced(image, r, Axis::Y, options);
    }
  for (int i = 0; i < x.passes; ++i) image = gaussianPass(image, x, Axis::X, options);
  for (int i = 0; i < y.passes; ++i) image = gaussianPass(image, y, Axis::Y, options);
  image = splineEnlarged(image, x.factor, y.factor);
  if (!VL::host().current) return image;
  return image->imageByCroppingToRect(
      VL::Rectangle(source->extent()).inset(-3 * sigmaX, -3 * sigmaY).integralize(0.0001));
}

Ref<VLImage> blurImage(const Ref<VLImage>& source, double sigmaX, double sigmaY, bool inFloats = false) {
  constexpr double kMost = 10000, kAlike = 1.01;
  sigmaX = sigmaX < kMost ? std::max(sigmaX, 0.0) : kMost;  // NaN counts as kMost
  sigmaY = sigmaY < kMost ? std::max(sigmaY, 0.0) : kMost;
  Ref<VLImage> image = blurredByKernels(source, sigmaX, sigmaY, inFloats);
  // The bank blur takes a single sigma, so it is used only if the two differ by at most 1%: 10 and
  // 10.05 become 10.025, while 10 and 10.2 stay with the kernels alone.
  if (std::max(sigmaX, sigmaY) <= kAlike * std::min(sigmaX, sigmaY))
    image =
        withBankForm(image, [&] { return bankGaussianBlur(source, (sigmaX + sigmaY) / 2, image->extent(), inFloats); });
  return clampedLike(source, 4 * sigmaX + 2, 4 * sigmaY + 2, image);
}

// Narrow blurs as one matrix: the mass of the normal distribution over each pixel.
Ref<VLImage> convolved(const Ref<VLImage>& image, double sigma) {
  const int reach = sigma <= 0.4 ? 1 : sigma <= 0.7 ? 2 : 3, size = 2 * reach + 1;
  const double a = 0.7071067811865476 / sigma;
  std::array<double, 4> mass{};
  double sum = 0;
  for (int i = 0; i <= reach; ++i) {
    mass[i] = 0.5 * (std::erfc((i - 0.5) * a) - std::erfc((i + 0.5) * a));
    sum += i ? 2 * mass[i] : mass[i];
  }
  // The matrix cuts off the curve's tails, so what is missing from 1 is shared equally among the
  // taps, and flat areas keep their brightness. For a sigma of 0.4 the masses are about 0.789 and
  // twice 0.106, which leaves about 0.0002 for three taps.
  for (int i = 0; i <= reach; ++i) mass[i] += (1 - sum) / size;
  std::vector<double> weights;
  for (int row = -reach; row <= reach; ++row)
    for (int column = -reach; column <= reach; ++column)
      weights.push_back(mass[std::abs(row)] * mass[std::abs(column)]);
  return clampedLike(
      image, reach + 1, reach + 1,
      image->imageByApplyingFilter(
          bwFormat("VLConvolution%dX%d", size, size),
          {{"inputWeights", VLVector::vectorWithValues(weights.data(), weights.size())}, {"inputBias", 0}}));
}

class VLGaussianBlur final : public VLFilter {
  VL_FILTER(VLGaussianBlur, VLFilter, "6", "10.4", {Blur, StillImage, Video, BuiltIn},
            "Blurs softly, with weights that follow a bell curve.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputRadius, .type = Scalar, .def = 10, .min = 0, .sliderMin = 0, .sliderMax = 100, .identity = 0,
           .about = "The standard deviation of the curve, in pixels.");

  // Below 0.16, less than 0.2% of the curve's mass lies outside the middle pixel. The test also
  // keeps zero and negative values away from convolved, which divides by sigma.
  bool isIdentity() override { return inputRadius->doubleValue() < 0.16; }
  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    const double r = inputRadius->doubleValue();
    return r <= kWidestGaussianMatrix ? convolved(inputImage, r) : blurImage(inputImage, r, r);
  }
};

class VLGaussianBlurXY final : public VLFilter {
  VL_FILTER(VLGaussianBlurXY, VLFilter, "10", "10.12", {Blur, StillImage, Video, BuiltIn, TavrinPrivate},
            "Blurs with a bell curve of its own along each axis.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputSigmaX, .type = Scalar, .def = 10, .min = 0, .sliderMin = 0, .sliderMax = 100, .identity = 0,
           .about = "The standard deviation along x, in pixels.");
  VL_INPUT(BWNumber, inputSigmaY, .type = Scalar, .def = 10, .min = 0, .sliderMin = 0, .sliderMax = 100, .identity = 0,
           .about = "The standard deviation along y, in pixels.");

  // One small sigma is not enough to skip the work, since the other axis may still need its blur.
  bool isIdentity() override { return inputSigmaX->doubleValue() < 0.16 && inputSigmaY->doubleValue() < 0.16; }
  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    return blurImage(inputImage, inputSigmaX->doubleValue(), inputSigmaY->doubleValue());
  }
};

}  // namespace

// Only the wide branch sets the output format here, by passing true for inFloats.
Ref<VLImage> gaussianBlurInFloats(const Ref<VLImage>& image, double sigma) {
  return sigma <= kWidestGaussianMatrix ? image->imageByApplyingGaussianBlurWithSigma(sigma)
                                        : blurImage(image, sigma, sigma, true);
}
