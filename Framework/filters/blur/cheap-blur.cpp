// Fast approximations of blurs, with five samples in each pass.
#include <cmath>

#include "core/geometry.h"
#include "filters/blur/cheap-blur.vlkl.h"
#include "filters/blur/reach.h"
#include "filters/filter-kit.h"

namespace {

// Scales about the origin, so a call with the reciprocal factor brings an image back to its place
// and size.
Ref<VLImage> timesAsLarge(const Ref<VLImage>& image, double factor) {
  return image->imageByApplyingTransform(LXAffineTransformMakeScale(factor, factor));
}

class VLCheapBlur final : public VLFilter {
  VL_FILTER(VLCheapBlur, VLFilter, .categories = {Blur, Video, StillImage, BuiltIn, TavrinPrivate},
            .about = "Blurs roughly, in passes of which every second reaches twice as far.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputPasses, .type = Distance, .def = 2, .min = 0, .sliderMin = 0, .sliderMax = 10, .identity = 0,
           .about = "How many passes, to a tenth of one.");
  VL_INPUT(BWNumber, inputSampling, .type = Distance, .def = 1, .min = 1, .sliderMin = 1, .sliderMax = 10,
           .identity = 1, .about = "The passes run on a copy that is so many times smaller.");

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    const float sampling = inputSampling->floatValue();
    // Zero, infinite, NaN and subnormal values fail isnormal and mean full size, which also keeps
    // 1 / sampling finite.
    if (sampling == 1 || !std::isnormal(sampling)) return blurred(inputImage);
    return timesAsLarge(blurred(timesAsLarge(inputImage->imageBySamplingLinear(), 1 / sampling)), sampling);
  }

 private:
  // Each pass reads the result of the one before. With 0 passes the loop doesn't run and the image
  // comes back as it is.
  Ref<VLImage> blurred(Ref<VLImage> image) const {
    constexpr int kMostPasses = 32;
    const auto passes = static_cast<float>(within(inputPasses->floatValue(), 0, kMostPasses));
    const int whole = static_cast<int>(passes);
    // Counting in tenths lets the rounding carry: 2.96 passes give 20 + 10 = 30, which is three
    // full passes.
    const int tenths = 10 * whole + static_cast<int>(std::round((passes - static_cast<float>(whole)) * 10));
    float k = 1;
    // k grows by about the root of 2, so it runs 1, 1.41, 2, 2.83 and doubles every second pass.
    for (int i = 0; 10 * i < tenths; ++i, k = static_cast<float>(k * 1.4142)) {
      // The square of samples is tilted the other way in every other pass.
      const double reach = 4.0 * k / 3;
      const auto next = kernelImage(VL::_cheapBlur, LXRectInset(image->extent(), -reach, -reach), grownBy(reach),
                                    {image->imageBySamplingLinear(), vec((i % 2 ? -k : k) / 3.0, k / 3.0)});
      const int left = tenths - 10 * i;
      // For 2.3 passes, left is 23, 13 and 3. The third pass is thus mixed at 0.3 with its own
      // input, which `image` still holds here. The extent is that of `next`, the larger of the
      // two.
      image = left >= 10 ? next : kernelImage(VL::_lerp, next->extent(), {next, image, left / 10.0});
    }
    return image;
  }
};

class VLCheatBlur final : public VLFilter {
  VL_FILTER(VLCheatBlur, VLFilter, .categories = {Blur, Video, StillImage, BuiltIn, TavrinPrivate},
            .about = "Blurs roughly, by enlarging a small and slightly blurred copy.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputAmount, .type = Distance, .def = 2, .min = 0, .sliderMin = 0, .sliderMax = 50, .identity = 0,
           .about = "About how many pixels wide the blur is.");

  Ref<VLImage> output() override {
    // The negated comparison also catches NaN, which would pass a test for being below 0.
    if (!inputImage || !(inputAmount->floatValue() >= 0)) return inputImage;
    const double amount = std::min<float>(inputAmount->floatValue(), kMostBlurReach);
    Ref<VLImage> image = inputImage->imageBySamplingLinear();
    double factor = 1;  // how many times smaller the image is by now
    const auto reduce = [&](const VL::GeneralKernel& kernel, double by) {
      image = kernelImage(kernel, VL::Rectangle(image->extent()).scale(1 / by), scaledBy(by), {image});
      factor *= by;
    };
    while (amount >= 9 * factor) reduce(VL::_box6, 6);
    // At most one of this step and the next runs. The loop leaves amount below 9 × factor; after a
    // reduction by 4 that is below 2.25 × the new factor, too little for the halving. An amount of
    // 50 gives factors 6, then 24; 20 gives 6, then 12.
    if (amount >= 6 * factor) reduce(VL::_box4, 4);
    if (amount >= 3 * factor) {
      image = timesAsLarge(image, 0.5);
      factor *= 2;
    }
    // The rest of the blur is done at the small size. Since amount is below 3 × factor by now, the
    // last argument stays below 1: 50 / 24 / 3 is about 0.69.
    image = kernelImage(VL::_cross4, LXRectInset(image->extent(), -2, -2), grownBy(2), {image, amount / factor / 3});
    return timesAsLarge(image, factor);
  }
};

}  // namespace
