// Generators, which need no input, compared with their formulas.
#include "Velorin/VLColor.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLVector.h"
#include "support/pictures.h"

namespace VL {
namespace {

const Ref<VLColor>& red() { return VLColor::redColor(); }
vec4 gray(double v) { return {float(v), float(v), float(v), 1}; }

TEST(Generators, FillThePlane) {
  // The position along the diagonal: 0 where x + y is 0, and 1 where it is 400, measured at the
  // pixel centres and clamped beyond both ends.
  const auto linear = [](int x, int y) { return std::clamp(((x + 0.5) + (y + 0.5)) / 400, 0.0, 1.0); };
  const auto square = [](int x, int y) {
    // The edges lie on whole pixels, so the centre isn't needed here. Dividing by 80.0 and
    // rounding down puts x = 149 into cell -1.
    const auto cell = [](int v) { return int(std::floor((v - 150) / 80.0)); };
    return (cell(x) + cell(y)) % 2 == 0;
  };
  const struct {
    const char* name;
    Ref<BWDictionary> inputs;
    Colors expected;
  } cases[] = {
      {"VLConstantColorGenerator", nullptr, [](int, int) { return vec4{1, 0, 0, 1}; }},
      {"VLLinearGradient", nullptr, [=](int x, int y) { return gray(1 - linear(x, y)); }},
      {"VLSmoothLinearGradient", nullptr,
       [=](int x, int y) {
         const double t = linear(x, y);
         // Eases in and out: t = 0.25 becomes 0.156, so the gray is 0.844 instead of the linear
         // 0.75.
         return gray(1 - t * t * (3 - 2 * t));
       }},
      {"VLCheckerboardGenerator", nullptr, [=](int x, int y) { return gray(square(x, y)); }},
      {"VLCheckerboardGenerator",
       {{"inputWidth", 0}, {"inputColor0", red()}},
       [](int, int) { return vec4{1, 0, 0, 1}; }},
      {"VLStripesGenerator", nullptr, [](int x, int) { return gray(int(std::floor((x - 150) / 80.0)) % 2 != 0); }},
      {"VLStripesGenerator", {{"inputWidth", 0}, {"inputColor0", red()}}, [](int, int) { return vec4{1, 0, 0, 1}; }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const auto image = VLFilter::filterWithName(c.name, c.inputs)->outputImage();
    EXPECT_TRUE(LXRectIsInfinite(image->extent()));
    // The area begins at negative coordinates and its far corner exceeds x + y = 400, so both
    // clamped ends of the gradients are compared too.
    expectPicture(image, {-100, -30, 333, 301}, c.expected);
  }
}

TEST(Generators, NoiseRepeatsAndHasAlpha) {
  const auto noise = VLFilter::filterWithName("VLRandomGenerator")->outputImage();
  // Both shifts are multiples of 256, so the pixels agree exactly if the noise repeats at that
  // distance.
  const Picture here = rendered(noise, {0, 0, 64, 64}), there = rendered(noise, {-256, 512, 64, 64});
  int same = 0;
  for (int y = 0; y < 64; y++)
    for (int x = 0; x < 64; x++) same += here.at(x, y) == there.at(x - 256, y + 512);
  EXPECT_EQ(same, 64 * 64);
  double sum = 0, squares = 0;
  for (int i = 0; i < 64 * 64; i++) {
    const double a = here.at(i % 64, i / 64).w;
    sum += a, squares += a * a;
  }
  EXPECT_NEAR(sum / 4096, 0.5, 0.03);
  // Evenly distributed values from 0 to 1 have the mean 1/2 and the variance 1/12. A constant
  // alpha of 0.5 would pass the check of the mean, but not this one.
  EXPECT_NEAR(squares / 4096 - 0.25, 1 / 12.0, 0.02);
}

TEST(Generators, GradientsWithoutColorsOrLength) {
  // Two transparent colours leave nothing to draw, so there is no image at all.
  EXPECT_FALSE(VLFilter::filterWithName(
                   "VLLinearGradient", {{"inputColor0", VLColor::clearColor()}, {"inputColor1", VLColor::clearColor()}})
                   ->outputImage());
  // Both points now lie at the origin. Without a length to divide by, the plane must be white
  // throughout, as it is at the start of the gradient.
  const auto dot = VLFilter::filterWithName("VLLinearGradient", {{"inputPoint1", VLVector::vectorWithX(0, 0)}});
  expectPicture(dot->outputImage(), {-2, -2, 4, 4}, [](int, int) { return gray(1); });
}

}  // namespace
}  // namespace VL
