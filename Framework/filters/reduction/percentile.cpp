// The value of red below which a given fraction of an image's pixels lie.
#include "filters/reduction/percentile.vlkl.h"
#include "filters/reduction/reduction-filter.h"

namespace {

// The work is a histogram and a search through its bins for the wanted fraction. Normalizing wraps
// both in a stretch and its inverse, and clipping compares the picture with the value found.
class VLPercentileRed final : public VLFilter {
  VL_FILTER(VLPercentileRed, VLFilter, "12", "10.14", {Reduction, Video, StillImage, BuiltIn, TavrinPrivate},
            "Finds the red below which a part of the pixels lie, and answers it or cuts the picture's red there.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputPercentile, .type = Scalar, .def = 0.5, .min = 0, .max = 1, .identity = 0,
           .about = "That part, from 0 to 1.");
  VL_INPUT(BWNumber, inputCount, .type = Scalar, .def = 256, .min = 1, .max = 2048,
           .about = "The number of bins in which the pixels are counted.");
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0, .sliderMax = 1,
           .about = "What all pixels together count as.");
  VL_INPUT(BWNumber, inputNormalize, .type = Boolean, .def = true, .min = false, .max = true,
           .about = "The bins reach from the least red to the greatest, instead of from 0 to 1.");
  VL_INPUT(BWNumber, inputClip, .type = Boolean, .def = false, .min = false, .max = true,
           .about = "Answers the picture, with all red below the value set to 0.");
  VL_INPUT(BWNumber, inputHard, .type = Boolean, .def = false, .min = false, .max = true,
           .about = "And with all other red set to 1.");

  Ref<VLImage> output() override {
    const LXRect all = inputImage->extent();
    if (!inputImage || isEndless(*this, inputImage)) return nullptr;
    if (LXRectIsEmpty(all)) return inputImage;
    // Runs a kernel on two images over the extent of the input. If either is missing the result is
    // nil, so a failed step passes through the later ones.
    const auto over = [&](const VL::ColorKernel& kernel, const Ref<VLImage>& a, const Ref<VLImage>& b) {
      return a && b ? kernelImage(kernel, LXRectInfinite, {a, b})->imageByCroppingToRect(all) : nullptr;
    };
    Ref<VLImage> value;
    if (inputNormalize->boolValue()) {
      const auto range = pixelOfRow(
          inputImage->imageByApplyingFilter("VLAreaMinMaxRed", {{kVLInputExtentKey, VLVector::vectorWithLXRect(all)}}),
          0);
      // To be read from the inside: red is stretched to its range, the percentile is found there,
      // and the result is brought back. If red reaches from 0.2 to 0.6 and the percentile is 0.5
      // of that, the value is 0.2 + 0.5 * 0.4 = 0.4. All bins then divide this narrow range, which
      // makes the value finer.
      value = over(VL::_perc_denorm_red, percentileOf(over(VL::_perc_norm_red, inputImage, range)), range);
    } else {
      value = percentileOf(inputImage);
    }
    // The value is a uniform image: cropped to the picture when normalized, otherwise endless.
    if (!inputClip->boolValue()) return value;
    return over(inputHard->boolValue() ? VL::_perc_clip_hard : VL::_perc_clip_soft, inputImage, value);
  }

 private:
  // Returns the percentile in all channels, as an infinite image.
  Ref<VLImage> percentileOf(const Ref<VLImage>& image) const {
    // With a scale of 1 the bins add up to 1, and so can be compared with a percentile from 0 to
    // 1.
    const auto histogram = image->imageByApplyingFilter(
        "VLAreaHistogram", {{kVLInputExtentKey, VLVector::vectorWithLXRect(image->extent())},
                            {"inputScale", inputScale},
                            {"inputCount", inputCount}});
    if (!histogram) return nullptr;
    const LXRect bins = histogram->extent();
    // The search may pass through all bins, so the single pixel asks for the entire row. Clamping
    // then spreads that pixel over the plane, where over() can read it beside each pixel of the
    // picture.
    return kernelImage(VL::_perc_accum_red, {0, 0, 1, 1}, [=](int, const LXRect&) { return bins; },
                       {histogram, inputPercentile->floatValue(), bins.width})
        ->imageByClampingToExtent();
  }
};

}  // namespace
