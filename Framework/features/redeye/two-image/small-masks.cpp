// Three small private filters of the two-image repair.
#include <numbers>

#include "filters/filter-kit.h"
#include "redeye/masks/mask-graph.h"
#include "redeye/two-image/small-masks.vlkl.h"

namespace VL::RedEye {
namespace {

// The noise has no input image and no bounds, so whoever uses it must crop it. VLBoxBlur turns its
// radius into an odd width, so a scale of 2 gives 2 * floor(0.75) + 1 = 1 and blurs nothing; the
// blur starts at 2.5.
class CheapRandomness final : public VLFilter {
  VL_FILTER(CheapRandomness, VLFilter, .about = "Makes noise around 0 in red, always the same.")
  VL_INPUT(BWNumber, inputDither, .about = "From its lowest value to its highest.");
  VL_INPUT(BWNumber, inputScale, .about = "Above 1, the radius by which it is blurred.");

  Ref<VLImage> output() override {
    const float scale = inputScale->floatValue();
    const Ref<VLImage> noise = kernelImage(_drr_noise, LXRectInfinite, {inputDither->floatValue(), scale});
    return scale > 1 ? noise->imageByApplyingFilter("VLBoxBlur", {{kVLInputRadiusKey, scale}}) : noise;
  }
};

// The centre stays an image, so this filter can be set up before the point has been computed. The
// radius and the falloff, however, are read as numbers when output() runs.
class RadialFalloffFilter final : public VLFilter {
  VL_FILTER(RadialFalloffFilter, VLFilter, .about = "Draws a round mask around a point that another filter has found.")
  VL_INPUT(VLImage, inputCenter, .about = "Holds x in red and y in green, everywhere.");
  VL_INPUT(VLVector, inputExtent, .about = "Its shorter side is the unit of length.");
  VL_INPUT(BWNumber, inputRadius, .about = "The diameter of the mask.");
  VL_INPUT(BWNumber, inputFalloff, .about = "How much of it is fully on; 1 gives a hard edge.");
  VL_INPUT(BWNumber, inputAnisotropic, .about = "Changes nothing.");

  Ref<VLImage> output() override {
    return RRradialCentroidMask(inputCenter, inputExtent->LXRectValue(), inputRadius->floatValue(),
                                inputFalloff->floatValue(), true);
  }
};

// Compares the mask with a disc of the same area around its middle, using two means over the same
// rectangle.
class VLCircularityDescriptor final : public VLFilter {
  VL_FILTER(VLCircularityDescriptor, VLFilter, .about = "Tells in one pixel how round a mask is, from 0 to 1.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputExtent);
  VL_INPUT(VLImage, inputCentroid, .about = "Holds the mask's middle, x in red and y in green, if it is known.");

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    const LXRect rect = inputExtent->LXRectValue();
    // A computed centroid is clamped so that it can be read at every pixel. A given one is used as
    // it is and must already hold its value everywhere.
    const Ref<VLImage> centroid =
        inputCentroid ? Ref<VLImage>(inputCentroid)
                      : inputImage->imageByApplyingFilter("VLAreaRedCentroid", {{kVLInputExtentKey, rect}})
                            ->imageByClampingToExtent();
    const Ref<VLImage> whole = averageOver(inputImage, rect);
    // The last argument times the mask's mean is the squared radius of a disc with the mask's
    // area. For 100 × 80 pixels and a mean of 0.1, the area is 800 and the squared radius 8000 / π
    // * 0.1 ≈ 255, a radius of about 16.
    const Ref<VLImage> inDisc = kernelImage(_drr_cdintersect, inputImage->extent(),
                                            {inputImage, centroid, whole, rect.width * rect.height / std::numbers::pi});
    return kernelImage(_drr_cdmeasure, LXRectInfinite, {whole, averageOver(inDisc, rect)})
        ->imageByCroppingToRect({0, 0, 1, 1});
  }
};

}  // namespace
}  // namespace VL::RedEye
