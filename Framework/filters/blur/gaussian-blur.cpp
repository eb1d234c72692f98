// Gaussian blurs. Wide ones work on reduced copies, so that their cost hardly grows with the radius.
#include <algorithm>
#include <array>
#include <cmath>

#include "core/geometry.h"
#include "core/host.h"
#include "filters/blur/gaussian-blur.vlkl.h"
#include "filters/blur/gaussian-pass.h"

namespace {

// What a reduction does to one axis of the picture.
struct Reduction {
  const VL::GeneralKernel& kernel;
  int factor;
  double reach;     // of the kernel, in pixels of the larger image
  double variance;  // that it blurs with, in those pixels
};
constexpr Reduction kQuarter{VL::_gaussianReduce4, 4, 7, 9.9225}, kHalf{VL::_gaussianReduce2, 2, 4, 3.0625};
constexpr double kUpsampling = 0.35809962195672995;  // the variance that enlarging adds, in pixels of the reduced image

struct Axis {
  bool horizontal;
  double variance;  // still to come, in pixels of the image as it is now
  double factor = 1;

  double after(const Reduction& r) const { return (variance - r.variance) / (r.factor * r.factor); }
  bool takes(const Reduction& r) const { return after(r) >= kUpsampling; }

  Ref<VLImage> reduce(const Ref<VLImage>& image, const Reduction& r) {
    variance = after(r);
    factor *= r.factor;
    const double sx = horizontal ? r.factor : 1, sy = horizontal ? 1 : r.factor;
    const double gx = horizontal ? r.reach : 0, gy = horizontal ? 0 : r.reach;
    const Region region = [=](int, const LXRect& d) {
      return LXRectIsEmpty(d) ? d : LXRect(VL::Rectangle(d).scale(sx, sy).inset(-gx - 1, -gy - 1).integralize(0.0001));
    };
    return kernelImage(r.kernel,
                       VL::Rectangle(image->extent()).inset(-gx, -gy).scale(1 / sx, 1 / sy).integralize(0.0001), region,
                       {image, vec(sx, sy, horizontal, !horizontal)});
  }

  Ref<VLImage> blur(Ref<VLImage> image) const {
    constexpr double kMost = 11.111111111111112;  // that one pass carries
    const double rest = factor > 1 ? variance - kUpsampling : variance;
    if (!(rest > 0.000001)) return image;
    const int passes = static_cast<int>(std::ceil(rest / kMost));
    for (int i = 0; i < passes; ++i) image = gaussianPass(image, rest / passes, horizontal, factor > 1);
    return image;
  }
};

Ref<VLImage> blurImage(const Ref<VLImage>& source, double sigmaX, double sigmaY) {
  constexpr double kMost = 10000, kWide = 3;
  sigmaX = sigmaX < kMost ? sigmaX : kMost;  // also for what is not a number
  sigmaY = sigmaY < kMost ? sigmaY : kMost;
  Ref<VLImage> image = source->imageBySamplingLinear();
  std::array axes{Axis{true, sigmaX * sigmaX}, Axis{false, sigmaY * sigmaY}};
  if (std::max(sigmaX, sigmaY) >= kWide)
    for (const Reduction& r : {kQuarter, kHalf})
      while (axes[0].takes(r) || axes[1].takes(r))
        for (Axis& axis : axes)
          if (axis.takes(r)) image = axis.reduce(image, r);
  for (const Axis& axis : axes) image = axis.blur(image);
  if (axes[0].factor > 1 || axes[1].factor > 1)
    image =
        image->imageByApplyingFilter("VLSoftCubicUpsample", {{kVLInputScaleKey, vec(axes[0].factor, axes[1].factor)}});
  if (!VL::host().current) return image;
  return image->imageByCroppingToRect(
      VL::Rectangle(source->extent()).inset(-3 * sigmaX, -3 * sigmaY).integralize(0.0001));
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
  for (int i = 0; i <= reach; ++i) mass[i] += (1 - sum) / size;
  std::vector<double> weights;
  for (int row = -reach; row <= reach; ++row)
    for (int column = -reach; column <= reach; ++column)
      weights.push_back(mass[std::abs(row)] * mass[std::abs(column)]);
  return image->imageByApplyingFilter(
      bwFormat("VLConvolution%dX%d", size, size),
      {{"inputWeights", VLVector::vectorWithValues(weights.data(), weights.size())}, {"inputBias", 0}});
}

class VLGaussianBlur final : public VLFilter {
  VL_FILTER(VLGaussianBlur, VLFilter, "6", "10.4", {Blur, StillImage, Video, BuiltIn})
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputRadius, .type = Scalar, .def = 10, .min = 0, .sliderMin = 0, .sliderMax = 100, .identity = 0);

  bool isIdentity() override { return inputRadius->doubleValue() < 0.16; }
  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    const double r = inputRadius->doubleValue();
    return r <= 1.12 ? convolved(inputImage, r) : blurImage(inputImage, r, r);
  }
};

class VLGaussianBlurXY final : public VLFilter {
  VL_FILTER(VLGaussianBlurXY, VLFilter, "10", "10.12", {Blur, StillImage, Video, BuiltIn, TavrinPrivate})
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputSigmaX, .type = Scalar, .def = 10, .min = 0, .sliderMin = 0, .sliderMax = 100, .identity = 0);
  VL_INPUT(BWNumber, inputSigmaY, .type = Scalar, .def = 10, .min = 0, .sliderMin = 0, .sliderMax = 100, .identity = 0);

  bool isIdentity() override { return inputSigmaX->doubleValue() < 0.16 && inputSigmaY->doubleValue() < 0.16; }
  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    return blurImage(inputImage, inputSigmaX->doubleValue(), inputSigmaY->doubleValue());
  }
};

}  // namespace
