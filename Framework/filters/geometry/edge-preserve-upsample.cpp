// Joint bilateral upsampling: enlarges a small image. Each pixel takes its colour from those around it that have a
// similar gray in a guide of the full size.
#include <cmath>

#include "filters/geometry/edge-preserve-upsample.vlkl.h"
#include "filters/geometry/scaling-pass.h"

namespace {

// The images, all infinite, and the parameters that both filters pass to their kernels.
struct Upsampling {
  // `enlarged` is the small image laid over the full extent; `softGrey` is a blurred copy of
  // `grey`.
  Ref<VLImage> enlarged, grey, softGrey;
  // In this order: the falloff for brightness, the falloff for distance, then the sampling step in
  // x and in y, in pixels of the full size.
  Ref<VLVector> parameters;
  Region region;
};

class VLEdgePreserveUpsampleFilter : public VLFilter {
  VL_FILTER(VLEdgePreserveUpsampleFilter, VLFilter, "10", "10.12",
            {GeometryAdjustment, Video, StillImage, Interlaced, NonSquarePixels, BuiltIn},
            "Enlarges a small image to the size of a picture, with that picture's edges.")
  VL_INPUT(VLImage, inputImage, .about = "The picture of the full size, which gives the edges but no colours.");
  VL_INPUT(VLImage, inputSmallImage, .about = "The image to enlarge.");
  VL_INPUT(BWNumber, inputSpatialSigma, .type = Scalar, .def = 3, .min = 0, .max = 5,
           .about = "How far away colours are taken from, in steps of two thirds of a small pixel.");
  VL_INPUT(BWNumber, inputLumaSigma, .type = Scalar, .def = 0.15, .min = 0, .max = 1,
           .about = "How much two places may differ in brightness and still share their colours.");

  Ref<VLImage> output() override {
    const auto u = upsampling();
    if (!u) return nullptr;
    const auto guide = kernelImage(VL::_guideCombine, LXRectInfinite, {u->grey, u->softGrey});
    return kernelImage(VL::_jointBilateral, LXRectInfinite, u->region, {u->enlarged, guide, u->parameters})
        ->imageByCroppingToRect(inputImage->extent());
  }

 protected:
  std::optional<Upsampling> upsampling() const {
    const LXRect full = inputImage->extent(), small = inputSmallImage->extent();
    if (!inputImage || LXRectIsInfinite(full) || LXRectIsEmpty(small) || LXRectIsInfinite(small)) return std::nullopt;
    // How many full-size pixels a small one spans: 4000 over 1000 gives 4. The axes are kept
    // apart, since the two images may differ in proportions.
    const double sx = full.width / small.width, sy = full.height / small.height;
    // The factor 1 / (2σ²) in the exponent of a Gaussian: the default spatial sigma of 3 gives 0.5
    // / 9 ≈ 0.056. The lower bound of 0.001 keeps a sigma of 0, which the inputs allow, from
    // dividing by zero.
    const auto falloff = [](double sigma) { return 0.5 / std::pow(within(sigma, 0.001, INFINITY), 2); };
    // The reach is slightly more than two steps, 2 · 0.6666667 ≈ 1.333, so a change to the step
    // has to be matched there. With sx = 4 the step is about 2.67 full-size pixels, the reach 5.36
    // and the sigma of the blur 1.6.
    constexpr double kStep = 0.6666667, kReach = 1.34, kSoftness = 0.4;  // in pixels of the small image

    // The gray comes from sRGB-encoded values, so the brightness sigma applies to that curve, not
    // to linear light. Clamping makes the guide infinite: at the border the blur meets repeated
    // edge pixels instead of transparent ones.
    const auto encoded = inputImage->imageByApplyingFilter("VLLinearToSRGBToneCurve")
                             ->imageByUnpremultiplyingAlpha()
                             ->imageByClampingToExtent();
    const auto grey = kernelImage(VL::_guideMono, LXRectInfinite, {encoded});
    return Upsampling{.enlarged = laidOver(inputSmallImage, full),
                      .grey = grey,
                      .softGrey = grey->imageByApplyingFilter(
                          "VLGaussianBlurXY", {{"inputSigmaX", sx * kSoftness}, {"inputSigmaY", sy * kSoftness}}),
                      .parameters = vec(falloff(inputLumaSigma->doubleValue()),
                                        falloff(inputSpatialSigma->doubleValue()), sx * kStep, sy * kStep),
                      .region = grownBy(sx * kReach, sy * kReach)};
  }
};

class VLEdgePreserveUpsampleRGFilter final : public VLEdgePreserveUpsampleFilter {
  VL_FILTER(VLEdgePreserveUpsampleRGFilter, VLEdgePreserveUpsampleFilter, "10", "10.12",
            {GeometryAdjustment, Video, StillImage, Interlaced, NonSquarePixels, BuiltIn},
            "Enlarges the red and green of a small image to the size of a picture, with that picture's edges.")

  Ref<VLImage> output() override {
    const auto u = upsampling();
    if (!u) return nullptr;
    // The enlarged image is packed together with both grays, so the joint kernel samples one image
    // instead of two.
    const auto packed = kernelImage(VL::_guideCombine4, LXRectInfinite, {u->grey, u->softGrey, u->enlarged});
    return kernelImage(VL::_jointBilateralRG, LXRectInfinite, u->region, {packed, u->parameters})
        ->imageByCroppingToRect(inputImage->extent());
  }
};

}  // namespace
