// An image with its mirror images: at one line, at its own four edges, or between two mirrors that meet.
#include "core/geometry.h"
#include "filters/geometry/warp-geometry.h"
#include "filters/tile/mirrors.vlkl.h"

namespace {

// A mirror that always shows the larger part of an image. If the image's centre lies behind the mirror, the image is
// moved until the centre is equally far in front.
class Mirror {
 public:
  Mirror(LXPoint onLine, double angle, LXPoint center)
      : onLine_(onLine), normal_(direction(-angle)), center_(center), k_(dot(onLine - center, normal_)) {}

  LXRect computeDOD(const LXRect& extent) const {
    if (LXRectIsNull(extent) || LXRectIsInfinite(extent)) return extent;
    Points shown;
    for (const LXPoint p : before(cornersOf(LXRectOffset(extent, -shift().x, -shift().y))))
      shown.insert(shown.end(), {p, reflected(p)});
    return boundsOf(shown);
  }

  // Whether the image may touch its mirror image along an edge: the mirror is vertical or horizontal, and close enough.
  bool meetsEdgeOf(const LXRect& extent) const {
    const double across = std::fabs(normal_.x), up = std::fabs(normal_.y);
    return std::min(across, up) < 1e-5 && std::fabs(k_) < (across * extent.width + up * extent.height) / 2 + 1e-2;
  }

  LXRect regionOf(const LXRect& r) const {
    if (LXRectIsNull(r) || LXRectIsInfinite(r)) return r;
    Points read = before(cornersOf(r));
    for (const LXPoint p : clipToHalfplane(cornersOf(r), onLine_, normal_)) read.push_back(reflected(p));
    return LXRectOffset(boundsOf(read), shift().x, shift().y);
  }

  Arguments arguments() const {
    const auto [x, y] = normal_;
    const LXPoint behind = normal_ * (2 * std::max(k_, 0.0));
    return {vec(center_), vec(x, y, -dot(onLine_, normal_)), vec(shift().x, shift().y, behind.x, behind.y),
            vec(y * y - x * x, -2 * x * y, -2 * x * y, x * x - y * y)};
  }

 private:
  // Returns the way from a position in front of the mirror to its source.
  LXPoint shift() const { return normal_ * (2 * std::max(-k_, 0.0)); }
  Points before(const Points& outline) const { return clipToHalfplane(outline, onLine_, normal_ * -1); }
  LXPoint reflected(LXPoint p) const { return p - normal_ * (2 * dot(p - onLine_, normal_)); }

  LXPoint onLine_, normal_, center_;  // the normal points behind the mirror
  double k_;                          // the distance of the centre from the mirror, positive in front of it
};

// Clamped, because an image fades out from its outermost pixels to the transparent ones around, which must not be
// visible next to its mirror image.
Ref<VLImage> withoutSeam(const VL::WarpKernel& kernel, const LXRect& shown, const Region& region,
                         const Ref<VLImage>& image, const Arguments& arguments) {
  return withPictureIn(shown, image,
                       kernelImage(kernel, LXRectInfinite, region, image->imageByClampingToExtent(), arguments));
}

class VLMirror final : public VLFilter {
  VL_FILTER(
      VLMirror, VLFilter, .categories = {TileEffect, Video, StillImage, BuiltIn, TavrinPrivate},
      .about =
          "Shows the image on one side of a line and its mirror image on the other. If its centre lies behind the "
          "line, the image is first moved until the centre is as far before it.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputPoint, .type = Position, .def = {150, 150}, .about = "A point on the line.");
  VL_INPUT(BWNumber, inputAngle, .def = kPi, .about = "How far the line leans clockwise from upright, in radians.");

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    const LXRect e = inputImage->_extentOfPicture();
    const LXPoint point = pointOf(inputPoint);
    const Mirror mirror(point, inputAngle->doubleValue(),
                        LXRectIsInfinite(e) ? point : LXPoint{LXRectGetMidX(e), LXRectGetMidY(e)});
    const LXRect shown = mirror.computeDOD(e);
    const Region region = [mirror](int, const LXRect& r) { return mirror.regionOf(r); };
    if (LXRectIsInfinite(inputImage->extent()) || mirror.meetsEdgeOf(e))
      return withoutSeam(VL::_mirror, shown, region, inputImage, mirror.arguments());
    return kernelImage(VL::_mirror, VL::Rectangle(shown).integralize(0.0001), region, inputImage, mirror.arguments());
  }
};

// Returns what [low, high] reads of the part [a, b] of an axis that is mirrored at both ends of that part.
Stretch readBetweenMirrors(double low, double high, double a, double b) {
  const double from = std::max(a, std::min(low, 2 * b - high)), to = std::min(b, std::max(high, 2 * a - low));
  return {from, to - from};
}

class VLWrapMirror final : public VLFilter {
  VL_FILTER(VLWrapMirror, VLFilter, .categories = {TavrinPrivate},
            .about = "Surrounds the image with its eight mirror images.")
  VL_INPUT(VLImage, inputImage);

