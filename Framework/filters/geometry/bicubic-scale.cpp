// Scales with BC-splines: cubic filters with two parameters, B for softness and C for sharpness.
#include <algorithm>
#include <array>
#include <cmath>

#include "core/geometry.h"
#include "filters/geometry/bicubic-scale.vlkl.h"
#include "filters/geometry/cubic-upsample.vlkl.h"
#include "filters/geometry/scaling-pass.h"

namespace {

// The cubic has fallen to 0 at a distance of 2, so pixels further away don't count.
constexpr double kReach = 2;

float numberWithin(double v, double low, double high) { return std::isnan(v) ? 0 : float(std::clamp(v, low, high)); }

// The filter's weight as polynomials of the distance: one up to 1 pixel, one from 1 to 2.
struct Cubic {
  using Polynomial = std::array<float, 4>;
  // Coefficients from the cube down to the constant. The defaults, B = 0 and C = 0.75, give 1.25,
  // -2.25, 0, 1 and -0.75, 3.75, -6, 3: a weight of 1 at distance 0, and of 0 at 1 and 2.
  Polynomial near, far;

  Cubic(double b, double c)
      : near{sixth(12 - 9 * b - 6 * c), sixth(-18 + 12 * b + 6 * c), 0, sixth(6 - 2 * b)},
        far{sixth(-b - 6 * c), sixth(6 * b + 30 * c), sixth(-12 * b - 48 * c), sixth(8 * b + 24 * c)} {}
  static float sixth(double v) { return static_cast<float>(v) / 6; }
  static float at(const Polynomial& p, float x) { return ((p[0] * x + p[1]) * x + p[2]) * x + p[3]; }
  static Ref<VLVector> vector(const Polynomial& p) { return vec(p[0], p[1], p[2], p[3]); }

  // For half the size the filter covers four pixels on each side. One bilinear sample reads a pair of them: returns the
  // weights and the distances of the two samples. An outer pair whose weights differ in sign can't be read so; the
  // nearer pixel then gets its whole weight.
  Ref<VLVector> halving() const {
    // Pixels 0.5 to 3.5 away lie at 0.25 to 1.75 after halving. The division by 2 makes the
    // weights of both sides add up to 1.
    const double h1 = at(near, 0.25f) / 2, h2 = at(near, 0.75f) / 2, h3 = at(far, 1.25f) / 2, h4 = at(far, 1.75f) / 2;
    const double inner = h1 + h2, outer = h3 + h4;
    // The fallbacks for sums of 0 avoid a division by 0. The defaults give weights of about 0.57
    // and -0.07 at distances of about 0.73 and 2.75.
    return vec(inner, outer, inner == 0 ? 0.5 : 0.5 + h2 / inner, outer == 0 || h3 * h4 < 0 ? 2.5 : 2.5 + h4 / outer);
  }
};

class VLBicubicScaleTransform final : public VLFilter {
  VL_FILTER(VLBicubicScaleTransform, VLFilter, "11", "10.13",
            {GeometryAdjustment, Video, StillImage, NonSquarePixels, BuiltIn},
            "Scales a picture with a cubic filter of adjustable shape.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0.05, .sliderMax = 100,
           .identity = 1);
  VL_INPUT(BWNumber, inputAspectRatio, .type = Scalar, .def = 1, .min = 0, .sliderMin = 0.5, .sliderMax = 2,
           .identity = 1);
  VL_INPUT(BWNumber, inputB, .type = Scalar, .def = 0, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .about = "The filter's first parameter; higher is softer.");
  VL_INPUT(BWNumber, inputC, .type = Scalar, .def = 0.75, .min = 0, .max = 1, .sliderMin = 0, .sliderMax = 1,
           .about = "The filter's second parameter; higher is sharper.");

  float b() const { return numberWithin(inputB->doubleValue(), 0, 1); }
  float c() const { return numberWithin(inputC->doubleValue(), 0, 1); }
  float scaleY() const { return numberWithin(inputScale->doubleValue(), 0, kLargestScale); }
  // Negative factors become 0 before the product, or two of them would make a positive scale.
  float scaleX() const {
    return numberWithin(std::max(inputScale->doubleValue(), 0.0) * std::max(inputAspectRatio->doubleValue(), 0.0), 0,
                        kLargestScale);
  }

  bool isIdentity() override {
    const auto isOne = [](float s) { return std::fabs(s - 1) < 0.00001; };
    // B / 6 is the filter's weight for the direct neighbour at scale 1. So with B above 0 even an
    // unscaled picture is softened, while C has no effect there.
    return isOne(scaleX()) && isOne(scaleY()) && b() / 6 < 0.00001;
  }
  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    float sx = scaleX(), sy = scaleY();
    if (sx < 0.00001 || sy == 0) return VLImage::emptyImage();

    // Computed from the input's own extent, before its edge is continued without end; the result
    // is cropped to it.
    const LXRect extent = scaledPixels(inputImage->extent(), sx, sy);
    return scaledBy(sx, sy, withEndlessEdge(inputImage))->imageByCroppingToRect(extent);
  }

 private:
  Ref<VLImage> scaledBy(float sx, float sy, Ref<VLImage> image) const {
    const Cubic cubic(b(), c());
    const Ref<VLVector> near = Cubic::vector(cubic.near), far = Cubic::vector(cubic.far), halving = cubic.halving();
    const auto across = [](float s) { return ScalingPass::horizontal(s, kReach); };
    const auto down = [](float s) { return ScalingPass::vertical(s, kReach); };

    const bool shrinks = std::min(sx, sy) < 1;
    // sx and sy become what is left to do, so allX / sx is the scale reached so far.
    const float allX = sx, allY = sy;
    const LXRect picture = image->_extentThatRepeats();
    const auto soFar = [&] { return clampedNearby(image, picture, allX / sx, allY / sy); };
    // Halves both sides while both need it, then either side alone. A scale of 0.2 goes to 0.4 and
    // then 0.8, which is left for the passes below.
    for (; sx <= 0.5f && sy <= 0.5f; sx *= 2, sy *= 2)
      image = scaled(soFar(), VL::_cubicDownsample2, {0.5, 0.5, kReach, kReach}, {halving});
    for (; sx <= 0.5f; sx *= 2) image = scaled(soFar(), VL::_cubicDownsample2h, across(0.5), {halving});
    for (; sy <= 0.5f; sy *= 2) image = scaled(soFar(), VL::_cubicDownsample2v, down(0.5), {halving});
    if (sx < 1) image = scaled(image, VL::_cubicDownsampleH, across(sx), {vec(1 / sx, 1, sx, 1), near, far});
    if (sy < 1) image = scaled(image, VL::_cubicDownsampleV, down(sy), {vec(1, 1 / sy, 1, sy), near, far});
    // `shrinks` was noted before the loops, as 0.5 has become 1 by now and would look unscaled. A
    // true scale of 1 goes on to the pass below, which applies the softness of B.
    if (sx <= 1 && sy <= 1 && shrinks) return withoutRinging(image);

    const ScalingPass up{std::max(sx, 1.0f), std::max(sy, 1.0f), kReach, kReach};
    const Ref<VLVector> step = vec(1 / up.sx, 1 / up.sy);
    // This is the cubic B-spline: its weights are never negative, so nothing can overshoot and
    // withoutRinging isn't needed.
    if (b() == 1 && c() == 0) return scaled(image, VL::_cubicUpsample10, up, {step});
    return withoutRinging(scaled(image, c() == 0 ? VL::_cubicUpsampleX0 : VL::_cubicUpsample, up, {step, near, far}));
  }
};

}  // namespace
