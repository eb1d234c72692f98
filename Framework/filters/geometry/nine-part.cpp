// Nine-patch scaling, for frames and buttons of any size: two breakpoints cut an image into nine parts. The corners
// keep their size, and the other parts fill the rest.
#include "filters/geometry/nine-part.vlkl.h"
#include "filters/geometry/warp-geometry.h"

namespace {

constexpr double kLeast = 0.001;  // smaller differences, in pixels, count as 0

// One direction of the cut, so that x and y can be handled alike. The breakpoints may come in
// either order, and a negative growth counts as 0: the picture never shrinks.
struct Axis {
  double low, high, growth;
  Axis(double breakpoint0, double breakpoint1, double amount)
      : low(std::fmin(breakpoint0, breakpoint1)),
        high(std::fmax(breakpoint0, breakpoint1)),
        growth(std::fmax(amount, 0)) {}
};

struct StretchedAxis : Axis {
  // The pixels of the source for each pixel of the stretched middle. Breakpoints 50 and 150 with a
  // growth of 100 give 100 / 200 = 0.5. Equal breakpoints give 0, so the whole middle reads one
  // line; without growth the result is 1, which also avoids 0 / 0.
  double slope() const { return growth > 0 ? (high - low) / (high - low + growth) : 1; }
  // Goes from the result to the source by picking among three lines that meet at the ends of the
  // middle. With 50, 150 and a growth of 100, position 30 reads 30, 100 reads 75 and 300 reads
  // 200.
  double read(double d) const { return std::max(std::min(d, slope() * (d - low) + low), d - growth); }
  // The inverse of read(): 75 goes to 100, and 200 to 300. The outer parts are tested first, so
  // equal breakpoints, whose slope is 0, never reach the division.
  double movedTo(double q) const { return q >= high ? q + growth : q <= low ? q : (q - low) / slope() + low; }
};

struct TiledAxis : Axis {
  double shift;  // the position at which a tile begins
  TiledAxis(const Axis& axis, bool fromTheEnd) : Axis(axis) {
    // A tile needs some length, even between equal breakpoints. The shift below relies on the
    // widened `high`.
    if (high - low < kLeast) high += kLeast;
    // Tiles that are counted from the end leave the incomplete one at the low side. With 50, 150
    // and a growth of 130, the middle ends at 280: tiles begin at 50, 150 and 250, or else at 180
    // and 80, with a rest from 50 to 80.
    shift = fromTheEnd ? high + growth : low;
  }
  // Returns the lowest and the highest position that a range reads.
  std::pair<double, double> minMax(double from, double to) const {
    const double end = high + growth;
    if (to < low) return {from, to};
    if (from > end) return {from - growth, to - growth};
    const double first = std::max(from, low), last = std::min(to, end);
    // Only the part of the range within the middle is looked up, moved so that a tile that begins
    // at `shift` begins at `low`.
    const Stretch middle = readOfTile(first - shift + low, last - first, low, high - low);
    // Ends in the outer parts decide for themselves, since those lie beyond all that the tile
    // holds. With 50, 150 and a growth of 100, the range from 20 to 300 reads from 20 to 200.
    return {from < low ? from : middle.start, to > end ? to - growth : middle.start + middle.length};
  }
};

// Between equal breakpoints, everything is read from one line. The region is enlarged, since one without area would
// request nothing.
Ref<VLImage> warped(const VL::WarpKernel& kernel, const LXRect& extent, const Region& read, const Ref<VLImage>& image,
                    const Arguments& arguments) {
  const Region region = [read](int input, const LXRect& r) { return LXRectInset(read(input, r), -0.25, -0.25); };
  return withPictureIn(LXRectIntegral(extent), image, kernelImage(kernel, LXRectInfinite, region, image, arguments));
}

// The inputs that both filters share. along() picks the same coordinate from all three points, and
// the picture counts as unchanged only if neither axis grows noticeably, wherever the breakpoints
// are.
#define NINE_PART_FILTER(Self, text)                                                                                  \
  VL_FILTER(Self, VLFilter, "10", "10.12", {DistortionEffect, Video, StillImage, BuiltIn}, text)                      \
  VL_INPUT(VLImage, inputImage);                                                                                      \
  VL_INPUT(VLVector, inputBreakpoint0, .type = Position, .def = {50, 50}, .about = "One corner of the middle part."); \
  VL_INPUT(VLVector, inputBreakpoint1, .type = Position, .def = {150, 150},                                           \
           .about = "The opposite corner of the middle part.");                                                       \
  VL_INPUT(VLVector, inputGrowAmount, .type = Offset, .def = {100, 100},                                              \
           .about = "By how many pixels the picture gets wider and taller.");                                         \
  Axis along(double LXPoint::* axis) const {                                                                          \
    return {pointOf(inputBreakpoint0).*axis, pointOf(inputBreakpoint1).*axis, pointOf(inputGrowAmount).*axis};        \
  }                                                                                                                   \
  bool isIdentity() override { return along(&LXPoint::x).growth < kLeast && along(&LXPoint::y).growth < kLeast; }

class VLNinePartStretched final : public VLFilter {
  NINE_PART_FILTER(VLNinePartStretched, "Makes a picture larger by stretching its middle, and keeps its corners.")

  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    const StretchedAxis x{along(&LXPoint::x)}, y{along(&LXPoint::y)};
    // `moved` goes forward, to find how large the result gets, and `region` goes back, to find
    // what a part of it reads. Corners are enough for both, because neither mapping ever turns
    // back along an axis.
    const Region moved = throughCorners([=](LXPoint p) { return LXPoint{x.movedTo(p.x), y.movedTo(p.y)}; });
    const Region region = throughCorners([=](LXPoint p) { return LXPoint{x.read(p.x), y.read(p.y)}; });
    return warped(VL::_ninePartStretched, moved(0, inputImage->_extentOfPicture()), region, inputImage,
                  {vec(x.low, y.low), vec(x.growth, y.growth), vec(x.slope(), y.slope())});
  }
};

