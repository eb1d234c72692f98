// Maps a rectangle to any four corners, and four corners to a rectangle.
#include "filters/geometry/floor.h"
#include "filters/geometry/homography.h"
#include "filters/geometry/homography.vlkl.h"

namespace {

// The corners are passed on counter-clockwise from the bottom left, which isn't the order of the
// inputs. Quadrilateral relies on that order, so keep it when changing either list.
#define CORNER_INPUTS                                                                                            \
  VL_INPUT(VLVector, inputTopLeft, .type = Position, .def = {118, 484});                                         \
  VL_INPUT(VLVector, inputTopRight, .type = Position, .def = {646, 507});                                        \
  VL_INPUT(VLVector, inputBottomRight, .type = Position, .def = {548, 140});                                     \
  VL_INPUT(VLVector, inputBottomLeft, .type = Position, .def = {155, 153});                                      \
  Quadrilateral quadrilateral() const {                                                                          \
    return {pointOf(inputBottomLeft), pointOf(inputBottomRight), pointOf(inputTopRight), pointOf(inputTopLeft)}; \
  }

LXMatrix3 scaling(double sx, double sy) { return {sx, 0, 0, 0, sy, 0, 0, 0, 1}; }

// Warps the image so that its rectangle fills the quadrilateral.
Ref<VLImage> stretchedOnto(const Quadrilateral& corners, const Ref<VLImage>& image, const LXRect& rect) {
  // The inverse takes the quadrilateral to the unit square, and the scaling takes that to the size
  // of the rectangle. So a point of the result finds its place in the source: with a rectangle of
  // 300 by 300, the top right corner goes to (1, 1) and then to (300, 300), counted from the
  // rectangle's origin. Corners that allow no such mapping give an empty image.
  const auto h = computeHomogeneousPerspectiveTransformAndInverse(corners);
  if (!h) return VLImage::emptyImage();
  return projectedWhole(image, LXMatrix3Multiply(scaling(rect.width, rect.height), h->inverse),
                        boundsOf(corners.corners()), {rect.x, rect.y});
}

class VLPerspectiveTransformWithExtent final : public VLFilter {
  VL_FILTER(VLPerspectiveTransformWithExtent, VLFilter, "6", "10.4", {GeometryAdjustment, Video, StillImage, BuiltIn},
            "Shows a picture in perspective, with the corners of a rectangle in it at four given points.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputExtent, .type = Rectangle, .def = {0, 0, 300, 300},
           .about = "The rectangle of the picture whose corners go to the four points.");
  CORNER_INPUTS

  Ref<VLImage> output() override {
    if (!inputImage || !inputExtent) return nullptr;
    // The rectangle is free to differ from the picture's extent: it only says which points go to
    // the four corners.
    return stretchedOnto(quadrilateral(), inputImage, inputExtent->LXRectValue());
  }
};

class VLPerspectiveTransform final : public VLFilter {
  VL_FILTER(VLPerspectiveTransform, VLFilter, "6", "10.4", {GeometryAdjustment, Video, StillImage, BuiltIn},
            "Shows a picture in perspective, with its corners at four given points.")
  VL_INPUT(VLImage, inputImage);
  CORNER_INPUTS

  Ref<VLImage> output() override {
    const LXRect picture = inputImage->_extentOfPicture();
    // An infinite picture has no corners that could go to the four points.
    if (!inputImage || LXRectIsInfinite(picture)) return nullptr;
    return stretchedOnto(quadrilateral(), inputImage, picture);
  }
};

class VLPerspectiveTile final : public VLFilter {
  VL_FILTER(VLPerspectiveTile, VLFilter, "6", "10.4", {TileEffect, Video, StillImage, BuiltIn},
            "Repeats a picture over a floor that reaches to the horizon, with one tile's corners at four given points.")
  VL_INPUT(VLImage, inputImage);
  CORNER_INPUTS

