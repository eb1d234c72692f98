// Distances from a mask, which is the pixels whose red exceeds a half, and the holes that they reveal.
#include <bit>
#include <cmath>

#include "core/log.h"
#include "filters/filter-kit.h"
#include "filters/gradient/mask-distance.vlkl.h"

namespace {

constexpr const char* kNoEnd = "%{public}@: inputImage must be an image with finite extent.";

// The message needs one placeholder, for the name of the filter's class. Returning null lets
// output() refuse in one statement.
Ref<VLImage> refused(const VLFilter& filter, const char* message) {
  vl_logger_filter().log(BWLog::Error, message, BWString::box(filter.isa().name));
  return nullptr;
}

LXRect withMargin(const LXRect& r, double margin) { return LXRectIntegral(LXRectInset(r, -margin, -margin)); }

// Works by jump flooding: each pass looks a stride away for nearer mask pixels, and the strides
// halve down to 1. The number of passes so grows with the logarithm of the distance, not with the
// distance itself.
class VLDistanceGradientFromRedMask final : public VLFilter {
  VL_FILTER(VLDistanceGradientFromRedMask, VLFilter, "18", "15.0", {Gradient, Video, StillImage, BuiltIn},
            "Gives in red how far each pixel is from the nearest one whose red exceeds a half.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputMaximumDistance, .type = Distance, .def = 10, .min = 0, .max = 1000, .sliderMin = 1,
           .sliderMax = 100, .about = "The distance from which on the result is 1; at least 1.");

  Ref<VLImage> output() override {
    const LXRect extent = inputImage->extent();
    const float farthest = inputMaximumDistance->floatValue();
    if (LXRectIsEmpty(extent)) return inputImage;
    if (LXRectIsInfinite(extent)) return refused(*this, kNoEnd);
    // The negated range also refuses NaN.
    if (!(farthest >= 1 && farthest <= 1000))
      return refused(*this, "%{public}@: inputMaximumDistance must be in the range 1...1000.");

    // Places must not be interpolated. The strides add up to the farthest distance at least.
    const auto frame = VLVector::vectorWithLXRect(extent);
    auto places = kernelImage(VL::_distanceMaskPrep, extent, {inputImage, frame})->imageBySamplingNearest();
    // For a distance of 10 the strides are 8, 4, 2 and 1, together 15. The extent grows by each
    // stride, so the places reach past the margin that is kept below.
    for (unsigned stride = std::bit_floor(static_cast<unsigned>(std::ceil(farthest))); stride > 0; stride /= 2)
      places = kernelImage(VL::_distanceMask, withMargin(places->extent(), stride), grownBy(stride),
                           {places, frame, static_cast<int>(stride)})
                   ->imageBySamplingNearest();
    // Pixels at the rim of this rectangle are the farthest distance or more from the picture,
    // where the result is 1, so repeating them continues it correctly for ever.
    return kernelImage(VL::_distanceMaskPost, places->extent(), {places, inputImage, frame, farthest})
        ->imageByClampingToRect(withMargin(extent, farthest));
  }
};

// Finds holes from the outside: pixels far from the mask are marked first, the marks then spread
// by steps, and what they leave over is filled.
class VLFillHolesInRedMask final : public VLFilter {
  VL_FILTER(VLFillHolesInRedMask, VLFilter, "18", "15.0", {Gradient, Video, StillImage, BuiltIn, TavrinPrivate},
            "Adds to a mask in the red channel the small regions that it encloses.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputMaximumHoleSize, .type = Distance, .def = 10, .min = 0, .max = 500, .sliderMin = 1,
           .sliderMax = 100, .about = "A hole stays open if a pixel in it is about this far from the mask.");
  VL_INPUT(BWNumber, inputRefinementPassCount, .type = Count, .def = 10, .min = 1, .max = 32, .sliderMin = 1,
           .sliderMax = 16, .about = "How many steps the outside takes towards the mask and into its bays.");

  Ref<VLImage> output() override {
    const LXRect extent = inputImage->extent();
    const float size = inputMaximumHoleSize->floatValue();
    if (LXRectIsEmpty(extent)) return inputImage;
    if (LXRectIsInfinite(extent)) return refused(*this, kNoEnd);
    if (size < 1) return inputImage;
    // NaN passes the test for less than 1 above, and is refused here.
    if (!(size <= 500)) return refused(*this, "%{public}@: inputMaximumHoleSize must be in the range 1...500.");

    // The margin leaves room around the picture for pixels at the full distance from the mask,
    // even if the mask touches its edge.
    const LXRect around = withMargin(extent, size);
    // A size from 1 to 500 lies within the range that the distance filter accepts, and the extent
    // is known to be finite, so neither of its refusals applies.
    const auto distances =
        inputImage->imageByApplyingFilter("VLDistanceGradientFromRedMask", {{"inputMaximumDistance", size}});
    auto marked = kernelImage(VL::_holeFillBegin, around, {distances->imageByCroppingToRect(around)});
    // The kernel above counts as the first pass: the default of 10 refines nine times, and 1 not
    // at all. Each step reads up to the hole size away, so the region must grow by as much.
    for (int passes = std::clamp(truncated(inputRefinementPassCount->doubleValue()), 1, 32); passes > 1; --passes)
      marked = kernelImage(VL::_holeFillRefine, around, grownBy(size), {marked->imageBySamplingNearest(), size});
    return kernelImage(VL::_holeFillPost, around, {marked})->imageByCroppingToRect(extent);
  }
};

}  // namespace
