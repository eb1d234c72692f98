// Erosion and dilation: each channel becomes the minimum or the maximum of its values in a disc or a rectangle. Also
// the filters that are made of the two.
#include <cmath>
#include <ranges>

#include "filters/blur/blur-processors.h"
#include "filters/blur/morphology.vlkl.h"
#include "filters/blur/own-edge.h"
#include "filters/blur/reach.h"
#include "filters/blur/stencils.h"

namespace {

constexpr int kWidestSearch = 4;  // up to this radius, all pixels in the disc are compared

// Larger discs are made in passes. Each combines the last result with copies of it at eight positions around, which
// triples its width, but for the last pass. Copies at half that distance fill the gaps.
struct Pass {
  double far, farDiagonal, half, halfDiagonal;
};
std::vector<Pass> passesFor(int radius) {
  std::vector<Pass> passes;
  for (int width = 1, whole = 2 * radius + 1; width < whole; width *= 3) {
    const double step = 3 * width < whole ? width : (whole - width) / 2;
    passes.push_back({step, std::round(step * M_SQRT1_2), std::round(step / 2), std::round(step / 2 * M_SQRT1_2)});
  }
  return passes;
}

Ref<VLImage> discByKernels(Ref<VLImage> image, int radius, bool minimum) {
  const auto pass = [&](const VL::GeneralKernel& kernel, double reach, const Any& argument) {
    image = kernelImage(kernel, LXRectInset(image->extent(), -reach, -reach), grownBy(reach), {image, argument});
  };
  if (radius <= kWidestSearch)
    pass(minimum ? VL::_minDisk : VL::_maxDisk, radius, radius);
  else
    for (const auto& [far, farDiagonal, half, halfDiagonal] : passesFor(radius))
      pass(minimum ? VL::_minCopies : VL::_maxCopies, far, vec(far, farDiagonal, half, halfDiagonal));
  return image;
}

Stencils discStencils(int radius, bool minimum) {
  Stencils stencils(minimum ? QKBImageStencils::Minimum : QKBImageStencils::Maximum);
  if (radius <= kWidestSearch) {
    stencils.beginStage();
    for (int y = -radius; y <= radius; ++y)
      for (int x = -radius; x <= radius; ++x)
        if (x * x + y * y <= radius * radius) stencils.read(x, y);
    return stencils;
  }
  auto passes = passesFor(radius);
  std::ranges::sort(passes, std::greater(), &Pass::far);
  for (const auto& [far, farDiagonal, half, halfDiagonal] : passes) {
    stencils.beginStage();
    for (const double x : {-1, 0, 1})
      for (const double y : {-1, 0, 1}) {
        const bool diagonal = x != 0 && y != 0;
        for (const double d : {diagonal ? farDiagonal : far, diagonal ? halfDiagonal : half})
          stencils.read(x * d, y * d);
      }
  }
  return stencils;
}

// Erodes an image by the given passes. Negative components are treated as morphology.vlkl describes, which the kernel
// bank does by itself.
template <class Passes>
Ref<VLImage> leastBy(const Ref<VLImage>& image, Passes passes) {
  const auto each = [](const VL::ColorKernel& kernel, const Ref<VLImage>& i) {
    return kernelImage(kernel, i->extent(), {i});
  };
  return each(VL::_multipliedBelowZero, passes(each(VL::_straightBelowZero, image)));
}

constexpr int kMostRadius = 2048;  // memory grows with the square of the radius, however small the picture

// Erodes for a positive radius and dilates for a negative one. The radius is rounded towards 0.
Ref<VLImage> overDisc(const Ref<VLImage>& image, double radius) {
  if (!image || LXRectIsEmpty(image->extent())) return nullptr;
  const int r = std::clamp(truncated(radius), -kMostRadius, kMostRadius);
  if (r == 0) return image;
  const auto passes = [&](const Ref<VLImage>& i) { return discByKernels(i, std::abs(r), r > 0); };
  const auto result = r > 0 ? leastBy(image, passes) : passes(image);
  return withBankForm(result, [&] { return discStencils(std::abs(r), r > 0).appliedTo(image, result->extent()); });
}

class VLMorphology : public VLFilter {
 public:
  VL_INPUT(VLImage, inputImage);

 protected:
  Ref<VLImage> eroded(double radius) const { return overDisc(inputImage, radius); }
  Ref<VLImage> dilated(double radius) const { return overDisc(inputImage, -radius); }