  Ref<VLImage> output() override {
    const LXRect e = inputImage->extent();
    if (!inputImage || LXRectIsInfinite(e)) return inputImage;
    const Region region = [e](int, const LXRect& r) {
      const Stretch x = readBetweenMirrors(LXRectGetMinX(r), LXRectGetMaxX(r), LXRectGetMinX(e), LXRectGetMaxX(e));
      const Stretch y = readBetweenMirrors(LXRectGetMinY(r), LXRectGetMaxY(r), LXRectGetMinY(e), LXRectGetMaxY(e));
      return LXRect{x.start, y.start, x.length, y.length};
    };
    return withoutSeam(VL::_wrapMirror, LXRectInset(e, -e.width, -e.height), region, inputImage,
                       {VLVector::vectorWithLXRect(e)});
  }
};

class VLKaleidoscope final : public VLFilter {
  VL_FILTER(VLKaleidoscope, VLFilter, "9", "10.4", {TileEffect, Video, StillImage, BuiltIn},
            "Mirrors a wedge of the image all around its tip.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(BWNumber, inputCount, .type = Scalar, .def = 6, .min = 1, .sliderMin = 1, .sliderMax = 64,
           .about = "How often the wedge and its mirror image go around.");
  VL_INPUT(VLVector, inputCenter, .about = "The tip of the wedge.");
  VL_INPUT(BWNumber, inputAngle, .about = "The direction of the wedge's first edge, in radians.");

  // With more, wedges would be thinner than a pixel in any image.
  static constexpr double kMostWedges = 1 << 20;
  static constexpr double kMostTurnError = 1e-6;  // the error of the kernel's angles, in radians

  Ref<VLImage> output() override {
    if (!inputImage) return nullptr;
    const LXPoint center = pointOf(inputCenter);
    const double count = std::floor(within(inputCount->floatValue(), 1, kMostWedges));
    const double from = inputAngle->floatValue(), wedge = kPi / count, to = from + wedge;
    const Region region = [=](int, const LXRect& r) {
      const Surroundings around = surroundings(center, r);
      // The middle of the requested angles, in wedges: every other edge mirrors it into the first wedge.
      const double middle = std::abs(std::remainder((around.from + around.to) / 2 - from, 2 * wedge)) / wedge;
      const double half = (around.to - around.from) / 2 / wedge + kMostTurnError * count;
      const Stretch part = half < 0.5 ? readBetweenMirrors(middle - half, middle + half, 0, 1) : Stretch{0, 1};
      const double first = from + part.start * wedge;
      return LXRectInset(boundsOfSector(center, around.nearest, around.farthest, first, first + part.length * wedge),
                         -1, -1);
    };
    const LXRect shown = _outputExtent(center, from, to);
    const auto mirrored =
        kernelImage(VL::_kaleida, LXRectInfinite, region, inputImage,
                    {vec(center.x, center.y, 2 * kPi / count, count / (2 * kPi)), turnedAxes(from), turnedAxes(-from)});
    return withPictureIn(shown, inputImage, mirrored);
  }

  // A square around the centre, up to the farthest point of the image in the wedge.
  LXRect _outputExtent(LXPoint center, double from, double to) const {
    const LXRect e = inputImage->_extentOfPicture();
    if (LXRectIsNull(e) || LXRectIsInfinite(e)) return e;
    const Points half = clipToHalfplane(cornersOf(e), center, direction(from + kPi / 2));
    return squareAround(center, farthestFrom(center, clipToHalfplane(half, center, direction(to - kPi / 2))));
  }
};

}  // namespace