class VLNinePartTiled final : public VLFilter {
  NINE_PART_FILTER(VLNinePartTiled, "Makes a picture larger by repeating its middle, and keeps its corners.")
  VL_INPUT(BWNumber, inputFlipYTiles, .type = Boolean, .def = true, .min = false, .max = true,
           .about = "Whether the rows of tiles begin at the top, so that a part of one is left at the bottom.");

  Ref<VLImage> output() override {
    if (!inputImage || isIdentity()) return inputImage;
    const TiledAxis x(along(&LXPoint::x), false), y(along(&LXPoint::y), inputFlipYTiles->boolValue());
    // Corners aren't enough here, since tiles repeat. With tiles of 100 pixels from 50 on, both
    // ends of the range from 60 to 160 read position 60, but what lies between reads the whole
    // tile. So each axis looks for its lowest and highest position.
    const Region region = [=](int, const LXRect& r) {
      if (LXRectIsNull(r) || LXRectIsInfinite(r)) return r;
      const auto [left, right] = x.minMax(LXRectGetMinX(r), LXRectGetMaxX(r));
      const auto [bottom, top] = y.minMax(LXRectGetMinY(r), LXRectGetMaxY(r));
      return boundsOf({{left, bottom}, {right, top}});
    };
    // The picture joined with itself, moved by the growth: a width from 0 to 200 that grows by 100
    // reaches from 0 to 300.
    const LXRect e = inputImage->_extentOfPicture(), grown = LXRectUnion(e, LXRectOffset(e, x.growth, y.growth));
    return warped(VL::_ninePartTiledAlt, grown, region, inputImage,
                  {vec(x.low, y.low, x.high, y.high), vec(x.growth, y.growth), vec(x.shift, y.shift)});
  }
};

}  // namespace
