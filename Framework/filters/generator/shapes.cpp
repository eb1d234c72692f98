// Discs and rectangles of one colour, whose images have the extent of the shape.
#include <algorithm>
#include <cmath>

#include "filters/generator/shapes.vlkl.h"
#include "filters/geometry/warp-geometry.h"

namespace {

constexpr double kTooSmall = 0.01;  // a smaller radius, blur or width is invisible

Ref<VLImage> filled(const LXRect& r, const Ref<VLColor>& color) {
  return VLImage::imageWithColor(color)->imageByCroppingToRect(r);
}

// The kernels take two corners rather than a size: x = 10 and a width of 100 become 10 and 110.
Ref<VLVector> boundsOf(const LXRect& r) { return vec(r.x, r.y, r.x + r.width, r.y + r.height); }

// Half the shorter side is the limit, as two corners meet there: in 100 by 40, a radius of 30
// becomes 20.
double cornerRadius(const LXRect& r, double asked) { return within(asked, 0, std::min(r.width, r.height) / 2); }

// Calls `draw` with the rectangle and the colour, unless the result is empty or infinite.
template <class Draw>
Ref<VLImage> rectangleImage(const Ref<VLVector>& extent, const Ref<BWObject>& color, Draw draw) {
  // Makes negative widths and heights positive first, since later steps take the minimum of the
  // sides and add them to the origin.
  const LXRect r = LXRectStandardize(extent->LXRectValue());
  if (LXRectIsEmpty(r) || alphaOf(color) == 0) return VLImage::emptyImage();
  // An infinite rectangle has no corners to compute with, so it is filled without calling `draw`,
  // and a radius, blur or line width has no effect.
  return LXRectIsInfinite(r) ? filled(r, colorOf(color)) : draw(r, colorOf(color));
}

class VLCircleGenerator final : public VLFilter {
  VL_FILTER(VLCircleGenerator, VLFilter,
            .categories = {Generator, Video, StillImage, HighDynamicRange, BuiltIn, TavrinPrivate},
            .about = "Draws a disc with a soft edge.")
  VL_INPUT(VLColor, inputColor, .def = {1, 1, 1});
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 300, .min = 0, .sliderMin = 0, .sliderMax = 1000);
  VL_INPUT(BWNumber, inputEdgeBlur, .type = Distance, .def = 1, .min = 0, .sliderMin = 0, .sliderMax = 100,
           .about = "The width of the edge, half of which lies outside.");

  Ref<VLImage> output() override {
    // The order of the arguments matters: with 0.f first, std::max also returns 0 for NaN.
    const double radius = inputRadius->floatValue(), edge = std::max(0.f, inputEdgeBlur->floatValue());
    const LXPoint center = inputCenter->LXPointValue();
    // Half the edge lies outside the radius, so the defaults give an extent of 300.5 pixels on
    // each side of the centre.
    return kernelImage(VL::_circle, squareAround(center, radius + edge / 2),
                       {vec(center.x, center.y, radius, reciprocal(edge)), inputColor});
  }
};

class VLRectangleGenerator final : public VLFilter {
  VL_FILTER(VLRectangleGenerator, VLFilter,
            .categories = {Generator, Video, StillImage, HighDynamicRange, BuiltIn, TavrinPrivate},
            .about = "Draws a rectangle with soft edges.")
  VL_INPUT(VLColor, inputColor, .def = {1, 1, 1});
  VL_INPUT(VLVector, inputRectangle, .type = Rectangle, .def = {0, 0, 300, 300});
  VL_INPUT(BWNumber, inputEdgeBlur, .type = Distance, .def = 1, .min = 0, .sliderMin = 0, .sliderMax = 100,
           .about = "The width of the edges, half of which lies outside.");

  Ref<VLImage> output() override {
    const LXRect r = LXRectStandardize(inputRectangle->LXRectValue());
    // An edge of 0 gets a ramp so steep that it looks like a step.
    const double edge = std::max(0.f, inputEdgeBlur->floatValue()), s = edge == 0 ? 100000 : reciprocal(edge);
    // Paired with the factors -s, s, -s, s, these make one ramp per side: 0.5 on the side itself,
    // 0 half an edge inside and 1 half an edge outside. With r.x = 10 and an edge of 2, s is 0.5
    // and the first offset 5.5, so x = 9 gives 1 and x = 11 gives 0.
    const auto offsets = vec(0.5 + r.x * s, 0.5 - (r.x + r.width) * s, 0.5 + r.y * s, 0.5 - (r.y + r.height) * s);
    return kernelImage(VL::_rectangle, LXRectInset(r, -edge / 2, -edge / 2), {vec(-s, s, -s, s), offsets, inputColor});
  }
};

