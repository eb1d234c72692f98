// The masks follow the strength of the red, and the segments of a face. They may end inside the pupil, or only with the
// iris, so this file fits them to the pupil's colour.
#include "redeye/two-image/fit-to-red.h"

#include <optional>

#include "redeye/bitmap/percentile.h"
#include "redeye/bitmap/rounding.h"
#include "redeye/bitmap/spot-color.h"
#include "redeye/hull-engine/plane.h"
#include "redeye/two-image/eye-processor.h"

namespace VL::RedEye {
namespace {

constexpr uint8_t kCovered = 64;

// Measure the colour of a pixel of B, G, R, A bytes. The tint tells the gleam of a pupil from a brown iris, and the
// excess of red tells both from dark pixels.
double tintOf(const uint8_t* p) { return RedEye::tintOf(p[2], p[1]); }
double excessOf(const uint8_t* p) { return p[2] - double(std::max(p[0], p[1])); }

class PupilRed {
 public:
  // Returns nothing if the pixels under the mask aren't red, or no redder than their surroundings.
  static std::optional<PupilRed> under(const Bitmap& mask, const Bitmap& colors, double mostRadius) {
    constexpr double kLeastExcess = 40, kLeastStep = 0.15;
    // Redder tints count as this one, because pupils without any green have some at their rim.
    constexpr double kClearlyRed = -1.5;
    // Percentiles; the one for the pupil is low, because a mask may cover the whole iris.
    constexpr double kPupil = 0.1, kSurroundings = 0.25;
    Points covered;
    std::vector<double> tints, excesses, others;
    forEachPixel(mask, [&](int32_t x, int32_t y) {
      const uint8_t* p = colors.pixel(x, y);
      if (mask.at(x, y) < kCovered || excessOf(p) <= 0) return;
      covered.push_back({double(x), double(y)});
      tints.push_back(tintOf(p));
      excesses.push_back(excessOf(p));
    });
    if (covered.empty()) return std::nullopt;
    PupilRed red{HullEngine::meanOf(covered), 1.4 * mostRadius};
    forEachPixel(mask, [&](int32_t x, int32_t y) {
      if (!red.isNear(x, y)) others.push_back(tintOf(colors.pixel(x, y)));
    });
    if (others.empty()) return std::nullopt;
    red.tint_ = percentile(tints, kPupil);
    red.around_ = percentile(others, kSurroundings);
    red.excess_ = percentile(excesses, 1 - kPupil);
    if (red.excess_ < kLeastExcess || red.around_ - red.tint_ < kLeastStep) return std::nullopt;
    red.tint_ = std::max(red.tint_, std::min(kClearlyRed, red.around_ - kLeastStep));
    return red;
  }

  uint8_t coverage(const uint8_t* color, int32_t x, int32_t y) const {
    if (!isNear(x, y)) return 0;
    const auto ramp = [](double v, double from, double to) { return (v - from) / (to - from); };
    const double redness = ramp((around_ - tintOf(color)) / (around_ - tint_), 0.35, 0.5);
    const double strength = ramp(excessOf(color) / excess_, 0.08, 0.16);
    return clampToByte(roundToInt(255 * std::min(redness, strength)));
  }

 private:
  PupilRed(LXPoint center, double reach) : center_(center), reach_(reach) {}
  bool isNear(int32_t x, int32_t y) const { return length(LXPoint{double(x), double(y)} - center_) <= reach_; }

  LXPoint center_;
  double reach_, tint_ = 0, around_ = 0, excess_ = 0;
};

// Region growing: returns the red that is connected with what the mask covers.
Bitmap redJoinedWith(const Bitmap& mask, const Bitmap& colors, const PupilRed& red) {
  Bitmap joined = initBitmap(mask.width, mask.height);
  std::vector<IPoint> reached;
  const auto visit = [&](int32_t x, int32_t y) {
    if (!mask.bounds().contains(x, y) || joined.at(x, y)) return;
    joined.at(x, y) = red.coverage(colors.pixel(x, y), x, y);
    if (joined.at(x, y) >= kCovered) reached.push_back({x, y});
  };
  forEachPixel(mask, [&](int32_t x, int32_t y) {
    if (mask.at(x, y) >= kCovered) visit(x, y);
  });
  while (!reached.empty()) {
    const IPoint p = reached.back();
    reached.pop_back();
    for (int32_t y = p.y - 1; y <= p.y + 1; y++)
      for (int32_t x = p.x - 1; x <= p.x + 1; x++) visit(x, y);
  }
  return joined;
}

// A convex shape around the covered pixels, with an edge that is two pixels wide.
class Surroundings {
 public:
  explicit Surroundings(const Bitmap& covered) {
    Points points;
    forEachPixel(covered, [&](int32_t x, int32_t y) {
      if (covered.at(x, y) >= kCovered) points.push_back({double(x), double(y)});
    });
    if (points.empty()) return;
    const LXPoint center = HullEngine::meanOf(points);
    for (const LXPoint& p : points) radius_ = std::max(radius_, length(p - center));
    for (size_t i = 0; i < sides_.size(); i++) {
      const LXPoint way = direction(2 * kPi * double(i) / double(sides_.size()));
      const auto reach = [&](LXPoint p) { return dot(p, way); };
      sides_[i] = {way, reach(*std::ranges::max_element(points, {}, reach))};
    }
  }

  double radius() const { return radius_; }  // 0 when nothing is covered
  uint8_t at(int32_t x, int32_t y) const {
    constexpr double kMargin = 2.5, kEdge = 2;
    double room = HUGE_VAL;
    for (const Side& side : sides_) room = std::min(room, side.reach - dot({double(x), double(y)}, side.way));
    return clampToByte(roundToInt(255 * (room + kMargin) / kEdge));
  }

 private:
  struct Side {
    LXPoint way;
    double reach = 0;
  };
  std::array<Side, 24> sides_;
  double radius_ = 0;
};

class RedFitProcessor final : public EyeProcessor {
  VL_PROCESSOR(RedFitProcessor)

 private:
  enum { kMask, kColors };
  std::vector<VLFormat> inputFormats() const override { return {::kVLFormatR8, ::kVLFormatBGRA8}; }

  bool draw(const Eye& eye, Bitmap& result) const override {
    const Bitmap &mask = eye.pixels[kMask], &colors = eye.pixels[kColors];
    const double mostRadius = eye.arguments["mostRadius"]->doubleValue();
    result = copyOfBitmap(mask);
    const auto red = PupilRed::under(mask, colors, mostRadius);
    if (!red || !result) return bool(result);
    const Bitmap joined = redJoinedWith(mask, colors, *red);
    const Surroundings pupil(joined);
    if (pupil.radius() == 0 || pupil.radius() > 1.1 * mostRadius + 1) return true;
    forEachPixel(mask, [&](int32_t x, int32_t y) {
      result.at(x, y) = std::min(std::max(mask.at(x, y), joined.at(x, y)), pupil.at(x, y));
    });
    return true;
  }
};

}  // namespace

ImageRef fitToRed(const ImageRef& mask, const ImageRef& colors, const LXRect& eye, double mostRadius) {
  return RedFitProcessor::shared().applyToEye(eye, {mask, colors}, {{"mostRadius", mostRadius}});
}

}  // namespace VL::RedEye
