// The filters that make the hull engine's maps.
#include "Velorin/VLVector.h"
#include "support/pictures.h"

namespace VL {
namespace {

// Runs the filters on small pictures and compares the rendered pixels with numbers worked out by
// hand or by a plain loop. The shared test picture is 16 by 12 and clear outside its bounds.
// kAround reaches four pixels past it on each side, so the comparisons also cover what a filter
// gives beyond its input.
constexpr LXRect kAround{-4, -4, 24, 20};
bool isInside(int x, int y) { return x >= 0 && x < 16 && y >= 0 && y < 12; }
vec4 colorAt(int x, int y) { return isInside(x, y) ? testColor(3 * x, 3 * y) : vec4{}; }
vec4 grey(float v) { return {v, v, v, 1}; }

Ref<VLImage> channel(const Ref<VLImage>& image, int number, const Ref<BWDictionary>& parameters = nullptr) {
  const Ref<BWDictionary> inputs{{"inputChannel", number}};
  inputs->addEntriesFrom(*parameters);
  return image->imageByApplyingFilter("RedEyeChannel", inputs);
}

TEST(RedEyeFilters, ChannelsScoreAColour) {
  // The square roots are 0.8, 0.3 and 0.2: the range and the saturation are 0.6, the luma is 0.4381.
  const auto red = picture(1, 1, [](int, int) { return vec4{0.64f, 0.09f, 0.04f, 1}; });
  // Entry n - 1 belongs to channel n. Channel 14, for example, is 2 * 0.8 - 1.2 * 0.3 - 0.2 + 0.4
  // * 0.8 * 0.3 * 0.2 = 1.0592, which is clamped to 1. Channels 15 and 24 show that not every
  // score is clamped: they give 1.04 and a negative value.
  const float scores[] = {0.24875f, 0.8f, 0.55f, 0.86f, 1,        0.26f,  0.81f, 1,     0.4f, 1, 0, 0.52437f,
                          0.2f,     1,    1.04f, 0.48f, 0.15141f, 0.432f, 1,     0.48f, 0,    1, 0, -0.38762f};
  for (int n = 1; n <= 24; n++) {
    SCOPED_TRACE(n);
    EXPECT_NEAR(rendered(Renderer::Software, channel(red, n), {0, 0, 1, 1}).at(0, 0).x, scores[n - 1], 2e-3);
  }
  // Channel 0 is no score: it hands the picture through unchanged.
  expectPicture(channel(picture(16, 12, colorAt), 0), kAround, colorAt);
  expectPicture(channel(picture(16, 12, colorAt), 14), kAround, [](int x, int y) {
    const vec4 c = colorAt(x, y);
    const float r = std::sqrt(c.x), g = std::sqrt(c.y), b = std::sqrt(c.z);
    return isInside(x, y) ? grey(std::clamp(2 * r - 1.2f * g - 0.2f + 0.4f * r * g * b, 0.f, 1.f)) : vec4{};
  });
}

TEST(RedEyeFilters, ThresholdsBecomeGains) {
  const auto light = picture(1, 1, [](int, int) { return grey(0.9025f); });  // 0.95 squared
  const auto glint = [&](double x, double y, double z) {
    return light->imageByApplyingFilter("RedEyeGlintFinder",
                                        {{"inputThresholds", VLVector::vectorWithValues({x, y, z})}});
  };
  // A threshold t turns the root v into (v - t) / (1 - t). For v = 0.95, t = 0.5 gives 0.45 * 2 =
  // 0.9 and t = 0.9 gives 0.5, which are the factors in these products.
  const std::pair<Ref<VLImage>, float> cases[] = {{channel(light, 21), 0.5f * 0.5f * 0.75f},
                                                  {channel(light, 21, {{"inputParam1", 0.5}}), 0.9f * 0.5f * 0.75f},
                                                  {channel(light, 23, {{"inputParam2", 0.5}}), 0.45f * 2},
                                                  {glint(0, 0.5, 0.9), 0.95f * 0.9f * 0.5f}};
  for (const auto& c : cases) expectPicture(c.first, {0, 0, 1, 1}, [&](int, int) { return grey(c.second); });
  // Channels outside 0 to 24 give no image, and neither does a threshold of 1, whose gain 1 / (1 -
  // t) would divide by zero.
  for (const auto& none :
       {channel(light, 25), channel(light, -1), channel(light, 21, {{"inputParam3", 1}}), glint(0, 1, 0)})
    EXPECT_FALSE(none);
}

TEST(RedEyeFilters, MorphologyKeepsTheExtent) {
  for (const bool least : {true, false})
    for (const float radius : {0.5f, 2.5f, 7.f}) {
      const auto image =
          picture(16, 12, colorAt)
              ->imageByApplyingFilter(least ? "RedEyeMinMorphology" : "RedEyeMaxMorphology", {{"inputRadius", radius}});
      EXPECT_EQ(image->extent(), (LXRect{0, 0, 16, 12}));
      // The radius is cut to a whole number: 0.5 leaves the picture as it is, and 2.5 looks at a
      // square of 5 by 5 pixels.
      expectPicture(image, kAround, [=, r = int(radius)](int x, int y) {
        vec4 found = colorAt(x, y);
        // Pixels outside the picture stay clear even where the maximum could reach colour. Inside,
        // neighbours beyond the border count as clear, so the minimum falls to 0 near the edges.
        for (int dy = -r; dy <= r && isInside(x, y); dy++)
          for (int dx = -r; dx <= r; dx++)
            for (const auto k : {&vec4::x, &vec4::y, &vec4::z, &vec4::w}) {
              const float v = colorAt(x + dx, y + dy).*k;
              found.*k = least ? std::min(found.*k, v) : std::max(found.*k, v);
            }
        return found;
      });
    }
}

TEST(RedEyeFilters, DifferenceCoversBothImages) {
  const auto first = picture(2, 1, [](int, int) { return vec4{0.75f, 0.25f, 0, 1}; });
  const auto second = picture(2, 1, [](int, int) { return grey(0.5f); })->imageByApplyingTransform({1, 0, 0, 1, 1, 0});
  // The second picture is shifted right by one pixel, so the four columns show the first alone,
  // the overlap, the second alone and neither. In the overlap 0.75 - 0.5 leaves 0.25, while 0.25 -
  // 0.5 stops at 0. Alpha is not subtracted: it is 1 wherever either picture lies.
  const vec4 row[] = {{0.75f, 0.25f, 0, 1}, {0.25f, 0, 0, 1}, {0, 0, 0, 1}, {}};
  expectPicture(first->imageByApplyingFilter("RedEyeDifference", {{"inputSubtractedImage", second}}), {0, 0, 4, 1},
                [&](int x, int) { return row[x]; });
}

TEST(RedEyeFilters, GradientOfRamps) {
  constexpr float kGain = 2.15308f;  // twice the weights, each times its distance
  // The expected pixel holds the unit direction, the strength and the angle. The angle is
  // atan2(dy, dx) plus a quarter turn, brought into 0 to 2π: slope (3, 4) gives 0.9273 + 1.5708 =
  // 2.4981. A flat picture has no direction and keeps just the quarter turn.
  const struct {
    float dx, dy;
    vec4 gradient;
  } cases[] = {{0, 0, {0, 0, 0, 1.5708f}},
               {3, 4, {0.6f, 0.8f, kGain * 5 / 64, 2.4981f}},
               {-3, -4, {-0.6f, -0.8f, kGain * 5 / 64, 5.6397f}}};
  for (const auto& c : cases) {
    // Starting from 1 keeps the falling ramp positive, down to 1 - 49 / 64. Only the inner 4 by 4
    // pixels are compared, as the border of the picture is itself a step.
    const auto ramp = picture(8, 8, [&](int x, int y) { return vec4{1 + (c.dx * x + c.dy * y) / 64, 0, 0, 1}; });
    expectPicture(
        ramp->imageByApplyingFilter("RedEyeGradient"), {2, 2, 4, 4}, [&](int, int) { return c.gradient; }, 4e-3f);
  }
}

}  // namespace
}  // namespace VL