  Ref<VLImage> output() override {
    const LXRect tile = inputImage->extent();
    if (!inputImage || isEndless(*this, inputImage)) return nullptr;
    const auto h = computeHomogeneousPerspectiveTransformAndInverse(quadrilateral());
    if (!h || LXRectIsEmpty(tile)) return VLImage::emptyImage();
    // The picture is repeated before it is warped, and `tile` is still the extent of a single
    // copy. So one copy fills the quadrilateral and its neighbours continue the same plane around
    // it.
    const auto floor = stretchedOnto(quadrilateral(), inputImage->imageByApplyingFilter("VLSimpleTile"), tile);
    // Row 2 of the inverse gives the divisor of the projection. It is 0 on the horizon and changes
    // its sign there, which tells the floor from what lies beyond.
    return kernelImage(VL::_perspectiveMask, LXRectInfinite,
                       {withMipmaps(floor, inputImage, h->inverse), rowOf(h->inverse, 2)});
  }
};

// Estimates the size of the rectangle that looks like the quadrilateral. If two opposite edges differ in length, one is
// farther away, so the distance between them is longer than it seems; at most twice as long. The sides are whole
// numbers, so that no pixel at the edges is partly transparent.
LXSize uprightSize(const Quadrilateral& q) {
  const double left = length(q.topLeft - q.bottomLeft), right = length(q.topRight - q.bottomRight);
  const double bottom = length(q.bottomRight - q.bottomLeft), top = length(q.topRight - q.topLeft);
  // Unequal left and right edges make the width longer, and unequal top and bottom edges the
  // height. With left = 100, right = 50 and 80 for both others, `wider` is 2 and the result is 160
  // by 100.
  const double wider = std::max(left / right, right / left), taller = std::max(bottom / top, top / bottom);
  // The limit shrinks both sides alike, so it keeps the proportions. If right is 25 instead,
  // `wider` is 4 and the limit 0.5: 320 by 100 becomes 160 by 50.
  const double limit = std::min(1.0, 2 / std::max(wider, taller));
  // Sides are rounded up, but an excess of up to 0.0001 from inexact arithmetic adds no pixel:
  // 200.00005 stays 200. No side is less than 1, so the divisions by width and height in the
  // correction are possible.
  const auto whole = [](double side) { return std::max(std::ceil(side - 0.0001), 1.0); };
  return {whole(std::max(bottom, top) * wider * limit), whole(std::max(left, right) * taller * limit)};
}

class VLPerspectiveCorrection final : public VLFilter {
  VL_FILTER(VLPerspectiveCorrection, VLFilter, "8", "10.10", {GeometryAdjustment, StillImage, Video, BuiltIn},
            "Turns what lies between four points of a picture into an upright rectangle at the origin, whose "
            "proportions are a guess.")
  VL_INPUT(VLImage, inputImage);
  CORNER_INPUTS
  VL_INPUT(BWNumber, inputCrop, .type = Boolean, .def = true,
           .about = "Whether to leave out what lies around the rectangle.");

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    const auto h = computeHomogeneousPerspectiveTransformAndInverse(quadrilateral());
    if (!h) return VLImage::emptyImage();
    const auto [width, height] = uprightSize(quadrilateral());
    // Two opposite mappings by way of the unit square: `upright` goes from the picture to the
    // rectangle and serves to find the extent, and `toSource` goes back and serves to read pixels.
    // Both must use the same width and height, or the extent wouldn't match the content.
    const LXMatrix3 upright = LXMatrix3Multiply(scaling(width, height), h->inverse),
                    toSource = LXMatrix3Multiply(h->forward, scaling(1 / width, 1 / height));
    // Without the crop, the surroundings are kept as far as they lie before the horizon, where the
    // projection would otherwise divide by 0.
    if (!inputCrop->boolValue())
      return projectedWhole(inputImage, toSource, boundsBeforeHorizon(upright, inputImage->_extentOfPicture()));
    // The result can be smaller than the rectangle: where the four points reach outside the
    // picture, there is nothing to show, and the intersection leaves that out.
    return projected(inputImage, toSource,
                     LXRectIntersection(boundsBeforeHorizon(upright, inputImage->extent()), {0, 0, width, height}));
  }
};

}  // namespace