  // The erosion and the dilation, for filters that compare them. Only the image's own pixels count, so that its border
  // is no edge, and the radius is limited to its size.
  struct Extremes {
    Ref<VLImage> least, most;
  };
  double upToAll(double radius) const {
    const LXRect e = inputImage->extent();
    // Large discs are up to a fifth too small in places.
    const double all = std::ceil(1.4 * std::hypot(e.width, e.height));
    return std::clamp(radius, -all, all);
  }
  // Discs that are too wide for the kernel bank are applied as several smaller ones. In between, the image is cropped
  // and clamped again: that changes nothing, since the straight way between two of its pixels lies inside it.
  Extremes extremes(double radius) const {
    if (!inputImage || LXRectIsEmpty(inputImage->extent())) return {};
    const LXRect picture = LXRectIntegral(inputImage->extent());
    int left = static_cast<int>(within(upToAll(radius), -kMostRadius, kMostRadius));
    Extremes found{inputImage->imageByClampingToExtent(), inputImage->imageByClampingToExtent()};
    constexpr int kWidest = QKBImageStencils::kMostReach;
    for (int passes = (std::abs(left) + kWidest - 1) / kWidest; passes > 0; --passes) {
      const int r = left / passes;
      found = {overDisc(found.least, r), overDisc(found.most, -r)};
      left -= r;
      if (!left) break;
      for (Ref<VLImage>* image : {&found.least, &found.most})
        *image = (*image)->imageByCroppingToRect(picture)->imageByClampingToExtent();
    }
    return found;
  }
};

class VLCheapMorphology final : public VLMorphology {
  VL_FILTER(VLCheapMorphology, VLFilter, "10", "10.11", {Blur, Video, StillImage, BuiltIn, TavrinPrivate},
            "Lets the dark or the light parts of a picture spread by a radius.")
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 5, .sliderMin = -50, .sliderMax = 50, .identity = 0,
           .about = "How far the dark parts spread or, if it is negative, the light ones.");

  Ref<VLImage> output() override { return eroded(inputRadius->doubleValue()); }
};

class VLMorphologyMinimum final : public VLMorphology {
  VL_FILTER(VLMorphologyMinimum, VLFilter, "11", "10.13", {Blur, Video, StillImage, BuiltIn},
            "Gives each channel its least value in a disc around the pixel, so that dark parts spread. From a radius "
            "of 5 on, the disc is nearly an octagon.")
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 0, .sliderMin = 0, .sliderMax = 50, .identity = 0);

  Ref<VLImage> output() override { return eroded(std::max(inputRadius->floatValue(), 0.f)); }
};

class VLMorphologyMaximum final : public VLMorphology {
  VL_FILTER(VLMorphologyMaximum, VLFilter, "11", "10.13", {Blur, Video, StillImage, BuiltIn},
            "Gives each channel its greatest value in a disc around the pixel, so that light parts spread. From a "
            "radius of 5 on, the disc is nearly an octagon.")
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 0, .sliderMin = 0, .sliderMax = 50, .identity = 0);

  Ref<VLImage> output() override { return dilated(std::max(inputRadius->floatValue(), 0.f)); }
};

class VLMorphologyGradient final : public VLMorphology {
  VL_FILTER(VLMorphologyGradient, VLFilter, "11", "10.13", {Blur, Video, StillImage, BuiltIn},
            "Shows edges as half the difference between the greatest and the least value in a disc.")
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 5, .min = 0, .sliderMin = 0, .sliderMax = 50, .identity = 0);

  Ref<VLImage> output() override {
    const auto [least, most] = extremes(std::max(inputRadius->floatValue(), 0.f));
    if (!most) return nullptr;
    return endingLike(inputImage, kernelImage(VL::_gradient, LXRectInfinite, {most, least}));
  }
};

class VLMorphologyLaplacian final : public VLMorphology {
  VL_FILTER(VLMorphologyLaplacian, VLFilter, "10", "10.11", {Blur, Video, StillImage, BuiltIn, TavrinPrivate},
            "Shows how far each pixel lies below the middle of the greatest and the least value in a disc.")
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 5, .min = 0, .sliderMin = 0, .sliderMax = 50, .identity = 0);

  Ref<VLImage> output() override {
    const auto [least, most] = extremes(inputRadius->floatValue());
    if (!most) return nullptr;
    const auto endless = inputImage->imageByClampingToExtent();
    return endingLike(inputImage, kernelImage(VL::_laplacian, LXRectInfinite, {endless, most, least}));
  }
};

