// Gradients around a point and around a mask.
#include <numbers>

#include "Basework/Null.h"
#include "Velorin/VLContext.h"
#include "generated.h"
#include "support/log-capture.h"

namespace VL::generated {
namespace {

// Renders gradients around a point and compares them pixel by pixel with formulas of the distance,
// then does the same for filters that measure distances from a mask or fill its holes. Expected
// pictures are functions of a pixel's place: share() and wheelAt() for the gradients, and a search
// through the mask pixels for the distances. Invalid inputs are judged by the image that comes
// back and by the text that LogCapture finds.
TEST(Gradients, MixTwoColorsByTheDistanceFromAPoint) {
  const auto clear = VLColor::clearColor(), blue = VLColor::blueColor();
  const struct {
    const char* name;
    Ref<BWDictionary> inputs;
    vec4 outer;
    // 0 gives pure kOrange and 1 gives pure outer. The first case leaves out inputRadius0, so its
    // formula relies on a default of 5: at a distance of 15, (15 - 5) / 20 is an even mix.
    double (*share)(double distance);  // of the outer colour
    // Infinite unless the outer colour is transparent. Then the picture ends at the outer radius:
    // 10 - 25 = -15 and 20 - 25 = -5, with sides of 2 * 25 = 50.
    LXRect extent = LXRectInfinite;
  } cases[] = {
      {"VLRadialGradient",
       {{"inputColor0", orange()}, {"inputColor1", blue}, {"inputRadius1", 25}},
       {0, 0, 1, 1},
       [](double d) { return unit((d - 5) / 20); }},
      {"VLRadialGradient",
       {{"inputColor0", vec(1, 0.5, 0, 0.5)}, {"inputColor1", vec(0, 0, 1)}, {"inputRadius0", 9}, {"inputRadius1", 9}},
       {0, 0, 1, 1},
       [](double d) { return double(d > 9); }},
      {"VLRadialGradient",
       {{"inputColor0", clear}, {"inputColor1", orange()}, {"inputRadius0", 25}, {"inputRadius1", 5}},
       {},
       [](double d) { return unit((d - 5) / 20); },
       {-15, -5, 50, 50}},
      {"VLGaussianGradient",
       {{"inputColor0", orange()}, {"inputRadius", 25}},
       {},
       [](double d) { return eased(d / 25); },
       {-15, -5, 50, 50}},
      {"VLGaussianGradient",
       {{"inputColor0", orange()}, {"inputColor1", vec(0, 0, 1)}, {"inputRadius", 25}},
       {0, 0, 1, 1},
       [](double d) { return eased(d / 25); }},
      {"VLGaussianGradient",
       {{"inputColor1", vec(0, 0, 1)}, {"inputRadius", 0.005}},
       {0, 0, 1, 1},
       [](double) { return 1.0; }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name + c.inputs->description());
    c.inputs->set("inputCenter", vec(10, 20));
    const auto image = outputOf(c.name, c.inputs);
    EXPECT_EQ(image->extent(), c.extent);
    expectPicture(image, {-20, -10, 64, 60}, inCenters([&](double x, double y) {
                    const auto k = float(c.share(std::hypot(x - 10, y - 20)));
                    return kOrange * (1 - k) + c.outer * k;
                  }));
  }
  for (const char* name : {"VLRadialGradient", "VLGaussianGradient"})
    EXPECT_FALSE(outputOf(name, {{"inputColor0", clear}, {"inputColor1", clear}})) << name;
}

// The usual conversion from hue, saturation and value.
vec4 wheelAt(double x, double y, double radius, double value, double softness) {
  const double away = std::hypot(x - radius, y - radius);
  // atan2 gives -3...3 sixths of a turn. Adding 6 makes that 3...9, because std::fmod would keep
  // the sign of a negative number.
  const double sixths = std::atan2(y - radius, x - radius) * 3 / std::numbers::pi + 6;
  const auto channel = [&](double n) {
    // The channels share one curve, shifted by n. To the right of the centre sixths is 6: n = 5
    // gives k = 5 and min(5, -1), so red is full, while 3 and 1 give k = 3 and k = 1, so green and
    // blue are 0.
    const double k = std::fmod(n + sixths, 6), pure = 1 - unit(std::min(k, 4 - k));
    return float(value * std::lerp(1, std::lerp(pure, eased(pure), softness), unit(away / radius)));
  };
  // Alpha falls to 0 over the last pixel before the rim: 30 away with a radius of 30.5 it is 0.5.
  return vec4{channel(5), channel(3), channel(1), 1} * float(unit(radius - away));
}

TEST(Gradients, TheColorWheelHasAllHuesAndAFaintDither) {
  const auto wheel = [](double dither) {
    return outputOf("VLHueSaturationValueGradient",
                    {{"inputRadius", 30.5}, {"inputValue", 0.8}, {"inputSoftness", 0.4}, {"inputDither", dither}});
  };
  const Colors exact = inCenters([](double x, double y) { return wheelAt(x, y, 30.5, 0.8, 0.4); });
  EXPECT_EQ(wheel(0)->extent(), (LXRect{0, 0, 61, 61}));
  expectPicture(wheel(0), {-2, -2, 65, 65}, exact, 1e-4f);
  // A dither of 3 may move a value by 1.5 / 256 either way, and the rest of the tolerance is for
  // rounding. The square compared next lies wholly within the disc, so it has 40 * 40 = 1600
  // dithered pixels, half of which are 800.
  expectPicture(wheel(3), {-2, -2, 65, 65}, exact, 1.51f / 256);
  // The dither is uniform, so half of the pixels are off by more than half of the maximum.
  EXPECT_NEAR(differences(rendered(Renderer::GPU, wheel(3), {10, 10, 40, 40}), exact, 0.75f / 256).count, 800, 100);
}

TEST(Gradients, TheColorWheelUsesItsColorSpace) {
  const auto wheel = [](const Any& space) {
    const auto filter = VLFilter::filterWithName("VLHueSaturationValueGradient", {{"inputValue", 0.5}});
    // BWNull stands for leaving the default in place, while nullptr is really set and turns the
    // conversion off.
    if (space.get() != BWNull::null().get()) filter->setValue(space, "inputColorSpace");
    return filter->outputImage();
  };
  const auto lightInTheMiddle = [](const Ref<VLImage>& image) {
    vec4 pixel;
    VLContext::context()->render(image, &pixel, sizeof pixel, {300, 300, 1, 1}, ::kVLFormatRGBAf, nullptr);
    return pixel.x;
  };
  EXPECT_NEAR(lightInTheMiddle(wheel(BWNull::null())), 0.214, 0.005);  // the default is sRGB
  EXPECT_NEAR(lightInTheMiddle(wheel(nullptr)), 0.5, 0.005);
  LogCapture log;
  EXPECT_FALSE(wheel("sRGB"));
  EXPECT_TRUE(log.has("must be an RGB or Gray"));
  EXPECT_EQ(outputOf("VLHueSaturationValueGradient", {{"inputRadius", 0}}).get(), VLImage::emptyImage().get());
}

Ref<VLImage> maskOf(int width, int height, const std::function<bool(int x, int y)>& inside) {
  // The red values lie on both sides of one half. The other channels are 1 everywhere, so a filter
  // that read one of them would see no shape.
  return picture(width, height, [=](int x, int y) { return vec4{inside(x, y) ? 0.6f : 0.4f, 1, 1, 1}; });
}

// Far from the origin, half floats can't hold the coordinates of single pixels.
TEST(MaskDistance, IsThatToTheNearestMaskPixel) {
  // Between 4096 and 8192 half floats hold only multiples of 4, so the neighbours 5975 and 5976
  // would fall together.
  constexpr LXPoint kSpots[] = {{5960, 20}, {5975, 9}, {5976, 9}, {5999, 29}};
  const auto mask = maskOf(6000, 30, [&](int x, int y) {
                      return std::ranges::count(kSpots, LXPoint(x, y));
                    })->imageByApplyingTransform(LXAffineTransformMakeTranslation(-7, 100));
  for (const double farthest : {1.0, 4.0, 10.0, 15.5}) {
    SCOPED_TRACE(farthest);
    const auto image =
        mask->imageByApplyingFilter("VLDistanceGradientFromRedMask", {{"inputMaximumDistance", farthest}});
    EXPECT_TRUE(LXRectIsInfinite(image->extent()));
    // Starting at the maximum caps the distance, so red is 1 from there on. Adding 7 and
    // subtracting 100 undoes the mask's translation.
    const auto expected = [&](int x, int y) {
      double nearest = farthest;
      for (const LXPoint p : kSpots) nearest = std::min(nearest, std::hypot(x + 7 - p.x, y - 100 - p.y));
      return vec4{float(nearest / farthest), 0, 0, 1};
    };
    expectPicture(image, {5930, 80, 90, 70}, expected);
    expectPicture(image, {-30, 80, 50, 50}, expected);  // no mask pixel appears at the corner
  }
}

TEST(MaskDistance, FillsSmallHolesAndLeavesLargeAndOpenOnes) {
  const auto from = [](int x, int y, int centerX) { return std::hypot(x - centerX, y - 25); };
  const auto mask = maskOf(150, 50, [=](int x, int y) {
    // True for distances from radius - 3 to radius, so the first ring covers 7...10 and has a hole
    // of radius 7. The last ring loses its rows from 27 on, which opens it.
    const auto ring = [&](int centerX, double radius) { return std::fabs(from(x, y, centerX) - radius + 1.5) <= 1.5; };
    return ring(25, 10) || ring(70, 18) || (ring(125, 10) && y < 27);
  });
  const auto filled = mask->imageByApplyingFilter("VLFillHolesInRedMask");
  EXPECT_EQ(filled->extent(), mask->extent());
  const Picture p = rendered(filled, mask->extent());
  for (int y = 0; y < 50; y++)
    for (int x = 0; x < 150; x++) {
      const double small = from(x, y, 25), large = from(x, y, 70), open = from(x, y, 125);
      if (small <= 10 || (large >= 15 && large <= 18)) EXPECT_EQ(p.at(x, y), (vec4{1, 0, 0, 1})) << x << " " << y;
      if (small > 11.5 && std::fabs(large - 16.5) > 3 && std::fabs(open - 8.5) > 3)
        EXPECT_EQ(p.at(x, y), (vec4{0, 0, 0, 1})) << x << " " << y;
    }
}

TEST(MaskDistance, RefusesInvalidInputs) {
  const auto mask = testPicture();
  const struct {
    const char *name, *key;
    double value;
    Ref<VLImage> image, answer;
    const char* message = "";
  } cases[] = {
      {"VLDistanceGradientFromRedMask", "inputMaximumDistance", 0.5, mask, nullptr,
       "VLDistanceGradientFromRedMask: inputMaximumDistance must be in the range 1...1000."},
      {"VLDistanceGradientFromRedMask", "inputMaximumDistance", NAN, mask, nullptr, "1...1000."},
      {"VLDistanceGradientFromRedMask", "inputMaximumDistance", 5, VLImage::redImage(), nullptr, "finite extent."},
      {"VLDistanceGradientFromRedMask", "inputMaximumDistance", 5, VLImage::emptyImage(), VLImage::emptyImage()},
      {"VLFillHolesInRedMask", "inputMaximumHoleSize", 501, mask, nullptr, "must be in the range 1...500."},
      {"VLFillHolesInRedMask", "inputMaximumHoleSize", 5, VLImage::redImage(), nullptr, "finite extent."},
      {"VLFillHolesInRedMask", "inputMaximumHoleSize", 0.5, mask, mask},
  };
  for (const auto& c : cases) {
    LogCapture log;
    // Compares pointers, so the mask or the shared empty image itself must come back. A hole size
    // of 0.5 gives the mask unchanged, while 501 is refused.
    EXPECT_EQ(outputOf(c.name, {{"inputImage", c.image}, {c.key, c.value}}).get(), c.answer.get()) << c.name << c.value;
    EXPECT_TRUE(*c.message ? log.has(c.message) : log.text().empty()) << log.text();
  }
}

}  // namespace
}  // namespace VL::generated
