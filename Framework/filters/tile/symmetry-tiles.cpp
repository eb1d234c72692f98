// Wallpaper patterns: a part of the image is repeated over the plane by translation, rotation and reflection.
#include "filters/tile/lattice.h"
#include "filters/tile/lattice.vlkl.h"

namespace {

// Returns whole pixels around a part of a cell, at least two in each direction.
LXRect roiForPoints(const Lattice& lattice, const Points& part) {
  // The small margin makes edges on whole pixels gain another pixel: bounds from 0 to 100 become
  // -1 to 101, while 10.3 to 20.6 becomes 10 to 21.
  const LXRect r = LXRectIntegral(LXRectInset(lattice.bounds(part), -0.0001, -0.0001));
  // Sizes are whole by now, so 1.5 separates 1 from 2. A width of 1 grows on both sides, to 3.
  return LXRectInset(r, r.width < 1.5 ? -1 : 0, r.height < 1.5 ? -1 : 0);
}

// Subclasses choose a kernel, a lattice and the part of it that is read, in the lattice's
// coordinates, and tiled() joins them.
class VLTileFilter : public VLFilter {
  VL_FILTER(VLTileFilter, VLFilter, "6", "10.5", {TileEffect, Video, StillImage, BuiltIn},
            "What the tiles that repeat a cell have in common.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter, .about = "A corner of the cell that is repeated.");
  VL_INPUT(BWNumber, inputAngle, .about = "How far the pattern is turned, in radians.");
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 100, .min = 0, .sliderMin = 1, .sliderMax = 200,
           .identity = 100, .about = "The length of a cell's edges.");

 protected:
  Lattice rhombi(double opening) const {
    return Lattice::rhombic(pointOf(inputCenter), inputWidth->doubleValue(), inputAngle->doubleValue(), opening);
  }
  Lattice squares() const { return rhombi(kPi / 2); }
  // The angle is that of the long diagonal, so the first edge lies 30 degrees before it and the
  // second 30 degrees after. With a width of 100, the far corner (1, 1) is 173.2 from the centre.
  Lattice triangles() const {
    return Lattice::triangular(pointOf(inputCenter), inputWidth->doubleValue(), inputAngle->doubleValue());
  }
  // The kernel maps the plane to that part of the lattice.
  Ref<VLImage> tiled(const VL::WarpKernel& kernel, const Lattice& lattice, const Points& part) const {
    // The region follows from the part alone, so the part must cover all that the kernel reads.
    return inputImage && inputCenter ? latticeTile(inputImage, lattice, kernel, roiForPoints(lattice, part)) : nullptr;
  }
};

class VLTile2Filter : public VLTileFilter {
  VL_FILTER(VLTile2Filter, VLTileFilter, .about = "What the tiles with slanted cells have in common.")
  VL_INPUT(BWNumber, inputAcuteAngle, .type = Angle, .def = kPi / 2, .sliderMin = -kPi, .sliderMax = kPi,
           .identity = kPi / 2, .about = "The angle between a cell's edges, in radians.");

  // Without a kernel there is only a result if a cell is no more than a pixel: the pixel at its centre.
  Ref<VLImage> output() override {
    // The area is the squared width times the sine of the angle, so even edges of 100 give a
    // single pixel if the angle is 0. Subclasses that override this method go by the limit of 0.01
    // in latticeTile() instead.
    const Lattice cells = parallelograms();
    return inputImage && inputCenter && cells.cellArea() < 1 ? centerPixelImage(inputImage, cells.toPlane({0.5, 0.5}))
                                                             : nullptr;
  }

