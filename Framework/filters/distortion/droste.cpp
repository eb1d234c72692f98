// The Droste effect: an image that contains itself, again and again.
#include "filters/distortion/droste.vlkl.h"
#include "filters/geometry/warp-geometry.h"

namespace {

// Repeats an image within a rectangle of itself along a spiral. output() works in logarithms of
// the distance from the inset's centre, where going one copy deeper is a step of fixed length,
// logScale. It finds that step from the room around the inset, rounds the counts that have to be
// whole, and passes both to the kernel. The kernel may read anywhere in the image, so the region
// is the full extent.
class VLDroste final : public VLFilter {
  VL_FILTER(VLDroste, VLFilter, "9", "10.6", {DistortionEffect, Video, StillImage, BuiltIn},
            "Shows the image within a rectangle of itself, again and again, wound into a spiral.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputInsetPoint0, .type = Position, .def = {200, 200}, .about = "A corner of the rectangle.");
  VL_INPUT(VLVector, inputInsetPoint1, .type = Position, .def = {400, 400}, .about = "The opposite corner.");
  VL_INPUT(BWNumber, inputStrands, .type = Scalar, .def = 1, .min = -10, .max = 10, .sliderMin = -2, .sliderMax = 2,
           .about = "How often the image goes around in one turn; at least once.");
  VL_INPUT(BWNumber, inputPeriodicity, .type = Scalar, .def = 1, .min = 1, .sliderMin = 1, .sliderMax = 5,
           .about = "How many copies deeper one turn of the spiral leads.");
  VL_INPUT(BWNumber, inputRotation, .type = Angle, .def = 0, .sliderMin = 0, .sliderMax = 2 * kPi,
           .about = "How far the copies are turned, beside a turn that grows with the number of the image's pixels.");
  VL_INPUT(BWNumber, inputZoom, .type = Scalar, .def = 1, .min = 0.01, .sliderMin = 0.01, .sliderMax = 5);

  Ref<VLImage> output() override {
    const LXRect e = inputImage->extent();
    if (LXRectIsEmpty(e) || isEndless(*this, inputImage)) return nullptr;
    const LXPoint p0 = pointOf(inputInsetPoint0), p1 = pointOf(inputInsetPoint1), center = (p0 + p1) * 0.5;
    // The corners may come in either order, as the sizes are absolute. The check below keeps the
    // divisions by half away from zero.
    const LXPoint half{std::fabs(p1.x - p0.x) / 2, std::fabs(p1.y - p0.y) / 2};
    if (!(2 * half.x >= 0.001 && 2 * half.y >= 0.001)) return inputImage;
    // How much the inset can be enlarged within the image.
    const double scale = std::min({(LXRectGetMaxX(e) - center.x) / half.x, (center.x - LXRectGetMinX(e)) / half.x,
                                   (LXRectGetMaxY(e) - center.y) / half.y, (center.y - LXRectGetMinY(e)) / half.y});
    // The tightest side decides. For an image of 800 by 600 at the origin and the default inset,
    // centre (300, 300) and half size 100, the ratios are 5, 3, 3 and 3, so the scale is 3 and its
    // logarithm about 1.1.
    const double logScale = std::log(scale);
    // A scale of 1 leaves no step between copies. A centre on the image's edge or outside it gives
    // a scale of 0 or less, whose logarithm isn't finite.
    if (logScale == 0 || !std::isfinite(logScale)) return inputImage;
    const double strands = std::round(within(inputStrands->floatValue(), 1, INFINITY));
    // Whole, so that a full turn, which climbs period * logScale, ends exactly on another copy. A
    // fraction would leave a seam.
    const double period = std::round(inputPeriodicity->floatValue());
    // Clamped, or the image's soft edge would be a transparent seam between the copies.
    return kernelImage(VL::_droste, LXRectInfinite, always(e), inputImage->imageByClampingToExtent(),
                       {vec(center), vec(strands, period * logScale / (2 * kPi)), logScale,
                        vec(inputRotation->doubleValue(), 1 / within(inputZoom->doubleValue(), 0.01, 5)), vec(half)});
  }
};

}  // namespace
