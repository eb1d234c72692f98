// Images made of cells of one colour each: squares, hexagons, crystals and dots.
#include "filters/geometry/warp-geometry.h"
#include "filters/stylize/cells.vlkl.h"

namespace {

// Larger cells are limited to this, which keeps extents finite.
constexpr double kLargestCell = 1 << 20;
double cellSizeOf(const Ref<BWNumber>& size) { return within(size->floatValue(), 0, kLargestCell); }

// Returns the image's bottom left and top right corner, for the kernels, which read the clamped image.
Ref<VLVector> frameOf(const Ref<VLImage>& image) {
  constexpr double kFar = 1e30;
  const LXRect e = image->extent();
  return LXRectIsInfinite(e) ? vec(-kFar, -kFar, kFar, kFar) : vec(e.x, e.y, LXRectGetMaxX(e), LXRectGetMaxY(e));
}

// Returns the squares that a rectangle touches, in a grid with a corner at the given point.
LXRect squaresUnder(const LXRect& r, LXPoint corner, double side) {
  if (LXRectIsInfinite(r)) return r;
  const LXRect cells =
      LXRectIntegral({(r.x - corner.x) / side, (r.y - corner.y) / side, r.width / side, r.height / side});
  return {cells.x * side + corner.x, cells.y * side + corner.y, cells.width * side, cells.height * side};
}

class VLPixellate final : public VLFilter {
  VL_FILTER(VLPixellate, VLFilter, "6", "10.4", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
            "Makes a picture of squares, each in the colour at its middle.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter, .type = Position, .def = {150, 150}, .about = "A point where four squares meet.");
  VL_INPUT(BWNumber, inputScale, .type = Distance, .def = 8.0, .min = 1.0, .sliderMin = 1.0, .sliderMax = 100.0,
           .about = "The side of the squares, in pixels.");

  Ref<VLImage> output() override {
    const double side = cellSizeOf(inputScale), overhang = std::floor(side / 2);
    if (!inputImage || side == 0) return inputImage;
    const LXPoint corner = pointOf(inputCenter);
    // In very small squares, interpolation at the centre reads pixels outside.
    const double margin = side < 1 ? 0.5 : 0;
    const Region region = [=](int, LXRect r) { return LXRectInset(squaresUnder(r, corner, side), -margin, -margin); };
    return kernelImage(VL::_pixellate, LXRectInfinite, region,
                       {inputImage->imageByClampingToExtent(), frameOf(inputImage), vec(corner), vec(1 / side, side)})
        ->imageByCroppingToRect(LXRectInset(inputImage->extent(), -overhang, -overhang));
  }
};

class VLHexagonalPixellate final : public VLFilter {
  VL_FILTER(VLHexagonalPixellate, VLFilter, "9", "10.5", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
            "Makes a picture of hexagons, each in the colour at its middle.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter, .about = "The middle of one of the hexagons.");
  VL_INPUT(BWNumber, inputScale, .type = Distance, .def = 8.0, .min = 1.0, .sliderMin = 1.0, .sliderMax = 100.0,
           .identity = 1.0, .about = "The distance between neighbouring hexagons, in pixels.");

  Ref<VLImage> output() override {
    const double spacing = cellSizeOf(inputScale), rows = spacing * std::numbers::sqrt3 / 2;
    if (!inputImage || spacing == 0) return inputImage;
    return kernelImage(VL::_hexagonalPixellate, LXRectInfinite, grownBy(spacing + 1),
                       {inputImage->imageByClampingToExtent(), frameOf(inputImage), vec(pointOf(inputCenter)),
                        vec(1 / spacing, 1 / rows), vec(spacing, rows), std::numbers::inv_sqrt3})
        ->imageByCroppingToRect(LXRectIntegral(LXRectInset(inputImage->extent(), -spacing, -spacing)));
  }
};

// Filters on a grid of squares, whose seeds are moved by the noise image. The centre doesn't move the grid: it only
// chooses which noise each square gets.
class JitteredGrid : public VLFilter {
 public:
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 20.0, .min = 1.0, .sliderMin = 1.0, .sliderMax = 100.0,
           .identity = 1.0, .about = "The mean distance between neighbouring cells, in pixels.");
  VL_INPUT(VLVector, inputCenter, .about = "Each whole-numbered point gives another random pattern.");

  bool isIdentity() override { return cellSizeOf(inputRadius) < 1; }

 protected:
  static constexpr double kNoiseSide = 256, kLargestJitter = 0.325;
  // Even, so that no pixel's centre lies on a line of the grid.
  double cellSize() const { return 2 * std::round(cellSizeOf(inputRadius) / 2); }
  LXPoint noiseOffset() const {
    const auto wrapped = [](double v) { return std::isfinite(v) ? std::fmod(std::round(v), kNoiseSide) : 0; };
    return {wrapped(inputCenter->X()), wrapped(inputCenter->Y())};
  }

  // Applies a kernel of the image, the noise, the image's frame and further arguments.
  Ref<VLImage> drawnBy(const VL::GeneralKernel& kernel, Arguments arguments) const {
    const double size = cellSize();
    const Region region = [size](int index, LXRect r) -> LXRect {
      if (index == 1) return {0, 0, kNoiseSide, kNoiseSide};
      // Unmoved seeds lie half a pixel beyond the corners of the grid's squares. Each seed is read with the pixels
      // around it.
      const double reach = kLargestJitter * size + 1;
      return LXRectInset(squaresUnder(r, {size / 2, size / 2}, size), -reach, -reach);
    };
    arguments.insert(arguments.begin(),
                     {inputImage->imageByClampingToExtent(), VLImage::noiseImageNearest(), frameOf(inputImage)});
    return kernelImage(kernel, LXRectInfinite, region, arguments)
        ->imageByCroppingToRect(LXRectInset(inputImage->extent(), -1.5 * size, -1.5 * size));
  }
};

class VLCrystallize final : public JitteredGrid {
  VL_FILTER(VLCrystallize, VLFilter, "9", "10.4", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
            "Breaks a picture into irregular polygons of one colour each.")

  Ref<VLImage> output() override {
    if (LXRectIsEmpty(inputImage->extent())) return VLImage::emptyImage();
    if (isIdentity()) return inputImage;
    return drawnBy(VL::_crystallize, {vec(cellSize(), 1 / cellSize()), vec(noiseOffset())});
  }
};

class VLPointillize final : public JitteredGrid {
  VL_FILTER(VLPointillize, VLFilter, "9", "10.4", {Stylize, Video, StillImage, HighDynamicRange, BuiltIn},
            "Paints a picture in round dots on a white ground.")

  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    const LXPoint offset = noiseOffset();
    return drawnBy(VL::_pointillize, {vec(offset.x, offset.y, cellSize(), 1 / cellSize())});
  }
};

}  // namespace
