// Halftone screens, compared with their patterns, and the average tones that they print.
#include <numbers>

#include "filters/filter-kit.h"
#include "support/pictures.h"

namespace VL {
namespace {

using std::numbers::pi;

// Prints test pictures through five halftone filters and compares the results with formulas of the
// screens. screened() gives the filters the same centre, width, sharpness and, where they have
// one, angle that the formulas use. place() turns a pixel into screen cells, lines() or dots()
// turns these into a threshold, and cover() decides how light the pixel becomes. The last test
// needs no formula: it checks that flat steps of rising tone also print with rising averages.
constexpr LXRect kRect{0, 0, 64, 48};
constexpr LXPoint kCenter{20.25, 11.5};
// kContrast isn't passed to the filters. It is the slope that cover() needs for this sharpness, so
// the two must change together.
constexpr double kWidth = 7, kAngle = 0.4, kSharpness = 0.6, kContrast = 2.5;

Ref<VLImage> screened(const char* name, const Ref<VLImage>& image, const Ref<BWDictionary>& inputs = nullptr) {
  const auto filter =
      VLFilter::filterWithName(name, {{"inputImage", image}, {"inputCenter", vec(kCenter.x, kCenter.y)}});
  filter->setValue(kWidth, "inputWidth");
  filter->setValue(kSharpness, "inputSharpness");
  if ((*filter->attributes())["inputAngle"]) filter->setValue(kAngle, "inputAngle");
  // These come last so that they can replace the shared values, as the inputSharpness of the last
  // test does.
  for (const auto& [key, value] : *inputs) filter->setValue(value, key);
  return filter->outputImage();
}

// Returns the position in cells of a screen at this angle.
LXPoint place(int x, int y, double angle) {
  const LXPoint p =
      LXPointApplyAffineTransform({x + 0.5 - kCenter.x, y + 0.5 - kCenter.y}, LXAffineTransformMakeRotation(-angle));
  // The centre is added without dividing it by the width, so its fraction sets the phase: at the
  // centre itself lines() sees 20.25 and gives 0.5.
  return {p.x / kWidth + kCenter.x, p.y / kWidth + kCenter.y};
}
double lines(double cells) { return 2 * std::fabs(cells - std::round(cells)); }
double dots(LXPoint p) { return (std::sin(2 * pi * p.x) + std::sin(2 * pi * p.y)) / 4 * (kSharpness - 0.005) + 0.5; }
// Equal tone and threshold give 0.5. With a contrast of 2.5, the ramp ends 0.2 to either side.
float cover(double tone, double threshold) { return float(std::clamp((tone - threshold) * kContrast + 0.5, 0.0, 1.0)); }

TEST(Halftones, ScreensCompareLuminanceWithTheirPattern) {
  const struct {
    const char* name;
    double (*threshold)(int x, int y);
  } cases[] = {
      {"VLDotScreen", [](int x, int y) { return dots(place(x, y, kAngle)); }},
      {"VLLineScreen", [](int x, int y) { return lines(place(x, y, kAngle).x); }},
      {"VLHatchedScreen",
       [](int x, int y) { return std::min(lines(place(x, y, kAngle).x), (lines(place(x, y, kAngle).y) + 1) / 2); }},
      {"VLCircularScreen",
       [](int x, int y) { return lines(std::hypot(x + 0.5 - kCenter.x, y + 0.5 - kCenter.y) / kWidth); }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const auto image = screened(c.name, testPicture());
    EXPECT_EQ(image->extent(), kRect);
    expectPicture(image, kRect, [&](int x, int y) {
      const vec4 s = testColor(x, y), color = s / s.w;
      const float v = cover(0.2125 * color.x + 0.7154 * color.y + 0.0721 * color.z, c.threshold(x, y));
      return vec4{v, v, v, 1} * s.w;
    });
    EXPECT_FALSE(screened(c.name, nullptr));
  }
}

TEST(Halftones, FourInksPrintOverEachOther) {
  const auto image = screened("VLCMYKHalftone", testPicture(), {{"inputGCR", 0.9}, {"inputUCR", 0.3}});
  EXPECT_EQ(image->extent(), kRect);
  const auto expected = [](int x, int y) {
    if (x >= 64) return vec4{};
    const float alpha = testColor(x, y).w;
    const vec4 s = testColor(x, y) / alpha;
    // Gray 0.5 gives (0.9 * 0.5)^2 = 0.2025 of black, and 0.3 of that is taken off each coloured
    // ink.
    const double black = std::pow(0.9 * (1 - std::max({s.x, s.y, s.z})), 2);
    const auto left = [&](double ink, double degrees) {
      return 1 - cover(ink, dots(place(x, y, kAngle + degrees * pi / 180)));
    };
    const auto light = [&](double tone, double degrees) {
      // Each ink lets through a share of the light, so the black layer multiplies what the
      // coloured one leaves.
      return left(1 - tone - 0.3 * black, degrees) * left(black, 45);
    };
    return vec4{light(s.x, 75), light(s.y, 15), light(s.z, 0), 1} * alpha;
  };
  expectPicture(image, {0, 0, 70, 48}, expected, 4e-3f);
}

TEST(Halftones, FollowTheTonesAtAnySharpness) {
  constexpr int kSteps = 5, kSide = 42;
  const auto steps = picture(kSteps * kSide, kSide, [](int x, int) {
    const float v = float(x / kSide) / (kSteps - 1);
    return vec4{v, v, v, 1};
  });
  for (const char* name : {"VLDotScreen", "VLLineScreen", "VLHatchedScreen", "VLCircularScreen", "VLCMYKHalftone"})
    for (const double sharpness : {0.0, 0.7, 1.0, 1.5}) {
      const Picture p =
          rendered(Renderer::GPU, screened(name, steps, {{"inputSharpness", sharpness}}), steps->extent());
      double means[kSteps] = {};
      for (int y = 0; y < kSide; y++)
        for (int x = 0; x < kSteps * kSide; x++) means[x / kSide] += p.at(x, y).y / (kSide * kSide);
      for (int i = 1; i < kSteps; i++) EXPECT_GT(means[i], means[i - 1] + 0.02) << name << " at " << sharpness;
    }
}

}  // namespace
}  // namespace VL
