// Stretches the rim of a circle over the plane, and bends an image around a circle.
#include "filters/distortion/circles.vlkl.h"
#include "filters/geometry/warp-geometry.h"

namespace {

// Maps the plane back onto a circle or a strip of the source image. Two filters keep the inside of
// a circle and fill the outside from its rim; the third turns columns into angles and rows into
// distances from a centre. Their kernels run over an infinite extent, so the Region functions have
// to narrow a rectangle of the result down to the source pixels it needs. The wrap also crops its
// result and may first join the image's ends.
class VLLightTunnel final : public VLFilter {
  VL_FILTER(VLLightTunnel, VLFilter, "6", "10.10", {DistortionEffect, Video, StillImage, BuiltIn},
            "Keeps a circle of the image, and lets the colours of its rim stream outwards in spirals.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(BWNumber, inputRotation, .type = Angle, .def = 0, .sliderMin = 0, .sliderMax = kPi / 2, .identity = 0,
           .about = "How much the streaks are bent.");
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 100, .sliderMin = 1, .sliderMax = 500, .identity = 0);

  Ref<VLImage> output() override {
    const double radius = inputRadius->doubleValue(), bend = inputRotation->floatValue() / (2 * kPi);
    if (!inputImage || !(radius >= 0.001)) return inputImage;
    const LXPoint center = pointOf(inputCenter);
    const Region region = [=](int, const LXRect& r) {
      // If even the farthest corner lies within the circle, the rectangle shows the image
      // unchanged.
      if (farthestFrom(center, cornersOf(r)) <= radius) return r;
      // With bent streaks a point reads the rim at another angle than its own, so the whole circle
      // is asked for. An infinite rectangle has no corners to map, and gets the same.
      if (bend != 0 || LXRectIsInfinite(r)) return squareAround(center, radius);
      // A straight streak reads the rim on the point's own ray. With a radius of 100, a point 400
      // away is scaled by 0.25 onto the rim. Points within the circle keep a factor of 1, and so
      // does the centre, where the division gives infinity.
      return boundsThroughCentre(
          r, center, [&](LXPoint p) { return center + (p - center) * std::min(1.0, radius / length(p - center)); });
    };
    return kernelImage(VL::_lighttunnel, LXRectInfinite, region, inputImage, {vec(center.x, center.y, radius, bend)});
  }
};

class VLCircleSplashDistortion final : public VLFilter {
  VL_FILTER(VLCircleSplashDistortion, VLFilter, "6", "10.4", {DistortionEffect, Video, StillImage, BuiltIn},
            "Keeps a circle of the image, and draws the colours of its rim straight outwards.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 150, .min = 0, .sliderMin = 0, .sliderMax = 1000);

  Ref<VLImage> output() override {
    const double radius = inputRadius->floatValue();
    if (!inputImage || !(radius >= 0.001)) return inputImage;
    const LXPoint center = pointOf(inputCenter);
    // The extra pixel leaves room for reading between pixels at the rim.
    return kernelImage(VL::_circleSplash, LXRectInfinite, always(squareAround(center, radius + 1)), inputImage,
                       {vec(center), radius});
  }
};

// Repeats the last columns before the first ones.
Ref<VLImage> joinedEnds(const Ref<VLImage>& image) {
  // For an image 1000 wide that begins at 0, the shift brings columns 998 and 999 to -2 and -1,
  // and the crop keeps those two.
  const LXRect e = image->extent();
  return image->imageByApplyingTransform(LXAffineTransformMakeTranslation(-e.width, 0))
      ->imageByCroppingToRect({e.x - 2, e.y, 2, e.height})
      ->imageByCompositingOverImage(image);
}

class VLCircularWrap final : public VLFilter {
  VL_FILTER(VLCircularWrap, VLFilter, "9", "10.5", {DistortionEffect, Video, StillImage, BuiltIn},
            "Bends the image clockwise around a circle, with its lower edge on the circle.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(BWNumber, inputRadius, .type = Distance, .def = 150, .min = 0, .sliderMin = 0, .sliderMax = 600);
  VL_INPUT(BWNumber, inputAngle, .about = "The direction in which the image's left edge lies, in radians.");

  static constexpr double kLargest = 20000;

  Ref<VLImage> output() override {
    if (std::fabs(inputRadius->floatValue()) < 0.001 || !inputCenter) return inputImage;
    const LXRect e = inputImage->extent();
    // Both the Region and the final crop are worked out from the image's size, so an endless image
    // gives null, as does one larger than kLargest.
    if (isEndless(*this, inputImage) || e.width > kLargest || e.height > kLargest) return nullptr;
    const LXPoint center = pointOf(inputCenter);
    const double radius = within(inputRadius->floatValue(), 0.01, INFINITY);
    // The angles at the centres of the first and the last column.
    const double first = inputAngle->floatValue(), last = first - (e.width - 1) / radius;
    // Columns run clockwise, against growing angles, so from belongs to the last column and to
    // belongs to the first.
    const double from = std::min(first, last), to = std::max(first, last);
    // With these a point at distance d and angle a reads row lowest + d and column begin - radius
    // * (a - from). At d = radius that is the centre of the lowest row, and at a = from the centre
    // of the last column.
    const double lowest = e.y + 0.5 - radius, begin = e.x + 0.5 + (first - from) * radius;
    constexpr double kTurn = 2 * kPi;
    // Panoramas that go all around get no seam.
    const bool isClosed = std::fabs(kTurn * radius - e.width) < 1;
    // With a radius of 150 the circle is about 942.5 long, so widths of 942 and 943 count as
    // closed.
    const auto bent = isClosed ? joinedEnds(inputImage) : inputImage;
    const LXRect all = LXRectInset(bent->extent(), -1, -1);
    const Region region = [=](int, const LXRect& r) {
      if (LXRectIsNull(r) || LXRectIsInfinite(r)) return all;
      const Surroundings around = surroundings(center, r);
      // Widens the range of angles on both sides, so that rounding in the kernel can't lead to a
      // column outside the region. It grows with the angles, as rounding does.
      const double error = 1e-6 * (kTurn + std::fabs(from));  // the error of the kernel's angles
      // Brings the start angle into one turn counted from the last column. With from = -2 and a
      // start of 5 the difference is 7, which leaves low at about 0.72.
      const double turns = (around.from - error - from) / kTurn, low = (turns - std::floor(turns)) * kTurn;
      const double high = low + around.to - around.from + 2 * error;
      const bool isCut = high >= kTurn;  // the part beyond a full turn lies at the other end of the image
      // Larger angles lie further left, so high gives the left edge. When the range passes the
      // full turn, the whole turn is taken, because one rectangle can't hold two separate pieces.
      const double left = begin - radius * (isCut ? kTurn : high), right = begin - radius * (isCut ? 0 : low);
      return LXRectIntersection(
          all, LXRectInset({left, lowest + around.nearest, right - left, around.farthest - around.nearest}, -1, -1));
    };
    // Cropped, because the sector ends at the centres of the outermost pixels.
    return kernelImage(VL::_circularWrap, LXRectInfinite, region, bent, {vec(center), lowest, -radius, begin, from})
        ->imageByCroppingToRect(boundsOfSector(center, radius, radius + e.height - 1, from, to));
  }
};

}  // namespace
