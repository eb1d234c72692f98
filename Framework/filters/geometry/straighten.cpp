/*
 * Turns an image about the middle of its extent, enlarges it by the least factor that leaves no
 * empty corners, and crops it to the extent it had.
 */
#include <cmath>

#include "filters/filter-kit.h"

namespace {

class VLStraightenFilter final : public VLFilter {
  VL_FILTER(VLStraightenFilter, VLFilter, "5", "10.7", {GeometryAdjustment, Video, StillImage, BuiltIn},
            "Turns a picture about its centre, and enlarges it just enough to fill its extent.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputAngle,
           .about =
               "The turn, a; positive ones go counterclockwise. It enlarges by abs(cos a) + abs(sin a) · longer / "
               "shorter side.");

  Ref<VLImage> output() override {
    const LXRect e = inputImage->extent();
    double sine = std::sin(inputAngle->doubleValue()), cosine = std::cos(inputAngle->doubleValue());
    // Angles close to quarter turns are made exact.
    if (std::fabs(sine) < 0.001) sine = 0, cosine = std::copysign(1, cosine);
    // Snapping acts within about 0.06 degrees of a quarter turn, and makes the other function
    // exactly 1 or -1, so that the comparison with 1 below is reliable. A half turn has a cosine
    // of -1 and goes on.
    if (std::fabs(cosine) < 0.001) cosine = 0, sine = std::copysign(1, sine);
    // An empty extent must leave here, before its sides divide each other.
    if (cosine == 1 || LXRectIsEmpty(e)) return inputImage;

    // For 300 × 200 at a quarter turn, k is 0 + 1.5 · 1 = 1.5: the turned 200 × 300 becomes 300 ×
    // 450 and covers the extent.
    const double k = std::fabs(cosine) + std::max(e.width / e.height, e.height / e.width) * std::fabs(sine);
    const double a = k * cosine, b = k * sine, x = LXRectGetMidX(e), y = LXRectGetMidY(e);
    // The translation maps the centre to itself: a · x - b · y + (x - a · x + b · y) = x, and
    // likewise for y.
    return inputImage->imageByApplyingTransform({a, b, -b, a, x - a * x + b * y, y - b * x - a * y})
        ->imageByCroppingToRect(e);
  }
};

}  // namespace
