/*
 * Finds the plane bounds of lattice points, and hands a kernel the lattice's centre and matrix
 * rows to tile an image.
 */
#include "filters/tile/lattice.h"

LXRect Lattice::bounds(Points points) const {
  for (LXPoint& p : points) p = toPlane(p);
  return boundsOf(points);
}

Ref<VLVector> Lattice::ftrans() const {
  const LXAffineTransform m = LXAffineTransformInvert(toPlane_);
  return vec(m.a, m.c, m.b, m.d);
}

Ref<VLImage> latticeTile(const Ref<VLImage>& image, const Lattice& lattice, const VL::WarpKernel& kernel,
                         const LXRect& region) {
  // Negated so that a NaN area takes this way too.
  if (!(lattice.cellArea() >= 0.01)) return centerPixelImage(image, lattice.center());
  return kernelImage(kernel, LXRectInfinite, always(region), image,
                     {vec(lattice.center()), lattice.ftrans(), lattice.btrans()});
}