class VLPseudoMedian final : public VLMorphology {
  VL_FILTER(VLPseudoMedian, VLFilter, "10", "10.11", {Blur, Video, StillImage, BuiltIn, TavrinPrivate},
            "Mixes a copy without small light details and one without small dark ones, which looks like a median.")
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 5, .min = 0, .sliderMin = 0, .sliderMax = 50, .identity = 0);
  VL_INPUT(BWNumber, inputWeights, .type = Distance, .def = 0.5, .min = 0, .max = 1,
           .about = "The share of the copy without dark details.");

  Ref<VLImage> output() override {
    if (!inputImage || LXRectIsEmpty(inputImage->extent())) return nullptr;
    constexpr float kMostRadius = 512;  // eroding and then dilating reads twice as far
    const float r = std::min(inputRadius->floatValue(), kMostRadius), share = inputWeights->floatValue();
    if (!(r > 0)) return inputImage;
    const auto [least, most] = extremes(r - 1);
    const double second = upToAll(r);
    const auto opened = overDisc(least, -second), closed = overDisc(most, second);
    return endingLike(inputImage, kernelImage(VL::_average, LXRectInfinite, {opened, closed, share}));
  }
};

// Returns the minimum or the maximum over `reach` pixels to each side along the axis.
Ref<VLImage> overLine(Ref<VLImage> image, int reach, LXPoint axis, bool minimum) {
  const auto pass = [&](int count, int step) {
    const double dx = axis.x * count * step, dy = axis.y * count * step, inwards = minimum ? 1 : -1;
    image =
        kernelImage(minimum ? VL::_morphmin : VL::_morphmax, LXRectInset(image->extent(), inwards * dx, inwards * dy),
                    grownBy(dx, dy), {image, count, vec(axis.x * step, axis.y * step)});
  };
  if (reach >= 6) {
    // A long line takes two passes: a short line, and then copies of that, which touch or overlap.
    const int length = 2 * reach + 1, count = static_cast<int>(std::sqrt(length) / 2), step = length / (2 * count + 1);
    pass(reach - count * step, 1);
    pass(count, step);
  } else if (reach > 0) {
    pass(reach, 1);
  }
  return image;
}

class VLMorphologyRectangle : public VLFilter {
 public:
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputWidth, .type = Integer, .def = 5, .min = 1, .sliderMin = 1, .sliderMax = 49, .identity = 1,
           .about = "The rectangle's width in pixels; an even one counts as the odd one above, but 2 as 1.");
  VL_INPUT(BWNumber, inputHeight, .type = Integer, .def = 5, .min = 1, .sliderMin = 1, .sliderMax = 49, .identity = 1,
           .about = "The rectangle's height in pixels; an even one counts as the odd one above, but 2 as 1.");

  bool isIdentity() override {
    return truncated(inputWidth->doubleValue()) <= 2 && truncated(inputHeight->doubleValue()) <= 2;
  }
  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    const auto reachOf = [](float size) { return size > 2 ? std::min(truncated(size / 2), kMostBlurReach) : 0; };
    const int dx = reachOf(inputWidth->floatValue()), dy = reachOf(inputHeight->floatValue());
    const bool minimum = _doMinimum();
    const LXRect extent = inputImage->extent();
    if (LXRectIsEmpty(extent) || (minimum && (2 * dx >= extent.width || 2 * dy >= extent.height)))
      return VLImage::emptyImage();
    const auto passes = [&](const Ref<VLImage>& i) {
      return overLine(clampedLike(i, dx + 1, 0, overLine(i, dx, {1, 0}, minimum)), dy, {0, 1}, minimum);
    };
    return withBankForm(minimum ? leastBy(inputImage, passes) : passes(inputImage),
                        [&] { return bankMorphology(inputImage, 2 * dx + 1, 2 * dy + 1, minimum); });
  }

 protected:
  virtual bool _doMinimum() const { return false; }
};

class VLMorphologyRectangleMinimum final : public VLMorphologyRectangle {
  VL_FILTER(VLMorphologyRectangleMinimum, VLFilter, "13", "10.15", {Blur, Video, StillImage, BuiltIn},
            "Gives each channel its least value in a rectangle around the pixel, so that dark parts spread.")
  bool _doMinimum() const override { return true; }
};

class VLMorphologyRectangleMaximum final : public VLMorphologyRectangle {
  VL_FILTER(VLMorphologyRectangleMaximum, VLFilter, "13", "10.15", {Blur, Video, StillImage, BuiltIn},
            "Gives each channel its greatest value in a rectangle around the pixel, so that light parts spread.")
};

}  // namespace
