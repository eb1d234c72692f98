// A kaleidoscope of three mirrors on the edges of an equilateral triangle.
#include "filters/tile/lattice.h"
#include "filters/tile/lattice.vlkl.h"

namespace {

// The three tests are the edges of mirroredTriangle() and must change along with it: (1/3, 1/3)
// and (2/3, 2/3) lie on y = x, (2/3, 2/3) and (0, 1) on x + 2y = 2, and (0, 1) and (1/3, 1/3) on
// 2x + y = 1. Points on an edge count as inside.
bool isInMirroredTriangle(LXPoint t) { return t.y >= t.x && t.x + 2 * t.y <= 2 && 2 * t.x + t.y >= 1; }

class VLTriangleKaleidoscope final : public VLFilter {
  VL_FILTER(VLTriangleKaleidoscope, VLFilter, "6", "10.10", {TileEffect, Video, StillImage, BuiltIn},
            "Shows a triangle of the image between three mirrors, darker with each reflection.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputPoint, .type = Position, .def = {150, 150}, .about = "The middle of the triangle.");
  VL_INPUT(BWNumber, inputRotation, .type = Angle, .def = 5.924285296593801, .sliderMin = 0, .sliderMax = 2 * kPi,
           .about = "How far the triangle is turned, in radians.");
  VL_INPUT(BWNumber, inputSize, .type = Scalar, .def = 700, .sliderMin = 0, .sliderMax = 1000,
           .about = "The length of the triangle's edges.");
  VL_INPUT(BWNumber, inputDecay, .type = Scalar, .def = 0.85, .sliderMin = 0, .sliderMax = 1,
           .about = "The share of the light that a mirror gives back.");

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    // The mirrored triangle's edges are a cell's width divided by the root of 3, so a size of 700
    // needs a width of about 1212.4. The lower limit keeps the matrix invertible for fromPlane()
    // and ftrans().
    const double width = within(inputSize->floatValue(), 0.01, INFINITY) * std::numbers::sqrt3;
    const double rotation = inputRotation->floatValue();
    // The centroid of the lattice's mirrored triangle lies at the point.
    const LXPoint centroid = Lattice::triangular({}, width, rotation).toPlane({1. / 3, 2. / 3});
    const auto lattice = Lattice::triangular(pointOf(inputPoint) - centroid, width, rotation);
    const Region region = [lattice](int, const LXRect& r) {
      const auto unmoved = [&](LXPoint p) { return isInMirroredTriangle(lattice.fromPlane(p)); };
      // A triangle is convex, so if all four corners of the rectangle lie in it, the whole
      // rectangle does, and is read where it is. Otherwise reflections may lead to other places in
      // the triangle, so its full bounds are requested.
      return std::ranges::all_of(cornersOf(r), unmoved) ? r : lattice.bounds(mirroredTriangle());
    };
    const auto center = vec(lattice.center()), ftrans = lattice.ftrans();
    const auto folded =
        kernelImage(VL::_sixfoldReflectedTile, LXRectInfinite, region, inputImage, {center, ftrans, lattice.btrans()});
    return kernelImage(VL::_triangleKaleidoscopeColor, folded->extent(),
                       {folded, center, ftrans, within(inputDecay->floatValue(), 0, INFINITY)});
  }
};

class VLTriangleTile final : public VLFilter {
  VL_FILTER(VLTriangleTile, VLFilter, "9", "10.4", {TileEffect, Video, StillImage, BuiltIn},
            "Covers the plane with mirror images of an equilateral triangle of the image.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter, .about = "A point at which six of the triangles meet.");
  VL_INPUT(BWNumber, inputAngle, .about = "How far the pattern is turned, in radians.");
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 100, .min = 0, .sliderMin = 1, .sliderMax = 200,
           .about = "The distance after which the pattern repeats.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputCenter) return nullptr;
    // The width is the lattice's own, unlike the size in VLTriangleKaleidoscope: 100 gives
    // triangles with edges of 57.7. A width of 0 ends in latticeTile() as the pixel at the centre.
    const auto lattice = Lattice::triangular(pointOf(inputCenter), inputWidth->floatValue(), inputAngle->floatValue());
    return latticeTile(inputImage, lattice, VL::_sixfoldReflectedTile,
                       LXRectInset(lattice.bounds(mirroredTriangle()), -1, -1));
  }
};

}  // namespace
