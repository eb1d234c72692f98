// A mosaic whose squares show the image upright and at its own size, but each at another position.
#include "filters/geometry/warp-geometry.h"
#include "filters/tile/op-tile.vlkl.h"

namespace {

class VLOpTile final : public VLFilter {
  VL_FILTER(VLOpTile, VLFilter, "9", "10.4", {TileEffect, Video, StillImage, BuiltIn},
            "Cuts the plane into squares that show overlapping pieces of the image, like a wall of glass blocks.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter, .about = "A corner of the square that stays in its place.");
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 2.8, .min = 0, .sliderMin = 0.1, .sliderMax = 10, .identity = 1,
           .about = "How far the pieces are moved apart; they keep their size.");
  VL_INPUT(BWNumber, inputAngle, .about = "How far the pieces are moved around the centre, in radians.");
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 65, .min = 0, .sliderMin = 1, .sliderMax = 1000,
           .identity = 65, .about = "The size of the squares.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputCenter) return nullptr;
    const LXPoint center = pointOf(inputCenter);
    const float width = inputWidth->floatValue(), perWidth = 1 / width, perScale = 1 / inputScale->floatValue();
    // A width or scale of 0 has an infinite reciprocal, and NaN stays NaN, so both end here and
    // don't reach the arithmetic of the region or the kernel.
    if (!std::isfinite(perWidth) || !std::isfinite(perScale)) return centerPixelImage(inputImage, center);
    const double angle = inputAngle->floatValue();
    // The squares at the corners of the rectangle read the outermost positions.
    const Region region = [=](int, const LXRect& r) {
      Points read;
      for (const LXPoint p : cornersOf(r)) {
        const LXPoint cells = (p - center) * perWidth;
        // With the centre at the origin, a width of 65, a scale of 2.8 and no angle, the point
        // (100, 10) lies in cell (1, 0), whose corner is (65, 0). Truncation instead of floor()
        // would merge the cells on both sides of the centre.
        const LXPoint corner = LXPoint{std::floor(cells.x), std::floor(cells.y)} * width;
        // Only the corner is turned and divided by the scale, so the pieces stay upright and keep
        // their size. In the example, the square reads from 65 / 2.8 = 23.2 to 88.2 across, which
        // overlaps its neighbour's 0 to 65.
        const LXPoint from = center + turned(corner, -angle) * perScale;
        read.insert(read.end(), {from, from + LXPoint{width, width}});
      }
      return boundsOf(read);
    };
    return kernelImage(VL::_opTile, LXRectInfinite, region, inputImage,
                       {vec(center), vec(perWidth, width), turnedAxes(angle, perScale)});
  }
};

}  // namespace
