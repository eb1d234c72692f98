// Turns the image within a circle, each ring by its own angle.
#include "filters/distortion/twirl.vlkl.h"
#include "filters/geometry/warp-geometry.h"

namespace {

struct Whirl {
  LXPoint center;
  double radius, angle;
  // Returns the fraction of the angle by which a ring turns; t is 1 at the centre and 0 at the rim.
  double (*share)(double t, double distance);
  // From this radius on, only the part of the circle that is needed is read. Smaller circles are read as a whole, which
  // is faster, unless the rectangle is one of many tiles.
  double tracedFromRadius;
  double bulge;  // how far a rotated edge is at most from the line between two of its pixels

  LXRect square() const { return squareAround(center, radius); }

  LXPoint source(LXPoint p) const {
    const LXPoint d = p - center;
    const double distance = std::max(length(d), 0.001);
    if (distance >= radius) return p;
    return center + turned(d, -angle * share(1 - distance / radius, distance));
  }

  // The map is continuous, so what a rectangle reads lies within what its edges read.
  LXRect traced(const LXRect& r) const {
    Points edges;
    for (int i = 0; i <= r.width; ++i)
      edges.insert(edges.end(), {source({r.x + i, r.y}), source({r.x + i, r.y + r.height})});
    for (int i = 0; i <= r.height; ++i)
      edges.insert(edges.end(), {source({r.x, r.y + i}), source({r.x + r.width, r.y + i})});
    return LXRectInset(boundsOf(edges), -bulge, -bulge);
  }

  Region region() const {
    return [*this](int, const LXRect& r) {
      constexpr double kLongestTraced = 8192;
      if (!LXRectIntersectsRect(r, square()) || LXRectContainsRect(r, square())) return r;
      const LXRect whole = LXRectIntegral(r);
      const bool pays = radius >= tracedFromRadius || 4 * whole.width * whole.height < radius * radius;
      const bool trace = pays && bulge < radius && whole.width <= kLongestTraced && whole.height <= kLongestTraced;
      return trace ? traced(whole) : LXRectUnion(r, square());
    };
  }
};

bool changesNothing(const Ref<BWNumber>& radius, const Ref<BWNumber>& angle) {
  return std::fabs(radius->floatValue()) < 0.001 || std::fabs(angle->floatValue()) < 0.001;
}

class VLTwirlDistortion final : public VLFilter {
  VL_FILTER(VLTwirlDistortion, VLFilter, "5", "10.4", {DistortionEffect, Video, StillImage, BuiltIn},
            "Twists the image within a circle, most at its centre.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 300, .min = 0, .sliderMin = 0, .sliderMax = 500,
           .identity = 300);
  VL_INPUT(BWNumber, inputAngle, .def = kPi, .sliderMin = -4 * kPi, .sliderMax = 4 * kPi,
           .about = "How far the centre is turned, in radians.");

  Ref<VLImage> output() override {
    if (!inputImage || changesNothing(inputRadius, inputAngle)) return inputImage;
    const double radius = std::fabs(inputRadius->floatValue()), angle = inputAngle->floatValue();
    const Whirl twirl{.center = pointOf(inputCenter),
                      .radius = radius,
                      .angle = angle,
                      .share = [](double t, double) { return (3 - 2 * t) * t * t; },
                      .tracedFromRadius = 500,
                      .bulge = 0.3 * angle * angle / radius};
    const LXRect e = inputImage->extent();
    return kernelImage(VL::_twirl, LXRectIntersectsRect(e, twirl.square()) ? LXRectUnion(e, twirl.square()) : e,
                       twirl.region(), inputImage, {vec(twirl.center.x, twirl.center.y, 1 / radius, angle)});
  }
};

class VLVortexDistortion final : public VLFilter {
  VL_FILTER(VLVortexDistortion, VLFilter, "6", "10.4", {DistortionEffect, Video, StillImage, BuiltIn},
            "Winds the image around a point like water around a drain.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 300, .min = 0, .sliderMin = 0, .sliderMax = 800,
           .identity = 0);
  VL_INPUT(BWNumber, inputAngle, .def = 18 * kPi, .sliderMin = -30 * kPi, .sliderMax = 30 * kPi,
           .about = "How far the image is turned one pixel from the centre, in radians.");

  bool isIdentity() override { return changesNothing(inputRadius, inputAngle); }
  Ref<VLImage> output() override {
    if (!inputImage || !inputCenter) return nullptr;
    if (isIdentity()) return inputImage;
    const double radius = std::fabs(inputRadius->floatValue()), angle = inputAngle->floatValue();
    const Whirl vortex{.center = pointOf(inputCenter),
                       .radius = radius,
                       .angle = angle,
                       .share = [](double t, double distance) { return t * t / distance; },
                       .tracedFromRadius = 300,
                       .bulge = std::sqrt(std::fabs(angle))};
    return kernelImage(VL::_vortexDistortion, LXRectUnion(inputImage->extent(), vortex.square()), vortex.region(),
                       inputImage, {vec(vortex.center), vec(1 / radius, angle)});
  }
};

}  // namespace
