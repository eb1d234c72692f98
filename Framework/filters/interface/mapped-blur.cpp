/*
 * Blurs a shape by a size in pixels, and can thicken it first. A spread splits the size: one part
 * is blurred and multiplied until the soft edge is solid again, and the rest then softens the
 * wider shape. Small sizes use a 3 × 3 convolution and larger ones a Gaussian blur.
 */
#include "filters/interface/mapped-blur.h"

#include <cmath>

#include "filters/interface/mapped-blur.vlkl.h"

namespace {

class SKFScaleClampFilter final : public VLFilter {
  VL_FILTER(SKFScaleClampFilter, VLFilter,
            .about = "Multiplies all channels by a factor and keeps them within 0 and 1.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 1.0, .min = 0.0, .max = 100.0, .sliderMin = 0.0,
           .sliderMax = 10.0);

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    return kernelImage(VL::_scaleClamp, inputImage->extent(),
                       {inputImage, within(inputScale->doubleValue(), 0.01, 100)});
  }
};

Ref<VLImage> softened(const Ref<VLImage>& image, uint32_t size) {
  constexpr std::array<double, 3> kBox{1 / 3.0, 1 / 3.0, 1 / 3.0};
  switch (size) {
    case 0: return image;
    case 1: return convolved3X3(image, kBinomial, kBinomial);
    case 2: return convolved3X3(image, kBox, kBox);
    // From 3 on, the size is turned back into the sigma of the blur: 10 gives about 3.5.
    default: return image->imageByApplyingGaussianBlurWithSigma(static_cast<float>(size) / kSizePerRadius);
  }
}

}  // namespace

Ref<VLImage> _SKFMappedBlurImageWithSize(const Ref<VLImage>& image, uint32_t size, uint32_t spread) {
  // Rounded to whole pixels, so a small share vanishes: 30 percent of 1 is 0.
  const auto thickening = static_cast<uint32_t>(std::round(spread * 0.01 * size));
  if (thickening == 0) return softened(image, size);
  // With a thickening of 5 the factor is 25, so an alpha of 0.04 or more becomes 1 and the edge
  // moves outwards.
  const auto thick =
      softened(image, thickening)->imageByApplyingFilter("SKFScaleClampFilter", {{kVLInputScaleKey, 5 * thickening}});
  // The sizes are unsigned: a spread above 100 could make this difference wrap around.
  return softened(thick, size - thickening);
}

Ref<VLImage> convolved3X3(const Ref<VLImage>& image, const std::array<double, 3>& across,
                          const std::array<double, 3>& down, double bias) {
  double weights[9];
  // The weights go row by row: `down` chooses the row and `across` the column.
  for (size_t i = 0; i < 9; ++i) weights[i] = down[i / 3] * across[i % 3];
  return image->imageByApplyingFilter("VLConvolution3X3",
                                      {{"inputWeights", VLVector::vectorWithValues(weights, 9)}, {"inputBias", bias}});
}
