// The chain of colour adjustments behind the one slider of VLImage::smartColorAdjustmentsForValue.
#include <cmath>

#include "core/settings.h"
#include "filters/color/enhance/amounts.h"
#include "filters/color/enhance/chain-or-cube.h"
#include "filters/color/enhance/smart-color.vlkl.h"
#include "filters/color/toning.vlkl.h"
#include "filters/filter-kit.h"

namespace {

// Applies up to three colour adjustments in a fixed order: vibrancy, contrast, then cast. chain()
// reads each amount with its range and skips a stage whose amount doesn't act, so that each stage
// works on the result of the one before. The helpers pick a kernel by the sign of the amount, or
// interpolate its arguments from a table. For vibrancy both kernels get 1 at an amount of 0, so
// the two halves of the slider meet there.
Ref<VLImage> withVibrancy(const Ref<VLImage>& image, double amount) {
  return amount < 0 ? onStraightColor(image, VL::_smartcolor_vibrancy_lt1, {1 + amount})
                    : onStraightColor(image, VL::_smartcolor_vibrancy_gt1, {1 + 3 * amount});
}

// Below 0 two steps share the work: an amount of -0.6 first lowers the vibrance by 0.2 and then
// darkens with 1.2. The kernels get a positive argument on either side of 0.
Ref<VLImage> withContrast(const Ref<VLImage>& image, double amount) {
  if (amount > 0) return onStraightColor(image, VL::_smartcolor_contrast, {2 * amount});
  return onStraightColor(image->imageByApplyingFilter("VLVibrance", {{"inputAmount", amount / 3}}),
                         VL::_smartcolor_contrast_darken, {-2 * amount});
}

// The I and Q (of YIQ) that gray gets at casts of -1, -0.5, 0, 0.5 and 1, and how much of that shadows get.
constexpr struct {
  double i, q, strength;
} kCasts[] = {{-0.14, -0.02, 0.12}, {-0.05, 0.02, 0.3}, {0, 0, 0.3}, {0.1, -0.04, 0.3}, {0.18, 0.01, 0.12}};

// The amount must lie between -1 and 1, as chain() asks of amountOf(); from -1.5 down the index
// would be negative. An amount of 0.25 gives place 2.5, so it lies halfway between the rows for 0
// and 0.5: I 0.05, Q -0.02, strength 0.3.
Ref<VLImage> withCast(const Ref<VLImage>& image, double amount) {
  const double place = 2 * (amount + 1);
  // At an amount of 1 the place is 4. The limit of 3 keeps the next row inside the table, and t is
  // then 1, which gives exactly the last row.
  const int index = std::min(int(place), 3);
  const auto &from = kCasts[index], &to = kCasts[index + 1];
  const double t = place - index;
  return onStraightColor(
      image, VL::_smartcolor_cast,
      {2.0, std::lerp(from.i, to.i, t), std::lerp(from.q, to.q, t), std::lerp(from.strength, to.strength, t)});
}

class VLSmartColorFilter final : public ChainOrCube {
  VL_FILTER(VLSmartColorFilter, VLFilter, .categories = {Stylize, Video, StillImage, BuiltIn, TavrinPrivate},
            .about = "Adjusts how strong colours are, how much they stand apart, and their cast.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputVibrancy, .type = Scalar, .def = 0, .min = -1, .max = 2, .sliderMin = -1, .sliderMax = 1,
           .identity = 0);
  VL_INPUT(BWNumber, inputContrast, .type = Scalar, .def = 0, .min = -1, .max = 2, .sliderMin = -1, .sliderMax = 1,
           .identity = 0, .about = "Above 0 blues get darker and greens lighter; below, both get darker.");
  VL_INPUT(BWNumber, inputCast, .type = Scalar, .def = 0, .min = -1, .max = 1, .sliderMin = -1, .sliderMax = 1,
           .identity = 0, .about = "From cool to warm.");
  VL_INPUT(BWNumber, inputUseCube, .type = Integer, .def = 0, .min = 0, .max = 32,
           .about = "From 2 on, the size of a colour cube that stands in for the chain; 1 for the largest.");
  VL_INPUT(LXColorSpace, inputUseCubeColorSpace, .about = "The RGB space of that cube; device RGB unless set.");

  bool isIdentity() override {
    // The cube inputs are left out, as they choose how the chain is computed and not what it does.
    return noneActs({inputVibrancy->doubleValue(), inputContrast->doubleValue(), inputCast->doubleValue()});
  }

 protected:
  int cubeSetting() const override { return VL_SMART_COLOR_USE_CUBE(); }
  Ref<VLImage> chain() const override {
    Ref<VLImage> image = inputImage;
    if (const double vibrancy = amountOf(inputVibrancy, -1, 2); acts(vibrancy)) image = withVibrancy(image, vibrancy);
    if (const double contrast = amountOf(inputContrast, -1, 2); acts(contrast)) image = withContrast(image, contrast);
    if (const double cast = amountOf(inputCast, -1, 1); acts(cast)) image = withCast(image, cast);
    return image;
  }
};

}  // namespace
