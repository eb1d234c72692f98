// Bulges and dents, round or along a line.
#include "filters/distortion/bump.vlkl.h"
#include "filters/geometry/warp-geometry.h"

namespace {

// Moves pixels towards or away from a point or a line, with no effect beyond one radius. Both
// filters return the image when the radius or the strength is too small to matter, and otherwise
// give kernelImage a kernel and a Region function. The Region tells which part of the source a
// rectangle of the result needs, so it has to cover the moves that the kernel makes: change the
// two together.
class VLBumpDistortion final : public VLFilter {
  VL_FILTER(VLBumpDistortion, VLFilter, "6", "10.4", {DistortionEffect, Video, StillImage, BuiltIn},
            "Makes a round bulge or dent in the image.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 300, .min = 0, .sliderMin = 0, .sliderMax = 600);
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 0.5, .sliderMin = -1, .sliderMax = 1, .identity = 0,
           .about = "The height of the bulge; below 0 it is a dent.");

  Ref<VLImage> output() override {
    const double radius = inputRadius->floatValue(), scale = inputScale->floatValue();
    // Written as a negation so that a radius that is not a number is caught too. It also keeps 1 /
    // radius finite.
    if (!(radius >= 0.001) || std::fabs(scale) < 0.001) return inputImage;
    const LXPoint center = pointOf(inputCenter);
    const LXRect square = squareAround(center, radius);
    const Region region = [=](int, const LXRect& r) {
      // Outside the square pixels stay in place, so a rectangle there needs just itself.
      if (!LXRectIntersectsRect(r, square)) return r;
      // A stronger bump folds over: its points don't stay in order.
      if (std::fabs(scale) > 1) return LXRectUnion(r, squareAround(center, radius * std::fabs(scale)));
      return boundsThroughCentre(r, center, [&](LXPoint p) {
        // 1 at the centre, 0 at the rim. The clamp keeps it 0 beyond the rim, so points there
        // don't move.
        const double t = within(1 - length(p - center) / radius, 0, 1);
        // The smooth step has no slope at the centre or the rim, so the bulge joins the still
        // image without a crease. With a scale of 0.5 and a radius of 300, a point 150 from the
        // centre has t = 0.5 and a weight of 0.5. It reads from 150 * (1 - 0.25) = 112.5 away,
        // which enlarges the middle.
        return p - (p - center) * (scale * (3 - 2 * t) * t * t);
      });
    };
    return kernelImage(VL::_bumpDistortion, LXRectUnion(inputImage->extent(), square), region, inputImage,
                       {vec(1 / radius, -scale, center.x, center.y)});
  }
};

class VLBumpDistortionLinear final : public VLFilter {
  VL_FILTER(VLBumpDistortionLinear, VLFilter, "6", "10.5", {DistortionEffect, Video, StillImage, BuiltIn},
            "Makes a ridge or a groove along a line through the image.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter, .about = "A point on the line.");
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 300, .min = 0, .sliderMin = 0, .sliderMax = 600,
           .identity = 0, .about = "How far the effect reaches on each side of the line.");
  VL_INPUT(BWNumber, inputAngle, .sliderMin = 0, .sliderMax = 2 * kPi,
           .about = "The direction of the line, in radians.");
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 0.5, .min = -1, .sliderMin = 0, .sliderMax = 1, .identity = 1,
           .about = "Below 1 the image swells along the line, above 1 it shrinks.");

  // An upper bound for the product of a distance from the line, in radii, and the ridge's height there.
  static constexpr double kFarthestMove = 0.2604;

  Ref<VLImage> output() override {
    // A scale of 1 means no change, so the strength counts from there: the default of 0.5 gives
    // -0.5.
    const double radius = inputRadius->floatValue(), strength = inputScale->floatValue() - 1.0;
    if (!(radius >= 0.001) || std::fabs(strength) < 0.001) return inputImage;
    const LXPoint center = pointOf(inputCenter), along = direction(inputAngle->floatValue()), normal{-along.y, along.x};
    const Region region = [=](int, const LXRect& r) {
      // The part of the rectangle within one radius of the line, cut out by two half-planes that
      // face each other. If nothing is left, the rectangle needs just itself.
      const Points band = clipToHalfplane(clipToHalfplane(cornersOf(r), center - normal * radius, normal),
                                          center + normal * radius, normal * -1);
      // The longest move, across the line. A radius of 300 and a strength of -0.5 give 0.2604 *
      // 300 * 0.5, about 39 pixels; for a horizontal line the rectangle then grows by that much up
      // and down, and not sideways.
      const LXPoint move = normal * (kFarthestMove * radius * strength);
      return band.empty() ? r : LXRectInset(r, -std::fabs(move.x), -std::fabs(move.y));
    };
    // Cropped, because the ridge pushes the image over its own edge.
    return kernelImage(VL::_bumpDistortionLinear, LXRectInfinite, region, inputImage,
                       {vec(normal.x / radius, normal.y / radius, -dot(center, normal) / radius, 0),
                        vec(normal.x * radius, normal.y * radius, strength, 0)})
        ->imageByCroppingToRect(inputImage->extent());
  }
};

}  // namespace
