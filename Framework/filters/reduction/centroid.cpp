// Filters that find and mark points of an image. A point is passed as an image of one pixel: (x, y, 0, 1).
#include <limits>

#include "filters/reduction/bank-statistics.h"
#include "filters/reduction/centroid.vlkl.h"
#include "filters/reduction/reduction-filter.h"

namespace {

// Stands for a missing upper bound in the declarations of inputs.
constexpr double kNoLimit = std::numeric_limits<double>::infinity();

class VLAreaCentroid : public VLReductionFilter {
  VL_FILTER(VLAreaCentroid, VLReductionFilter, "12", "10.14",
            {Reduction, Video, StillImage, BuiltIn, HighDynamicRange, TavrinPrivate},
            "The base of the filters that find the middle of something in a region.")
};

// Weights the coordinates of each pixel, averages them over the region and lets _ACCentroid turn
// the averages into one point.
class VLAreaRedCentroid : public VLAreaCentroid {
  VL_FILTER(VLAreaRedCentroid, VLAreaCentroid, "12", "10.14",
            {Reduction, Video, StillImage, BuiltIn, HighDynamicRange, TavrinPrivate},
            "Finds the middle of the red in a region, as a pixel that holds x in red and y in green.")

  Ref<VLImage> output() override {
    const Ref<VLImage> image = offsetAndCrop();
    if (!image) return VLImage::emptyImage();
    const LXRect r = region(), asked = LXRectStandardize(inputExtent->LXRectValue());
    // The point relates to the corner of the rectangle as it was requested, with negative sides
    // normalised. An infinite rectangle has no usable corner, so that of region() takes its place.
    const LXRect& corner = LXRectIsInfinite(asked) ? r : asked;
    // The last two numbers are the reciprocals of the sides, 0.005 and 0.01 for 200 by 100. The
    // sides themselves reach _ACCentroid with the rectangle.
    const auto mean =
        kernelImage(VL::_ACWeightedCoordinatesR, image->extent(), {image, vec(0, 0, 1 / r.width, 1 / r.height)})
            ->imageByApplyingFilter("VLAreaAverage",
                                    {{kVLInputExtentKey, VLVector::vectorWithLXRect(image->extent())}});
    // The bank form starts from the unweighted image, since its kernel does the weighting and the
    // averaging in one step.
    const auto moments = withBankForm(mean, [&] { return bankRedMoments(image); });
    return onePixelOf(VL::_ACCentroid, {moments, VLVector::vectorWithLXRect(r), vec(corner.x, corner.y)});
  }
};

// Multiplies the image by a falloff around the point, then leaves the search to VLAreaRedCentroid.
// Feeding the result back in as the point moves it step by step towards the middle.
class VLAreaRedRadialCentroid final : public VLAreaRedCentroid {
  VL_FILTER(VLAreaRedRadialCentroid, VLAreaRedCentroid, "12", "10.14",
            {Reduction, BuiltIn, HighDynamicRange, TavrinPrivate}, "Moves a point to the middle of the red around it.")
  VL_INPUT(VLImage, inputCenter, .type = Image, .orClass = "VLVector",
           .about = "The point, as a pixel with x and y or as a vector.");
  VL_INPUT(BWNumber, inputRadius, .type = Scalar, .def = 100, .min = 0, .max = kNoLimit);
  VL_INPUT(BWNumber, inputRadialMode, .type = Integer, .def = 0, .min = 0, .max = 1,
           .about = "0 counts all pixels within the radius alike, 1 those near the point the most.");
  VL_INPUT(BWNumber, inputMinWeight, .type = Scalar, .def = 0, .min = 0, .max = kNoLimit,
           .about = "The point stays where it is unless some pixel weighs more than this.");

  Ref<VLImage> output() override {
    enum { kDisk, kGaussian };
    const Ref<VLImage> point = center();
    const int mode = inputRadialMode->intValue();
    // Without a rectangle or with an unknown mode the point is returned as it came. This is tested
    // before the image, so a missing image gives null only if the other inputs are usable.
    if (!inputExtent || !point || (mode != kDisk && mode != kGaussian)) return point;
    if (!inputImage) return nullptr;

    // Clamping repeats the single pixel in all directions, so that a kernel can read the point
    // wherever it works.
    const auto everywhere = point->imageByClampingToExtent();
    const double squared = inputRadius->doubleValue() * inputRadius->doubleValue();
    // The disk gets the squared radius, the other falloff 9 divided by it: 0.0009 for a radius of
    // 100. That factor times the squared distance is 9 at the radius. The lower bound avoids a
    // division by zero if the radius is 0.
    const auto weighted = mode == kDisk
                              ? kernelImage(VL::_RCFalloffDisk, inputImage->extent(), {inputImage, everywhere, squared})
                              : kernelImage(VL::_RCFalloffGaussian, inputImage->extent(),
                                            {inputImage, everywhere, 9 / std::max(squared, 1e-20)});
    const Ref<BWDictionary> where{{kVLInputExtentKey, inputExtent}};
    const auto moved = weighted->imageByApplyingFilter("VLAreaRedCentroid", where);
    // Written as a negation so that NaN counts as no minimum, like 0.
    if (!(inputMinWeight->floatValue() > 0) || LXRectIsEmpty(moved->extent())) return moved;
    // Chooses between the moved and the original point by the extremes of the weighted red, which
    // are measured in the same rectangle.
    return onePixelOf(VL::_RCSelectGreaterThan,
                      {moved, everywhere, weighted->imageByApplyingFilter("VLAreaMinMaxRed", where), inputMinWeight});
  }

 private:
  // Turns a vector into an image of one pixel, so that output() handles both kinds of input alike.
  // Anything else is taken as an image.
  Ref<VLImage> center() const {
    const auto vector = as<VLVector>(inputCenter.object());
    return vector ? onePixelOf(VL::_RCCenter, {vec(vector->X(), vector->Y())}) : Ref<VLImage>(inputCenter);
  }
};

class VLCircularMaskFromPointImage final : public VLFilter {
  VL_FILTER(VLCircularMaskFromPointImage, VLFilter, "12", "10.13", {ColorEffect, BuiltIn, TavrinPrivate},
            "Draws a white disk around a point that another filter has found.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputCoordinate, .about = "The point, as a pixel that holds x in red and y in green.");
  VL_INPUT(BWNumber, inputInnerRadius, .about = "The radius of the disk.");
  VL_INPUT(BWNumber, inputOuterRadius, .about = "How far its edge is blurred.");

  Ref<VLImage> output() override {
    if (!inputCoordinate) return VLImage::emptyImage();
    // These inputs declare no default. The values are stored in the filter itself, and this must
    // happen before they are read below.
    if (!inputInnerRadius) setValue(1, "inputInnerRadius");
    if (!inputOuterRadius) setValue(0, "inputOuterRadius");
    const float inner = inputInnerRadius->floatValue(), outer = inputOuterRadius->floatValue();
    // The disk has no bounds of its own, and the kernel compares with the squared radius, so 10 is
    // passed as 100.
    const auto disk =
        kernelImage(VL::_PSDrawSpread, LXRectInfinite, {inputCoordinate->imageByClampingToExtent(), inner * inner});
    // A third of the width serves as sigma, so 30 gives 10 and the blur fades out within about
    // that distance. Widths close to zero skip the blur.
    return outer > 0.0001f ? disk->imageByApplyingGaussianBlurWithSigma(outer / 3) : disk;
  }
};

}  // namespace
