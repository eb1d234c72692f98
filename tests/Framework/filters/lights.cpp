// The sun, the halo, the star and the flash, compared with their formulas.
#include "generated.h"

namespace VL::generated {
namespace {

// Pixels from -40 to 40 on both axes. As kCenter is the centre of pixel (0, 0), the coordinates of
// a pixel are also its distance from the light, which is why expectLight can pass them on as dx
// and dy.
constexpr LXRect kRect{-40, -40, 81, 81};
constexpr LXPoint kCenter{0.5, 0.5};  // the centre of a pixel, where the direction is undefined

// The noise on a circle around `center`, in the direction of (dx, dy).
vec4 noiseToward(double dx, double dy, LXPoint center, double radius) {
  // Rendered once and kept, since it is read for each pixel of each test. Both renderers are
  // compared with this one picture.
  static const Picture noise = rendered(Renderer::Software, VLImage::noiseImage(), {0, 0, 256, 256});
  // For (3, 4) and a radius of 50 the scale is 10, which leads to the point (30, 40) from the
  // centre. Without a direction, the centre itself is read and nothing is divided by 0.
  const double scale = dx || dy ? radius / std::hypot(dx, dy) : 0;
  return between([](int x, int y) { return noise.at(x, y); }, center.x + dx * scale, center.y + dy * scale);
}

// Lights are far brighter than 1 near their centres, so the tolerance grows with them.
void expectLight(const Ref<VLImage>& image, const std::function<vec4(double dx, double dy)>& expected) {
  // Up to 1 the tolerance is 0.005, above that it is 0.5 percent, so 5 for a value of 1000.
  const auto near = [](float a, float b) { return std::fabs(a - b) <= 5e-3f * std::max(1.f, std::fabs(b)); };
  for (const Renderer renderer : kRenderers) {
    const Picture p = rendered(renderer, image, kRect);
    // Returns the rendered colour itself where it is near enough, so that a comparison without
    // tolerance reports only the pixels that are really off. Expected colours are capped at 32768,
    // because at the centre of the sun the formula gives a million. Alpha needs no cap, as the
    // formulas already limit it to 1.
    const auto allowed = [&](int x, int y) {
      const auto limited = [](float v) { return std::min(v, 32768.f); };
      const vec4 a = p.at(x, y), c = expected(x, y), b{limited(c.x), limited(c.y), limited(c.z), c.w};
      return near(a.x, b.x) && near(a.y, b.y) && near(a.z, b.z) && near(a.w, b.w) ? a : b;
    };
    EXPECT_EQ(differences(p, allowed, 0).first, "") << nameOf(renderer);
  }
}

vec4 all(double v) { return vec4{1, 1, 1, 1} * float(v); }
vec4 withAlpha(vec4 c, double alpha) { return {c.x, c.y, c.z, float(alpha)}; }

TEST(Lights, TheSunFallsOffWithTheSquareAndHasBeams) {
  // Single precision can't hold the quarter of a second at such a large time. The noise below is
  // read around (128, 158), a quarter turn about (128, 128) from the (158, 128) of the halo.
  const auto sun = outputOf("VLSunbeamsGenerator", {{"inputCenter", VLVector::box(kCenter)},
                                                    {"inputColor", orange()},
                                                    {"inputSunRadius", 10},
                                                    {"inputMaxStriationRadius", 3.5},
                                                    {"inputTime", 1700000000.25}});  // seconds since 1970
  // The light ends at 3.5 * 10 = 35 pixels from the centre, so it spans -34.5 to 35.5, rounded
  // outwards to whole pixels.
  EXPECT_EQ(sun->extent(), (LXRect{-35, -35, 71, 71}));
  expectLight(sun, [](double dx, double dy) {
    // Noise of 0.5 gives a beam of 0.25, but noise of 0 gives about -0.09. That is why the sum is
    // limited to 0 or more before it is returned.
    const double away = std::hypot(dx, dy), beam = 0.25 + 0.5 * 1.375 * (noiseToward(dx, dy, {128, 158}, 50).x - 0.5);
    const vec4 c = (kOrange * float(100 / (away * away + 0.0001)) + all(beam)) * float(unit(1 - away / 35));
    return vec4{std::max(c.x, 0.f), std::max(c.y, 0.f), std::max(c.z, 0.f), float(unit(c.w))};
  });
}

TEST(Lights, TheHaloHasARingForEachChannel) {
  const auto halo = outputOf("VLLenticularHaloGenerator", {{"inputCenter", VLVector::box(kCenter)},
                                                           {"inputHaloRadius", 6},
                                                           {"inputHaloWidth", 16},
                                                           {"inputHaloOverlap", 0.5},
                                                           {"inputStriationStrength", 2},
                                                           {"inputStriationContrast", 0.5}});
  EXPECT_EQ(halo->extent(), (LXRect{-38, -38, 77, 77}));
  expectLight(halo, [](double dx, double dy) {
    const double streak = 0.5 + noiseToward(dx, dy, {158, 128}, 50).x;
    // The blue ring lies in the middle of the width, at 6 + 16 / 2 = 14. Green and red follow at
    // steps of 16 * 0.5 = 8, and each ring fades to 0 at 8 pixels from its middle. Red therefore
    // ends at 38, which gives the extent above.
    const auto ring = [&](double middle) { return streak * eased(1 - std::fabs(std::hypot(dx, dy) - middle) / 8); };
    const vec4 c{float(ring(30)), float(0.9 * ring(22)), float(0.8 * ring(14)), 0};
    return withAlpha(c, unit(std::max({c.x, c.y, c.z})));
  });
}

TEST(Lights, TheStarGlowsAndHasFourArms) {
  const auto star = outputOf(
      "VLStarShineGenerator",
      {{"inputCenter", VLVector::box(kCenter)}, {"inputColor", orange()}, {"inputRadius", 3}, {"inputEpsilon", -1}});
  EXPECT_TRUE(LXRectIsInfinite(star->extent()));
  expectLight(star, [](double dx, double dy) {
    // The distance is kept from reaching 0 because it is squared and divided by. The cross is
    // turned by 0.6 radians.
    const double exactly = std::hypot(dx, dy), away = std::max(exactly, 0.01), angle = std::atan2(dy, dx) - 0.6;
    // Highest on the axis of an arm, where 3 / 0.1 cubed is 27000, and falling steeply to the
    // side. The product of both arms is bright along either axis: 20 pixels out on one of them it
    // is 0.01 * 27000 * 0.051, about 14, before the fading that ends the arms at 45.
    const auto arm = [](double aside) { return std::pow(3 / (std::fabs(aside) / 2.5 + 0.1), 3); };
    const double cross = 0.01 * arm(exactly * std::cos(angle)) * arm(exactly * std::sin(angle));
    const vec4 c = kOrange * float(9 / (away * away)) + all(cross * std::pow(unit(1 - away / 45), 2));
    return withAlpha(c, unit(c.w));
  });
}

TEST(Lights, HaveNoNegativeColors) {
  for (const char* name : {"VLSunbeamsGenerator", "VLLenticularHaloGenerator"}) {
    // Strength and contrast this high push the noise term far below 0, which only a limit in the
    // filter can hide.
    const auto light = outputOf(name, {{"inputStriationStrength", 3}, {"inputStriationContrast", 5}});
    const Picture p = rendered(light, {50, 50, 80, 80});
    for (int i = 0; i < 80 * 80; ++i) {
      const vec4 c = p.at(50 + i % 80, 50 + i / 80);
      ASSERT_GE(std::min({c.x, c.y, c.z, c.w}), 0) << name << " " << i;
    }
  }
}

TEST(Lights, StayBrightInABlur) {
  for (const char* name : {"VLSunbeamsGenerator", "VLStarShineGenerator"}) {
    const auto light = outputOf(name, {{"inputCenter", VLVector::box(kCenter)}});
    for (const Renderer renderer : kRenderers) {
      const float middle = rendered(renderer, light->imageByApplyingGaussianBlurWithSigma(3), {0, 0, 4, 4}).at(0, 0).x;
      // A filter that cut its light off at 1 would fail the first condition, and one whose values
      // overflowed in the blur the second.
      EXPECT_TRUE(middle > 1 && std::isfinite(middle)) << name << " " << nameOf(renderer) << " " << middle;
    }
  }
}

TEST(Lights, TheFlashGrowsToItsRectangleAndFades) {
  const vec4 source{0.1f, 0.2f, 0.3f, 1}, target{0, 0.5f, 0, 0.5f};
  const auto flat = [](vec4 c) {
    return picture(81, 81, [=](int, int) { return c; })->imageByApplyingTransform({1, 0, 0, 1, -40, -40});
  };
  // The radius grows by equal factors, from 0.1 at the start to 20 at the threshold of 0.8, and
  // goes on growing after that: at 0.9 the exponent is 0.9 / 0.8 = 1.125. The 20 is the distance
  // from the centre to the farthest corner of the extent, (12.5, 16.5), by 12 and 16. Fading
  // starts at the threshold, so 0.9 is halfway to the end.
  const struct {
    double time, radius, fade;
  } moments[] = {{0.4, std::sqrt(0.1 * 20), 0}, {0.8, 20, 0}, {0.9, 0.1 * std::pow(200, 1.125), 0.5}};
  for (const auto& [time, radius, fade] : moments) {
    SCOPED_TRACE(time);
    const auto flash = outputOf("VLFlashTransition", {{"inputImage", flat(source)},
                                                      {"inputTargetImage", flat(target)},
                                                      {"inputCenter", VLVector::box(kCenter)},
                                                      {"inputExtent", vec(-2, -3, 14.5, 19.5)},
                                                      {"inputColor", orange()},
                                                      {"inputFadeThreshold", 0.8},
                                                      {"inputTime", time}});
    EXPECT_EQ(flash->extent(), kRect);
    expectLight(flash, [&](double dx, double dy) {
      const double away = std::max(std::hypot(dx, dy), 1e-6);
      const vec4 noise = noiseToward(dx, dy, {128, 128}, 100);
      const vec4 light =
          (kOrange * float(std::pow(radius / away, 2)) + all(0.25 + 0.5 * 1.375 * (std::min(noise.x, noise.w) - 0.5))) *
          float(unit(1 - away / (2.58 * radius)));
      // The light is limited before and after it is added to the source. Only then is the sum
      // mixed with the target.
      const auto lit = [](float c, float l) { return float(unit(c + unit(l))); };
      return vec4{lit(source.x, light.x), lit(source.y, light.y), lit(source.z, light.z), 1} * float(1 - fade) +
             target * float(fade);
    });
  }
}

}  // namespace
}  // namespace VL::generated