 protected:
  Lattice parallelograms() const { return rhombi(inputAcuteAngle->doubleValue()); }
};

class VLFourfoldTranslatedTile final : public VLTile2Filter {
  VL_FILTER(VLFourfoldTranslatedTile, VLTile2Filter, .about = "Repeats a parallelogram of the image side by side.")
  Ref<VLImage> output() override { return tiled(VL::_fourfoldTranslatedTile, parallelograms(), wholeCell()); }
};

class VLFourfoldReflectedTile final : public VLTile2Filter {
  VL_FILTER(VLFourfoldReflectedTile, VLTile2Filter,
            .about = "Repeats a parallelogram of the image, each copy the mirror image of its neighbours.")
  Ref<VLImage> output() override { return tiled(VL::_fourfoldReflectedTile, parallelograms(), wholeCell()); }
};

// Cells must be squares here, because a quarter turn doesn't map the lattice of other rhombi onto
// itself. That is why the angle between the edges is no input.
class VLFourfoldRotatedTile final : public VLTileFilter {
  VL_FILTER(VLFourfoldRotatedTile, VLTileFilter,
            .about = "Repeats a square of the image by quarter turns about its corners.")
  Ref<VLImage> output() override { return tiled(VL::_fourfoldRotatedTile, squares(), wholeCell()); }
};

class VLEightfoldReflectedTile final : public VLTileFilter {
  VL_FILTER(VLEightfoldReflectedTile, VLTileFilter,
            .about = "Repeats squares that are eight mirror images of a triangle of the image.")
  Ref<VLImage> output() override {
    // The triangle is an eighth of the cell: 0.5 * 0.5 / 2 = 0.125.
    return tiled(VL::_eightfoldReflectedTile, squares(), {{0, 0}, {0.5, 0}, {0.5, 0.5}});
  }
};

// The part is two cells high, so with a width of 100 and no angle it spans 100 by 200 pixels
// before rounding.
class VLGlideReflectedTile final : public VLTileFilter {
  VL_FILTER(VLGlideReflectedTile, VLTileFilter,
            .about = "Repeats two squares of the image in columns, every other one mirrored and moved by a square.")
  Ref<VLImage> output() override { return tiled(VL::_glideReflectedTile, squares(), {{0, 0}, {1, 0}, {1, 2}, {0, 2}}); }
};

class VLSixfoldRotatedTile final : public VLTileFilter {
  VL_FILTER(VLSixfoldRotatedTile, VLTileFilter,
            .about = "Repeats hexagons that are a kite of the image, turned six times about its tip.")
  Ref<VLImage> output() override {
    // (1/3, 1/3) is the middle of the equilateral triangle (0, 0), (1, 0), (0, 1), and the kite
    // joins it to the middles of two edges. Its tip has 60 degrees, and its area is a sixth of a
    // cell.
    return tiled(VL::_sixfoldRotatedTile, triangles(), {{0, 0}, {0.5, 0}, {1. / 3, 1. / 3}, {0, 0.5}});
  }
};

// The triangle's corner (0, 1) is a lattice point, around which six such triangles make a hexagon
// with the area of one cell.
class VLSixfoldReflectedTile final : public VLTileFilter {
  VL_FILTER(VLSixfoldReflectedTile, VLTileFilter,
            .about = "Repeats hexagons that are six mirror images of a triangle of the image.")
  Ref<VLImage> output() override { return tiled(VL::_sixfoldReflectedTile, triangles(), mirroredTriangle()); }
};

class VLTwelvefoldReflectedTile final : public VLTileFilter {
  VL_FILTER(VLTwelvefoldReflectedTile, VLTileFilter,
            .about = "Repeats hexagons that are twelve mirror images of a triangle of the image.")
  Ref<VLImage> output() override {
    // Half of the kite in VLSixfoldRotatedTile, cut along the long diagonal, and so a twelfth of a
    // cell.
    return tiled(VL::_twelvefoldReflectedTile, triangles(), {{0, 0}, {1. / 3, 1. / 3}, {0, 0.5}});
  }
};

class VLParallelogramTile final : public VLFilter {
  VL_FILTER(VLParallelogramTile, VLFilter, "9", "10.4", {TileEffect, Video, StillImage, BuiltIn},
            "Covers the plane without seams with mirror images of a parallelogram of the image.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter, .about = "A corner of the parallelogram.");
  VL_INPUT(BWNumber, inputAngle, .about = "The direction of its first edge, in radians.");
  VL_INPUT(BWNumber, inputAcuteAngle, .type = Angle, .def = kPi / 2, .sliderMin = -kPi, .sliderMax = kPi,
           .identity = kPi / 2, .about = "The angle from its first edge to its second, in radians.");
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 100, .min = 0, .sliderMin = 1, .sliderMax = 200,
           .identity = 100, .about = "The length of its edges.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputCenter) return nullptr;
    const auto lattice = Lattice::rhombic(pointOf(inputCenter), inputWidth->floatValue(), inputAngle->floatValue(),
                                          inputAcuteAngle->floatValue());
    // The kernel is that of VLFourfoldReflectedTile, but the region isn't rounded to whole pixels:
    // a square from 0 to 100 reads -0.5 to 100.5.
    return latticeTile(inputImage, lattice, VL::_fourfoldReflectedTile,
                       LXRectInset(lattice.bounds(wholeCell()), -0.5, -0.5));
  }
};

}  // namespace