class VLRoundedRectangleGenerator final : public VLFilter {
  VL_FILTER(VLRoundedRectangleGenerator, VLFilter, "13", "10.15", {Generator, StillImage, HighDynamicRange, BuiltIn},
            "Draws a rectangle with round corners.")
  VL_INPUT(VLVector, inputExtent, .def = {0, 0, 100, 100});
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 10, .min = 0, .sliderMin = 0, .sliderMax = 100,
           .about = "The radius of the corners.");
  VL_INPUT(VLColor, inputColor, .def = {1, 1, 1});

  Ref<VLImage> output() override {
    return rectangleImage(inputExtent, inputColor.object(), [&](const LXRect& r, const Ref<VLColor>& color) {
      const double radius = cornerRadius(r, inputRadius->floatValue());
      if (radius < kTooSmall) return filled(r, color);
      // Radii from 0.01 to 0.5 are drawn as 0.5. The extent is r itself, since the shape has no
      // soft edge outside the rectangle.
      return kernelImage(VL::_roundedrect, r, {boundsOf(r), std::max(radius, 0.5), color});
    });
  }
};

class VLBlurredRectangleGenerator final : public VLFilter {
  VL_FILTER(VLBlurredRectangleGenerator, VLFilter, "17", "14.0", {Generator, StillImage, HighDynamicRange, BuiltIn},
            "Draws a rectangle nearly as it looks after a Gaussian blur, at a fraction of the cost.")
  VL_INPUT(VLVector, inputExtent, .def = {0, 0, 100, 100}, .about = "The rectangle before the blur.");
  VL_INPUT(BWNumber, inputSigma, .type = Distance, .def = 10, .min = 0, .sliderMin = 0, .sliderMax = 100,
           .about = "The standard deviation of the blur.");
  VL_INPUT(VLColor, inputColor, .def = {1, 1, 1});

  Ref<VLImage> output() override {
    return rectangleImage(inputExtent, inputColor.object(), [&](const LXRect& r, const Ref<VLColor>& color) {
      const double sigma = inputSigma->floatValue();
      // Written as a negation so that NaN also ends in the plain rectangle.
      if (!(sigma >= kTooSmall)) return filled(r, color);
      // Beyond three standard deviations a Gaussian has hardly anything left, so the extent stops
      // there: a sigma of 10 turns 100 by 100 into 160 by 160.
      return kernelImage(VL::_blurredrect, LXRectInset(r, -3 * sigma, -3 * sigma), {boundsOf(r), sigma, color});
    });
  }
};

class VLRoundedRectangleStrokeGenerator final : public VLFilter {
  VL_FILTER(VLRoundedRectangleStrokeGenerator, VLFilter, "17", "14.0",
            {Generator, StillImage, HighDynamicRange, BuiltIn}, "Draws the outline of a rectangle with round corners.")
  VL_INPUT(VLVector, inputExtent, .def = {0, 0, 100, 100});
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 10, .min = 0, .sliderMin = 0, .sliderMax = 100,
           .about = "The radius of the outer corners.");
  VL_INPUT(VLColor, inputColor, .def = {1, 1, 1});
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 10, .min = 0, .sliderMin = 0, .sliderMax = 100,
           .about = "The width of the line, which lies inside the rectangle.");

  Ref<VLImage> output() override {
    return rectangleImage(inputExtent, inputColor.object(), [&](const LXRect& r, const Ref<VLColor>& color) {
      const double width = inputWidth->floatValue(), radius = cornerRadius(r, inputRadius->floatValue());
      // Unlike a missing blur or radius, a missing width leaves nothing to draw.
      if (!(width >= kTooSmall)) return VLImage::emptyImage();
      // Lines from opposite sides meet at half the shorter side and leave no hole. With round
      // corners this shortcut would fill the corners too.
      if (radius < kTooSmall && width >= std::min(r.width, r.height) / 2) return filled(r, color);
      // Here radii up to 0.5 count as square corners, whereas the filled rectangle raises those
      // from 0.01 on to 0.5.
      if (radius <= 0.5) return kernelImage(VL::_rectstroke, r, {boundsOf(r), width, color});
      return kernelImage(VL::_roundedstroke, r, {boundsOf(r), radius, width, color});
    });
  }
};

}  // namespace
