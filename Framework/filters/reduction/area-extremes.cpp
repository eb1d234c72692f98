// The maximum and the minimum of a region: of each channel, or the pixel with the greatest or the least alpha.
#include "filters/reduction/area-extremes.vlkl.h"
#include "filters/reduction/bank-statistics.h"
#include "filters/reduction/reduction-filter.h"

namespace {

// Overrides the three kernel hooks of VLAreaReductionFilter, whose output() does the reduction.
// The arguments are names within VL, in the order square, column, row.
#define VL_PYRAMID(square, column, row)                                        \
  const VL::GeneralKernel* _reduce2X2() const override { return &VL::square; } \
  const VL::GeneralKernel* _reduce1X4() const override { return &VL::column; } \
  const VL::GeneralKernel* _reduce4X1() const override { return &VL::row; }

// The kernel bank finds both at once: the minimum is pixel 0, the maximum pixel 1.
Ref<VLImage> withBankExtreme(const Ref<VLImage>& pyramid, const Ref<VLImage>& region, double pixel) {
  // Without a region there is nothing for the bank to measure, so whatever the base class answered
  // stands.
  if (!region) return pyramid;
  // The bank answers a row of two pixels. One of them is picked and cropped to the pixel at the
  // origin, so that this form has a single pixel too.
  return withBankForm(pyramid,
                      [&] { return pixelOfRow(bankMinAndMax(region), pixel)->imageByCroppingToRect({0, 0, 1, 1}); });
}

class VLAreaMaximum final : public VLAreaReductionFilter {
  VL_FILTER(VLAreaMaximum, VLAreaReductionFilter,
            .about = "Answers one pixel with the greatest value of each channel in a rectangle.")
  VL_PYRAMID(_areaMax4, _vertMax4, _horizMax4)
  Ref<VLImage> output() override { return withBankExtreme(VLAreaReductionFilter::output(), offsetAndCrop(), 1); }
};

class VLAreaMinimum final : public VLAreaReductionFilter {
  VL_FILTER(VLAreaMinimum, VLAreaReductionFilter,
            .about = "Answers one pixel with the least value of each channel in a rectangle.")
  VL_PYRAMID(_areaMin4, _vertMin4, _horizMin4)
  Ref<VLImage> output() override { return withBankExtreme(VLAreaReductionFilter::output(), offsetAndCrop(), 0); }
};

// Keeps the output() of the base class, without a bank form: the bank finds extremes of each
// channel by itself, which may come from different pixels, while here one pixel must win with its
// colour and alpha together.
class VLAreaMaximumAlpha final : public VLAreaReductionFilter {
  VL_FILTER(VLAreaMaximumAlpha, VLAreaReductionFilter, .about = "Answers the most opaque pixel of a rectangle.")
  VL_PYRAMID(_areaMaxAlphaS4, _areaMaxAlphaV4, _areaMaxAlphaH4)
};

class VLAreaMinimumAlpha final : public VLAreaReductionFilter {
  VL_FILTER(VLAreaMinimumAlpha, VLAreaReductionFilter, .about = "Answers the most transparent pixel of a rectangle.")
  VL_PYRAMID(_areaMinAlphaS4, _areaMinAlphaV4, _areaMinAlphaH4)
};

class VLAreaMinMax final : public VLReductionFilter {
  VL_FILTER(VLAreaMinMax, VLReductionFilter, "12", "10.14", {Reduction, Video, StillImage, HighDynamicRange, BuiltIn},
            "Answers two pixels: the least value of each channel in a rectangle, then the greatest.")

  Ref<VLImage> output() override {
    // Only tells whether the rectangle holds pixels, and feeds the bank form. The two filters
    // below get the original input and crop it themselves.
    const Ref<VLImage> image = offsetAndCrop();
    if (!image) return VLImage::emptyImage();
    const Ref<BWDictionary> where{{kVLInputExtentKey, inputExtent}};
    // The minimum has to come first, since the bank form answers its two pixels in that order.
    const Ref<VLImage> extremes[] = {inputImage->imageByApplyingFilter("VLAreaMinimum", where),
                                     inputImage->imageByApplyingFilter("VLAreaMaximum", where)};
    return withBankForm(rowOfPixels(extremes), [&] { return bankMinAndMax(image); });
  }
};

}  // namespace
