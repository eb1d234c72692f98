// Motion and zoom blurs, compared with the streaks that they make of a point.
#include "Velorin/VLColor.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "blur-picture.h"
#include "core/host.h"

namespace VL {
namespace {
using namespace blurs;

// The blur must keep the total light. Each pass adds 2 × weight × distance² to the variance for each of its reads.
TEST(MotionBlur, KeepsAllLightInAStreak) {
  // The passes double their step, and fullPasses is the variance that those at full strength add,
  // not their number. For a radius of 3 the steps 1 and 2 add 1 + 4 = 5, and a weaker last pass
  // has step 4. A pass reaches two steps to each side, so the reach is 2 × (1 + 2 + 4) = 14.
  const struct {
    double radius, fullPasses, step, strength, reach;
  } cases[] = {{1, 0, 1, 12 / 13.0, 2},
               {2, 1, 2, (4 - 13 / 12.0) / 4, 6},
               {3, 5, 4, (9 - 61 / 12.0) / 16, 14},
               {20, 341, 32, (400 - 4093 / 12.0) / 1024, 126}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.radius);
    const auto streak = pointOfLight()->imageByApplyingFilter("VLMotionBlur", {{"inputRadius", c.radius}});
    ASSERT_EQ(streak->extent(), LXRectMake(-c.reach, 0, 2 * c.reach + 1, 1));
    const Picture p = rendered(streak, streak->extent());
    double light = 0, variance = 0;
    // The streak lies symmetrically around 0 and its light adds up to 1, so the sum of light × x²
    // is the variance itself.
    for (int x = -int(c.reach); x <= c.reach; x++) light += p.at(x, 0).x, variance += p.at(x, 0).x * x * x;
    // The last pass reads at one step with weight w and at two steps with weight w², which adds 2
    // × step² × (w + 4w²). For a radius of 3, w is about 0.061 and the expected variance about 5 +
    // 2.44 = 7.44.
    const double w = c.strength / 4, expected = c.fullPasses + 2 * c.step * c.step * (w + 4 * w * w);
    EXPECT_NEAR(light, 1, 2e-3);
    EXPECT_NEAR(variance, expected, expected / 200);
    expectFlatStaysFlat("VLMotionBlur", {{"inputRadius", c.radius}, {"inputAngle", 1}});
  }
}

TEST(MotionBlur, FollowsItsAngle) {
  const auto streak = pointOfLight()->imageByApplyingFilter("VLMotionBlur", {{"inputRadius", 9}, {"inputAngle", 2.5}});
  const Picture p = rendered(streak, {-40, -40, 81, 81});
  double xx = 0, xy = 0, yy = 0;
  for (int y = -40; y <= 40; y++)
    for (int x = -40; x <= 40; x++) xx += p.at(x, y).x * x * x, xy += p.at(x, y).x * x * y, yy += p.at(x, y).x * y * y;
  // Half of this arc tangent is the direction of the streak's long axis, between -π/2 and π/2. A
  // line looks the same after half a turn, so the angle 2.5 is found as about -0.64, and adding π
  // brings it back.
  EXPECT_NEAR(std::atan2(2 * xy, xx - yy) / 2 + M_PI, 2.5, 0.01);
}

Ref<VLImage> zoomed(double amount, bool nearest = false) {
  const auto source = picture(kWidth, kHeight, colorAt);
  return (nearest ? source->imageBySamplingNearest() : source)
      ->imageByApplyingFilter("VLZoomBlur", {{"inputAmount", amount}, {"inputCenter", VLVector::vectorWithX(20, 30)}});
}
// Scales the distance between the pixel's centre and the zoom centre (20, 30). With part = 1 the
// position is x + 0.5, the pixel's own centre, and with part = 0 it is the zoom centre.
vec4 onRay(int x, int y, double part) { return between(colorAt, 20 + (x - 19.5) * part, 30 + (y - 29.5) * part); }

TEST(ZoomBlur, IsTheAverageAlongARay) {
  for (const auto& [amount, nearest] : {std::pair(20, false), {-10, false}, {20, true}})
    expectPicture(zoomed(amount, nearest), kRect, [&, amount = amount](int x, int y) {
      vec4 mean{};
      for (int n = 0; n < 100; n++) {
        // t runs from -0.5 to 0.5, and 0.8 × (t + t³) + 0.5 turns this into 0 to 1 with the
        // positions closest together in the middle. For an amount of 20 the ray goes from 0.98^20,
        // about 0.67, to 1. A negative amount starts above 1 and so reads away from the centre.
        const double t = n / 99.0 - 0.5;
        mean = mean + onRay(x, y, std::lerp(std::pow(0.98, amount), 1, 0.8 * (t + t * t * t) + 0.5)) / 100.f;
      }
      return mean;
    });
  // Reading at 0.67 of the distance spreads the image by 1 / 0.67, about 1.5: the left edge moves
  // from 0 to 20 - 20 × 1.5 = -10. With a negative amount the extent stays as it was.
  EXPECT_EQ(zoomed(20)->extent(), LXRectMake(-10, -15, 105, 75));
  EXPECT_EQ(zoomed(-10)->extent(), LXRectMake(0, 0, kWidth, kHeight));
  EXPECT_TRUE(LXRectIsInfinite(zoomed(5000)->extent()));
}

// The filter reads an infinite pattern far outside the visible part, but must render only the pixels that it reads.
TEST(ZoomBlur, RendersOnlyWhatItReadsOfAPattern) {
  // The rays reach about 57 times as far as the pixel, since 0.98^-200 is about 57. From x = -100
  // that is nearly 6,800 to the left, still within the ramp. There the light changes evenly, so
  // the average over a ray is the light at its mean position.
  constexpr double kFar = 20000, kAmount = -200;
  const auto ramp = VLFilter::filterWithName("VLLinearGradient", {{"inputPoint0", LXPoint{-kFar, 0}},
                                                                  {"inputPoint1", LXPoint{kFar, 0}},
                                                                  {"inputColor0", VLColor::blackColor()},
                                                                  {"inputColor1", VLColor::whiteColor()}});
  const auto zoomed = ramp->outputImage()->imageByApplyingFilter(
      "VLZoomBlur", {{"inputAmount", kAmount}, {"inputCenter", LXPoint{20, 30}}});
  const double mean =
      (std::pow(0.98, kAmount) + 1) / 2;  // the average over the positions on a ray, which lie symmetrically around it
  expectPicture(zoomed, {-100, 0, 240, 60}, [&](int x, int) {
    const auto light = static_cast<float>(0.5 + (20 + (x - 19.5) * mean) / (2 * kFar));
    return vec4{light, light, light, 1};
  });
  uint32_t pixels[64 * 64];
  const auto destination = VLRenderDestination::withBitmapData(pixels, 64, 64, 64 * 4, ::kVLFormatRGBA8);
  const auto info = VLContext::context()->startTaskToRender(zoomed, destination)->waitUntilCompleted();
  // The rays of the 64 × 64 pixels span an area more than 3,600 pixels wide. Rendering the whole
  // of it would take millions of pixels, but the limit is 81,920.
  EXPECT_LT(info->pixelsProcessed(), 20 * 64 * 64);
}

// The centre lies just beside the image, so the next column reads only a trace of the image.
TEST(ZoomBlur, DrawsNothingBesideTheImage) {
  const auto white = picture(40, 30, [](int, int) { return vec4{1, 1, 1, 1}; });
  const auto zoomed = white->imageByApplyingFilter("VLZoomBlur", {{"inputCenter", LXPoint{40.3, 8.4}}});
  EXPECT_EQ(LXRectGetMaxX(zoomed->extent()), 40);
  for (const Renderer renderer : kRenderers) {
    const auto page = rendered(renderer, zoomed->imageByCompositingOverImage(VLImage::clearImage()), {0, 0, 60, 30});
    // Column 40 has its centre at 40.5, only 0.2 from the zoom centre, so its reads lie between
    // 40.3 and 40.5. Smooth sampling there still touches the last white column, yet the alpha must
    // be exactly 0.
    for (int x = 40; x < 60; x++) EXPECT_EQ(page.at(x, 10).w, 0) << x << " " << nameOf(renderer);
  }
}

TEST(ZoomBlur, KeepsItsOldFormForOldApplications) {
  HostOverride host;
  host->current = false;
  const auto image = pointOfLight();
  // In this form a negative amount does nothing, while the current form blurs with it.
  EXPECT_EQ(image->imageByApplyingFilter("VLZoomBlur", {{"inputAmount", -20}}), image);
  expectPicture(zoomed(1), kRect, [](int x, int y) {
    vec4 mean{};
    // The weights 0.3, 0.25, 0.2, 0.15 and 0.1 add up to 1, and so do the shares 1/13 and 12/13,
    // which keeps the brightness.
    for (int i = 0; i < 5; i++) mean = mean + onRay(x, y, std::pow(0.995, i)) * (0.3f - 0.05f * float(i));
    return colorAt(x, y) / 13.f + mean * (12 / 13.f);
  });
  // Six passes, each of which reaches four times its step.
  EXPECT_NEAR(LXRectGetMaxX(zoomed(20)->extent()), 20 + 50 / std::pow(0.995, 4 * 63), 12);
  expectFlatStaysFlat("VLZoomBlur", {{"inputAmount", 20}});
}

TEST(ZoomBlur, AcceptsARadiusExceptOnTheDesktop) {
  const auto filter = VLFilter::filterWithName("VLZoomBlur");
  // This runs before the override, so the radius is refused as an unknown key.
  EXPECT_THROW(filter->setValue(30, "inputRadius"), BWException);
  HostOverride host;
  host->desktop = false;
  // The filter was made before the host changed, so the host is asked when the value is set, not
  // when the filter is created. The radius is stored as the amount, and both keys then read 30.
  filter->setValue(30, "inputRadius");
  EXPECT_EQ(filter->valueForKey("inputAmount")->intValue(), 30);
  EXPECT_EQ(filter->valueForKey("inputRadius")->intValue(), 30);
}

}  // namespace
}  // namespace VL
