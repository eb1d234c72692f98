// Tiles that map the plane into a part of one cell of a lattice.
#pragma once
#include "filters/geometry/warp-geometry.h"

// A lattice of parallelograms. In its own coordinates the corners of cells are integers: (0, 0) is the centre, and (1,
// 0) and (0, 1) are the ends of the two edges of the cell that begins there.
class Lattice {
 public:
  Lattice(LXPoint center, LXPoint e1, LXPoint e2) : toPlane_{e1.x, e1.y, e2.x, e2.y, center.x, center.y} {}
  // Both edges have the same length. The first is at `angle`, the second at `angle + opening`.
  static Lattice rhombic(LXPoint center, double width, double angle, double opening) {
    return {center, direction(angle) * width, direction(angle + opening) * width};
  }
  // Cells of two equilateral triangles. Their long diagonal is at `angle`.
  static Lattice triangular(LXPoint center, double width, double angle) {
    return rhombic(center, width, angle - kPi / 6, kPi / 3);
  }

  LXPoint center() const { return {toPlane_.tx, toPlane_.ty}; }
  double cellArea() const { return std::fabs(toPlane_.a * toPlane_.d - toPlane_.b * toPlane_.c); }
  LXPoint toPlane(LXPoint t) const { return LXPointApplyAffineTransform(t, toPlane_); }
  LXPoint fromPlane(LXPoint p) const { return LXPointApplyAffineTransform(p, LXAffineTransformInvert(toPlane_)); }
  LXRect bounds(Points latticePoints) const;  // the bounds of these points in the plane

  // The arguments of the kernels: the rows of the matrices into the lattice's coordinates, and back.
  Ref<VLVector> ftrans() const;
  Ref<VLVector> btrans() const { return vec(toPlane_.a, toPlane_.c, toPlane_.b, toPlane_.d); }

 private:
  LXAffineTransform toPlane_;
};

// The parts of a cell to which kernels map the plane, in the lattice's coordinates.
inline Points wholeCell() { return {{0, 0}, {1, 0}, {1, 1}, {0, 1}}; }
inline Points mirroredTriangle() { return {{1. / 3, 1. / 3}, {2. / 3, 2. / 3}, {0, 1}}; }

// Applies a kernel of (center, ftrans, btrans) that reads the region of the image. If cells are too small to show
// anything, the result is the pixel at the centre.
Ref<VLImage> latticeTile(const Ref<VLImage>&, const Lattice&, const VL::WarpKernel&, const LXRect& region);
