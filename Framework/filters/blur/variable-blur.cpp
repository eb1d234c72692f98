// A blur whose radius a mask gives for each pixel. Its cost doesn't grow with the radius.
#include <cmath>

#include "core/geometry.h"
#include "filters/blur/reach.h"
#include "filters/blur/variable-blur.vlkl.h"
#include "filters/filter-kit.h"

namespace {

constexpr int kCopies = 6;
constexpr double kSplineReach = 2;

// Halves an image. The region and the extent mirror each other: output columns 0 to 10 read -1 to
// 21, and an image from 0 to 100 yields -0.5 to 50.5 before rounding.
Ref<VLImage> downTwo(const Ref<VLImage>& image) {
  const Region region = [](int, const LXRect& r) {
    return VL::Rectangle(r).scale(2).inset(-1, -1).integralize(0.0001);
  };
  return kernelImage(VL::_betterDown2, VL::Rectangle(image->extent()).inset(-1, -1).scale(0.5).integralize(0.0001),
                     region, {image->imageBySamplingLinear()});
}

class VLMaskedVariableBlur final : public VLFilter {
  VL_FILTER(VLMaskedVariableBlur, VLFilter, "8", "10.10", {Blur, StillImage, Video, BuiltIn},
            "Blurs each part of a picture as much as a mask says. The result has a wide clear border; crop it.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputMask,
           .about = "Its green tells the part of the radius: none where it is 0, all where it is 1.");
  VL_INPUT(BWNumber, inputRadius, .type = Scalar, .def = 5, .min = 0, .sliderMin = 0, .sliderMax = 10, .identity = 0,
           .about =
               "The standard deviation of the blur, in pixels, which may be up to a seventh more; more than 48 count "
               "as 48.");

  // Negated so that NaN, for which the comparison is false, also counts as no blur.
  bool isIdentity() override { return !(inputRadius->floatValue() >= 0.16); }
  Ref<VLImage> output() override {
    if (!inputImage || LXRectIsEmpty(inputMask->extent()) || isIdentity()) return inputImage;
    const float radius = std::min<float>(inputRadius->floatValue(), kMostBlurReach);
    // The last copy that the radius reaches stands in for the smaller ones, which so are never computed.
    const int reached = std::clamp(std::ilogb(radius * 4 / 3) + 1, 1, kCopies);
    Arguments arguments{inputMask, inputImage};
    Ref<VLImage> copy = inputImage;
    // A radius of 5 gives 6.7 after the factor, an ilogb of 2 and so 3 for `reached`: the slots
    // for copies 4 to 6 repeat copy 3. The loop still describes all six, since the extent below
    // comes from the last.
    for (int i = 1; i <= kCopies; ++i) {
      copy = downTwo(copy);
      arguments.push_back(i <= reached ? Any(copy) : arguments.back());
    }
    arguments.push_back(radius);

    const Region region = [=](int input, const LXRect& r) -> LXRect {
      if (input < 2) return r;
      // Input i holds copy i - 1, at half the size of the one before, except that slots past
      // `reached` keep its scale. With `reached` at 3, input 6 is still read at an eighth.
      const double scale = std::ldexp(1, -std::min(input - 1, reached));
      return VL::Rectangle(r).scale(scale).inset(-kSplineReach, -kSplineReach).integralize(0.0001);
    };
    // The smallest copy spreads farthest: two of its pixels are 128 of the image's. It counts even
    // if the radius doesn't reach it, so the extent is the same for any radius that blurs.
    const LXRect extent = VL::Rectangle(copy->extent()).inset(-kSplineReach, -kSplineReach).scale(1 << kCopies);
    return kernelImage(VL::_maskedVariableBlur, extent, region, arguments);
  }
};

}  // namespace
