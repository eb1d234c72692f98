/*
 * Renders small synthetic pictures through the portrait blur filters and compares the pixels with
 * values worked out by hand: disc radii, moments, mixing weights and noise deviations. A blur test
 * builds a photo and a blur map, completes a tuning dictionary, applies the filter, and renders a
 * rectangle into a Picture that is read at image coordinates. The map holds the square root of the
 * blur, so a radius grows with the square of the map's value. The ring tests go a level lower, to
 * the ring count and the sampling kernels. The last tests take highlight recovery and the final
 * mix of photo and blur on their own.
 */
#include "depth/bokeh/bokeh.h"

#include <numbers>

#include "Codexa/ImageProperties.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLContextOptions.h"
#include "core/settings.h"
#include "depth/bokeh/blur.vlkl.h"
#include "depth/stage-image.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace VL {
namespace {

using Values = std::initializer_list<std::pair<const char*, double>>;

// Puts the given numbers into the Rendering group beside the version before completedTuning runs,
// so a test names just the values its expectations depend on.
Ref<BWDictionary> tuningOf(int version, Values rendering = {}) {
  const auto group = make<BWDictionary>();
  for (const auto& [key, value] : rendering) group->set(key, value);
  return completedTuning({{"Version", version}, {"Rendering", group}});
}

Ref<VLImage> flat(int width, int height, vec4 color) {
  return picture(width, height, [=](int, int) { return color; });
}

// Sets the noise scale to 0, since grain would disturb the exact comparisons. The entries of more
// are added last, which is how a test passes a shape, a matte or a noise scale of its own.
Ref<VLImage> blurred(const Ref<VLImage>& photo, const Ref<VLImage>& map, const Ref<BWDictionary>& tuning,
                     const Ref<BWDictionary>& more = nullptr) {
  const Ref<BWDictionary> inputs = {
      {"inputBlurmapImage", map}, {"inputTuningParameters", tuning}, {"inputLumaNoiseScale", 0}};
  inputs->addEntriesFrom(*more);
  return photo->imageByApplyingFilter("VLPortraitBlur", inputs);
}

// The lamp covers 21 pixels: those whose squared distance from the center is at most 6. At 0.8 it
// stays below white.
Ref<VLImage> lampAt(int width, int height, int cx, int cy) {
  return picture(width, height, [=](int x, int y) {
    return std::hypot(x - cx, y - cy) < 2.5 ? vec4{0.8f, 0.8f, 0.8f, 1} : vec4{0, 0, 0, 1};
  });
}

struct Moments {
  double mean, deviation;
};
// Takes a rectangle in image coordinates, which must lie inside the rendered picture and must not
// be empty, because the sums are divided by its area.
Moments redIn(const Picture& p, int left, int bottom, int width, int height) {
  double sum = 0, squares = 0;
  for (int y = bottom; y < bottom + height; y++)
    for (int x = left; x < left + width; x++) sum += p.at(x, y).x, squares += p.at(x, y).x * p.at(x, y).x;
  const double mean = sum / (width * height);
  // The variance is the mean of the squares less the square of the mean. On an even area rounding
  // can push it slightly below zero, and the square root would then give NaN.
  return {mean, std::sqrt(std::max(squares / (width * height) - mean * mean, 0.0))};
}

// Measures the disc by its second moments instead of looking for its edge, so a soft rim or uneven
// sampling shifts the result just a little.
TEST(PortraitBlur, MakesARoundDiscOfALamp) {
  // The map has half the photo's size. Version 1 measures the blur in parts of the width, the others in parts of the
  // longer side.
  const struct {
    int version, width, height;
    float blur;
    // Expected radius in pixels, maxBlur times the measured side times the blur. The third row
    // gives 0.15 * 120 * 1 = 18, the last one 0.15 * 160 * 0.5 = 12.
    double radius;
  } rows[] = {{1, 160, 120, 1, 24},
              {1, 160, 120, 0.5f, 12},
              {1, 120, 160, 1, 18},
              {2, 160, 120, 1, 24},
              {3, 120, 160, 0.5f, 12}};
  for (const auto& [version, width, height, blur, radius] : rows) {
    SCOPED_TRACE(bwFormat("version %d, %d wide, blur %g", version, width, blur));
    const auto photo = lampAt(width, height, width / 2, height / 2);
    // The map stores the square root of the blur: 0.707 stands for a blur of 0.5 and must halve
    // the radius.
    const Picture p = rendered(blurred(photo, flat(width / 2, height / 2, {std::sqrt(blur), 0, 0, 1}),
                                       tuningOf(version, {{"maxBlur", 0.15}, {"ringAmplitude", 1}})),
                               photo->extent());
    // Total light and its second moments about the lamp's center. Variances add, so a disc of
    // radius 24 and a lamp of radius 2.5 should measure hypot(24, 2.5), about 24.1.
    double light = 0, xx = 0, yy = 0;
    for (int y = 0; y < height; y++)
      for (int x = 0; x < width; x++)
        light += p.at(x, y).x, xx += p.at(x, y).x * std::pow(x - width / 2, 2),
            yy += p.at(x, y).x * std::pow(y - height / 2, 2);
    // Along each axis the standard deviation of a disc is half its radius. That of the lamp adds to it.
    EXPECT_NEAR(2 * std::sqrt(xx / light), std::hypot(radius, 2.5), radius / 10);
    // The vertical axis has its own check, so a disc squeezed by the photo's aspect ratio fails
    // even if its width is right.
    EXPECT_NEAR(2 * std::sqrt(yy / light), std::hypot(radius, 2.5), radius / 10);
  }
}

// Probes two places for each shape, one that must receive light and one that must stay nearly
// dark. An unknown shape name must give the plain disc: (0.6, 0.6) is 0.85 radii out and lit,
// (0.9, 0.9) is 1.27 radii out and dark.
TEST(PortraitBlur, GivesLightsTheirShape) {
  // Positions as multiples of the radius. The lamp is to the right of the image's middle.
  const struct {
    const char* shape;
    int orientation;
    // Offsets from the lamp's center, with y pointing up. For hearts, orientation 3 swaps the
    // signs of y, because the shape has to turn with the photo.
    LXPoint lit, dark;
  } rows[] = {{"unknown", 1, {0.6, 0.6}, {0.9, 0.9}},   {"hearts", 1, {0.5, 0.45}, {0.6, -0.65}},
              {"hearts", 3, {0.5, -0.45}, {0.6, 0.65}}, {"pentagons", 1, {0, 0.75}, {0, -1.0}},
              {"rings", 1, {0.7, 0}, {0, 0}},           {"stars", 1, {0, 0.6}, {0, -0.75}},
              {"swirl", 1, {0, 0.7}, {0.75, 0}},        {"warp", 1, {0.7, 0}, {0, 0.75}}};
  constexpr int kRadius = 30, kX = 160, kY = 50;
  // Version 1 measures by width, so 30 / 200 on a photo 200 wide gives a radius of 30 pixels, the
  // unit of the offsets above.
  const auto tuning = tuningOf(1, {{"maxBlur", kRadius / 200.0}, {"nSamples", 256}, {"antiAliasBlurStrength", 0}});
  const auto map = flat(200, 100, {1, 0, 0, 1});
  for (const auto& [shape, orientation, lit, dark] : rows) {
    const auto photo = lampAt(200, 100, kX, kY)
                           ->imageBySettingProperties(BWDictionary::of({{kLXImagePropertyOrientation, orientation}}));
    const Picture p = rendered(blurred(photo, map, tuning, {{"inputShape", shape}}), {kX - 35, kY - 35, 70, 70});
    // Averages 5 by 5 pixels around the offset. The farthest offset is 30 pixels, so the window
    // reaches 32 from the center and stays inside the rendered margin of 35.
    const auto at = [&](LXPoint q) {
      return redIn(p, kX + int(q.x * kRadius) - 2, kY + int(q.y * kRadius) - 2, 5, 5).mean;
    };
    // The lamp's light, 21 * 0.8 = 16.8, spread evenly over a disc of radius 30 gives about
    // 0.0059, so a lit place must come close to that or exceed it.
    EXPECT_GT(at(lit), 0.005) << shape;
    EXPECT_LT(at(dark), at(lit) / 8) << shape;
  }

  // Both lenses separate the channels: green reaches farther to the side than red.
  for (const char* shape : {"lens1", "lens2"}) {
    const Picture p =
        rendered(blurred(lampAt(200, 100, kX, kY), map, tuning, {{"inputShape", shape}}), {kX - 35, kY - 35, 70, 70});
    // Counts pixels that got green light but no red whatever. The exact comparison with 0 works
    // because the surroundings of the lamp are black.
    int fringe = 0;
    for (int y = kY - 35; y < kY + 35; y++)
      for (int x = kX - 35; x < kX + 35; x++) fringe += p.at(x, y).y > 0.005f && p.at(x, y).x == 0;
    EXPECT_GT(fringe, 50) << shape;
  }
}

// A single bright pixel is blurred over a radius of 0.2 * 64 = 12.8. If values above white were
// cut to a common limit before the blur, lamps of 20 and 1.9 would give equal means and the first
// check would fail.
TEST(PortraitBlur, SpreadsLampsThatAreBrighterThanWhite) {
  const auto light = [](float lamp) {
    const auto photo = picture(64, 64, [=](int x, int y) { return vec4{x == 32 && y == 32 ? lamp : 0.1f, 0, 0, 1}; });
    return redIn(rendered(blurred(photo, flat(64, 64, {1, 0, 0, 1}), tuningOf(1, {{"maxBlur", 0.2}})), photo->extent()),
                 20, 20, 24, 24)
        .mean;
  };
  EXPECT_GT(light(20), light(1.9f) + 0.02);
  EXPECT_GT(light(1.9f), 0.1);
}

// The photo is moved while the map stays at the origin, so the map must be stretched over the
// photo's extent wherever that lies. The map's step at 16 of 32 columns then falls on photo column
// 32.
TEST(PortraitBlur, KeepsPixelsInFocusAndAlpha) {
  const auto there = LXAffineTransformMakeTranslation(9, -4);
  const auto map = picture(32, 40, [](int x, int) { return vec4{x < 16 ? 0.f : 1.f, 0, 0, 1}; });
  for (const int version : {1, 2}) {
    const Picture p = rendered(blurred(testPicture()->imageByApplyingTransform(there), map,
                                       tuningOf(version, {{"maxBlur", 0.2}}), {{"inputLumaNoiseScale", 0.01}}),
                               {9, -4, 64, 48});
    // Counts pixels whose red moved visibly. Without it, a filter that returned the photo
    // untouched would pass the comparison.
    int changed = 0;
    const Differences d = differences(
        p,
        [&](int x, int y) {
          const vec4 photo = testColor(x - 9, y + 4), got = p.at(x, y);
          changed += std::abs(got.x - photo.x) > 0.02f;
          // Left of column 30 the whole pixel must match the photo; the two columns before the
          // step are left out because the scaled map may blend there. Farther right the rendered
          // color is taken as its own expectation, so just alpha is compared.
          return x - 9 < 30 ? photo : vec4{got.x, got.y, got.z, photo.w};
        },
        1e-3f);
    EXPECT_EQ(d.first, "") << version;
    EXPECT_GT(changed, 1000) << version;
  }
}

// The person fills the left half in red, and the strip from x = 41 to 45 lies within the blur
// radius of 0.1 * 80 = 8. Red found there has leaked across the edge.
TEST(PortraitBlur, WithAMatteKeepsThePersonOutOfTheBackground) {
  const auto person = picture(80, 40, [](int x, int) { return vec4{x < 40 ? 0.8f : 0, 0, 0, 1}; });
  const auto leak = [&](const Ref<VLImage>& matte) {
    return redIn(rendered(blurred(person, flat(80, 40, {1, 0, 0, 1}), tuningOf(2, {{"maxBlur", 0.1}}),
                                  {{"inputMatteImage", matte}}),
                          person->extent()),
                 41, 10, 5, 20)
        .mean;
  };
  // The person's red channel doubles as the matte. It is scaled to twice the photo's size, so the
  // filter also has to fit the matte to the photo.
  EXPECT_LT(leak(person->imageByApplyingTransform(LXAffineTransformMakeScale(2, 2))), leak(nullptr) / 3);
}

// Recomputes the horizontal pass in plain code. The Gaussian's deviation is 10 * 0.3 = 3 times the
// square of the center's alpha, so alpha 1 gives 3 pixels and alpha 0.5 gives 0.75.
TEST(PortraitBlur, SmoothsAlongAnAxisByEachPixelsOwnBlur) {
  const auto color = [](int x, int y) {
    // Clamping the column repeats the right border, which is what the filter must read beyond the
    // image.
    vec4 c = testColor(std::clamp(x, 0, 63), y);
    c.w = x < 20 ? 0 : c.w;
    return c;
  };
  const auto image =
      picture(64, 48, color)
          ->imageByApplyingFilter(
              "VLPortraitBlurDirectionalBlur",
              {{"inputHorizontalBlur", true}, {"inputMaxBlur", 10}, {"inputAntiAliasBlurStrength", 0.3}});
  expectPicture(image, {0, 0, 64, 48}, [&](int x, int y) {
    const vec4 center = color(x, y);
    // A pixel with alpha 0 has a deviation of 0, which would divide by zero below, and it must
    // come through unchanged.
    if (center.w == 0) return center;
    vec4 sum{};
    float weights = 0;
    for (int k = -3; k <= 3; k++) {
      const vec4 c = color(x + k, y);
      // Neighbors also count by the square of their own alpha, so sharp pixels do not bleed into
      // blurred ones. At distance 3 with both alphas 1 the weight is exp(-9 / 18), about 0.61.
      const float weight = std::exp(-float(k * k) / (2 * std::pow(3 * center.w * center.w, 2.f))) * c.w * c.w;
      sum = sum + c * weight, weights += weight;
    }
    return vec4{sum.x / weights, sum.y / weights, sum.z / weights, center.w};
  });
}

// Starts from middle gray, which leaves room for noise in both directions, so clipping cannot
// shift the mean or shrink the deviation.
TEST(PortraitBlur, GrainHasTheGivenStrengthAndCoversTheImage) {
  const auto gray = flat(60, 120, {0.5f, 0.5f, 0.5f, 1});
  const auto antialias = [&](double scale) {
    return gray->imageByApplyingFilter("VLPortraitAntialias", {{"inputLumaNoiseAmpl", 0.04},
                                                               {"inputLumaNoiseModelCoeff", 1},
                                                               {"inputScale", scale},
                                                               {"inputRect", gray->extent()},
                                                               {"inputSensorSize", vec(240, 120)}});
  };
  const std::pair<Ref<VLImage>, double> rows[] = {
      {gray->imageByApplyingFilter("VLPortraitBlurNoise",
                                   {{"inputLumaNoiseAmpl", 0.04}, {"inputExtent", gray->extent()}}),
       0.04},
      {antialias(1), 0.02},
      {antialias(0.5), 0.01}};  // the average of four pixels
  for (const auto& [image, deviation] : rows) {
    // Measures the upper half of an image twice as high as wide, so grain that covered just a
    // square at the bottom would fail. With 3600 pixels at a deviation of 0.04, the mean of
    // independent noise strays by about 0.0007, well within the tolerance.
    const Moments top = redIn(rendered(image, gray->extent()), 0, 60, 60, 60);
    EXPECT_NEAR(top.mean, 0.5, 0.004);
    EXPECT_NEAR(top.deviation, deviation, deviation / 8);
  }
}

// A quarter of the scale takes nine rings down to five, a missing tuning gives four, and a request
// for 1e9 is held at 16. The count does not follow the aperture steadily: at half scale it falls
// from 8 at 1.4 to 4 at 4, then is 7 at 4.5 and 13 at 16.
TEST(Rings, AreFewerInSmallImages) {
  const Ref<BWDictionary> bounded = {
      {"Rendering", BWDictionary::of({{"nRings", 9}, {"minimumSimulatedAperture", 1.4}})},
      {"SLM", BWDictionary::of({{"defaultSimulatedAperture", 4.5}, {"maximumSimulatedAperture", 16}})}};
  const struct {
    Ref<BWDictionary> tuning;
    float scale, aperture;
    // The rows name the aperture before the draft level, while the function takes the draft level
    // first.
    int draft, rings;
  } rows[] = {
      {tuningOf(2), 1, 0, 0, 9},   {tuningOf(2), 0.25f, 0, 0, 5}, {nullptr, 1, 0, 0, 4},
      {bounded, 0.5f, 1.4f, 0, 8}, {bounded, 0.5f, 2.8f, 0, 6},   {bounded, 0.5f, 4, 0, 4},
      {bounded, 0.5f, 4.5f, 0, 7}, {bounded, 0.5f, 16, 0, 13},    {bounded, 1, 16, 0, 9},
      {bounded, 1, 0, 1, 4},       {bounded, 0.1f, 0, 2, 9},      {tuningOf(2, {{"nRings", 1e9}}), 1, 0, 0, 16}};
  for (const auto& row : rows)
    EXPECT_EQ(nRingsFromTuningParameters(row.tuning, row.scale, row.draft, row.aperture), row.rings)
        << row.scale << " f/" << row.aperture;
}

// Runs the kernel variants on the same picture with extra inputs that should change nothing, and
// takes the simplest one as the reference. A change to the sampling in one variant has to be made
// in the others too.
TEST(Rings, AllKernelsAgreeIfTheirExtrasAreNeutral) {
  constexpr LXRect kExtent{0, 0, 32, 24}, kTable{0, 0, 48, 1};
  const auto image = testPicture(32, 24)->imageByClampingToExtent();
  // Builds the arguments in the order the kernels take them: the two tables, the image once or
  // twice, four vectors, a fifth for the full kernels, and the size. The three flags must match
  // the kernel's signature.
  const auto apply = [&](const GeneralKernel& kernel, bool tabled, bool full, bool matted) {
    Arguments arguments;
    if (tabled)
      arguments = {stageImage(_sparserendering_stepLUT, kTable, {48.0}, ::kVLFormatRGBAh),
                   stageImage(_sparserendering_baseVecLUT, kTable, {}, ::kVLFormatRGh)};
    arguments.insert(arguments.end(), matted ? 2 : 1, image);
    arguments.insert(arguments.end(),
                     {vec(1, 100, 0.5, 2), vec(0.5, 0.2, 0, 0.25), vec(1e-12, 1, 0, 2), vec(4, 6, -0.5, 48)});
    if (full) arguments.push_back(vec(1, 0, 0, 0));
    arguments.push_back(full ? vec(32, 24, matted) : vec(32, 24));
    return rendered(
        stageImage(
            kernel, kExtent, [=](int i, LXRect r) { return tabled && i < 2 ? kTable : LXRectInset(r, -7, -7); },
            arguments, ::kVLFormatRGBAh),
        kExtent);
  };
  const Picture plain = apply(_sparserendering_opt2x_sample, false, false, false);
  for (const Picture& other :
       {apply(_sparserendering_opt2x_sampleWithAlpha, false, false, true),
        apply(_sparserendering_opt_sample, false, true, false), apply(_sparserendering_sample, false, true, true),
        apply(_sparserendering_opt2x_sample_noAlphaLUT, true, false, false),
        apply(_sparserendering_opt2x_sample_withAlphaLUT, true, false, true),
        apply(_sparserendering_sample_noAlphaLUT, true, true, false),
        apply(_sparserendering_sample_withAlphaLUT, true, true, true)})
    EXPECT_EQ(differences(other, plain).first, "");
}

// Compares a recovery gain of 2 with a gain of 0. A small lamp on black must become over 1.5 times
// as bright, while an even pale surface and a striped cloth, both nearly white, must keep their
// brightness.
TEST(Rings, BrightenLampsButNotPaleSurfaces) {
  const auto red = [](const Ref<VLImage>& photo, double gain) {
    // The gain is written into the dictionary in place, so each call makes a fresh one and no gain
    // carries over to the next.
    const auto tuning = tuningOf(2, {{"maxBlur", 0.2}});
    (*tuning)["HighlightRecovery"]->setValue(gain, "intensityGain");
    return redIn(rendered(blurred(photo, flat(100, 100, {1, 0, 0, 1}), tuning), {40, 40, 20, 20}), 40, 40, 20, 20).mean;
  };
  const auto gray = [](float v) { return vec4{v, v, v, 1}; };
  const auto lamp = picture(100, 100, [&](int x, int y) { return gray(std::hypot(x - 50, y - 50) < 1.5); });
  EXPECT_GT(red(lamp, 2) / red(lamp, 0), 1.5);
  EXPECT_NEAR(red(flat(100, 100, gray(0.95f)), 2), 0.95, 0.005);
  // Stripes three pixels wide, 0.7 and 0.96 in turn: bright pixels with darker neighbors, but
  // without a lamp's contrast.
  const auto cloth = picture(100, 100, [&](int x, int) { return gray(x / 3 % 2 ? 0.96f : 0.7f); });
  EXPECT_NEAR(red(cloth, 2), red(cloth, 0), 0.02);
}

TEST(Rings, DrawTheEdgeOfAWhiteSkyAsAPlainDiscDoes) {
  constexpr int kWidth = 240, kEdge = 100, kRadius = 24;
  const auto sky = picture(kWidth, 160, [](int x, int) {
    const float v = x < kEdge ? 1 : 0.05f;
    return vec4{v, v, v, 1};
  });
  const auto tuning = tuningOf(2, {{"maxBlur", double{kRadius} / kWidth}, {"ringAmplitude", 1}});
  // The 40 rows lie 60 pixels from the top and bottom borders, more than the radius of 24, so the
  // result depends on x alone.
  const Picture p = rendered(blurred(sky, flat(kWidth, 160, {1, 0, 0, 1}), tuning), {0, 60, kWidth, 40});
  for (int x = -30; x <= 30; x += 6) {
    // The share of a disc's area that lies over the sky when its center is x pixels beyond the
    // edge. At x = 0 it is 0.5, giving 0.525; at x = 12 it is about 0.196, giving 0.236. The clamp
    // keeps acos and the root defined once the disc is clear of the edge.
    const double away = std::clamp(double(x) / kRadius, -1.0, 1.0),
                 share = (std::acos(away) - away * std::sqrt(1 - away * away)) / std::numbers::pi;
    // The two columns lie on either side of kEdge + x, so their average belongs to exactly that
    // position.
    EXPECT_NEAR(redIn(p, kEdge + x - 1, 60, 2, 40).mean, 0.05 + 0.95 * share, 0.06) << x;
  }
}

TEST(Rings, TheSettingForTablesChangesNoPixel) {
  const auto render = [] {
    const auto image = testPicture(48, 36)->imageByApplyingFilter(
        "VLSparseRenderer", {{"inputTuningParameters", tuningOf(2, {{"maxBlur", 0.1}})}, {"inputApertureScaling", 1}});
    return std::pair(LXRectIsInfinite(image->extent()), rendered(image, {0, 0, 48, 36}));
  };
  const auto [wasEndless, plain] = render();
  // Holds from here to the end of the scope, so the plain picture must be rendered before it.
  const SettingOverride setting("VL_SDOF_LUT", "1");
  const auto [isEndless, tabled] = render();
  // The differing extents show that the setting took effect. Equal pixels alone would also result
  // if it were ignored.
  EXPECT_TRUE(wasEndless && !isEndless);
  EXPECT_EQ(differences(tabled, plain).first, "");
}

// White lamps with a red fringe: a blurred one around (20, 20), and one in focus around (60, 20).
Ref<VLImage> clippedLamps() {
  // The remainder draws both lamps with one formula. Within 6 pixels of a center the color is
  // white, from there to 9 it is (0.865, 0.1, 0.1), and beyond it is 0.1 gray. Alpha carries the
  // blur: 1 left of x = 40, 0 from there on.
  return picture(81, 41, [](int x, int y) {
    const double away = std::hypot(x % 40 - 20, y - 20);
    const float pale = away < 6 ? 1 : 0.1f;
    return vec4{away < 9 ? 0.85f + 0.15f * pale : 0.1f, pale, pale, x < 40 ? 1.f : 0.f};
  });
}

// The blurred lamp's white center must keep its red and lose green, as its fringe is red, while
// the lamp in focus stays white. At half scale a much smaller drop is enough.
TEST(HighlightRecovery, GivesBlurredLampsTheHueOfTheirFringe) {
  for (const double scale : {1.0, 0.5}) {
    const auto image = clippedLamps()->imageByApplyingFilter(
        "VLHighlightRecovery",
        {{"inputScale", scale}, {"inputApertureScaling", 1}, {"inputTuningParameters", tuningOf(2)}});
    EXPECT_TRUE(LXRectEqualToRect(image->extent(), {0, 0, 81, 41}));
    const Picture p = rendered(image, image->extent());
    EXPECT_NEAR(p.at(20, 20).x, 1, 0.02);
    EXPECT_LT(p.at(20, 20).y, scale == 1 ? 0.5 : 0.96);
    EXPECT_EQ(p.at(20, 20).w, 1);
    EXPECT_NEAR(p.at(60, 20).y, 1, 0.01);
    // Draws a few pixels again by themselves. They must match the full render, so the result may
    // not depend on which part is asked for.
    expectPicture(image, {19, 21, 3, 2}, [&](int x, int y) { return p.at(x, y); }, kRendererStep);
  }

  // Capturing has to begin before the filter runs. With version 1 tuning the filter gives no image
  // and names the missing parameter in the log.
  const LogCapture log;
  EXPECT_FALSE(clippedLamps()->imageByApplyingFilter("VLHighlightRecovery", {{"inputTuningParameters", tuningOf(1)}}));
  EXPECT_TRUE(log.has("Required parameter iterations is not specified."));
}

TEST(HighlightRecovery, LeavesPixelsInFocusInAnyWorkingSpace) {
  const auto space = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const auto image =
      clippedLamps()
          ->imageByApplyingFilter("VLSDOFHighlightRecovery")
          ->imageByApplyingFilter("VLPortraitBlurPreProcess", {{"inputBlurmapImage", flat(81, 41, {1, 0, 0, 1})}});
  vec4 fringe{};
  // Renders the single pixel at (67, 20), which is 7 from the second lamp's center and so in its
  // fringe. Its color must still be (0.865, 0.1) when the context works in sRGB.
  VLContext::contextWithOptions({{kVLContextWorkingColorSpace, space}})
      ->render(image, &fringe, sizeof fringe, {67, 20, 1, 1}, ::kVLFormatRGBAf, space);
  EXPECT_NEAR(fringe.x, 0.865, 0.005);
  EXPECT_NEAR(fringe.y, 0.1, 0.005);
}

// Inputs of 100 by 4 and 3 by 3 pixels must be stretched over the 8 by 8 photo. The matte takes
// blur away in proportion to the gain: 0.25 at gain 2 leaves half, 0.5 leaves none. In the last
// row the blur keeps its luma but loses its chroma, so red turns into gray of 0.2126, the Rec. 709
// weight of red.
TEST(PortraitBlurCombiner, MixesByRadiusAndMatte) {
  // The blur is red and 100 wide, so its radius is 3 times the square of its alpha. The photo is black.
  const struct {
    float radius, matte;
    double lumaGain, chromaGain;
    float red, green;
  } rows[] = {{0.2f, 0, 1, 1, 0, 0},         {1, 0, 1, 1, 0.5f, 0}, {2, 0, 1, 1, 1, 0},
              {2, 0.25f, 2, 2, 0.5f, 0},     {2, 0.5f, 2, 2, 0, 0}, {2, 1, 0, 0, 1, 0},
              {2, 1, 0, 1, 0.2126f, 0.2126f}};
  for (const auto& row : rows) {
    const auto image =
        flat(8, 8, {0, 0, 0, 0.5f})
            ->imageByApplyingFilter(
                "VLPortraitBlurCombiner",
                {{"inputBlurImage", flat(100, 4, {1, 0, 0, std::sqrt(row.radius / 3)})},
                 {"inputMatteImage", flat(3, 3, {row.matte, 0, 0, 1})},
                 {"inputTuningParameters", tuningOf(2, {{"blendingFullResAlphaGain", row.lumaGain},
                                                        {"blendingQuarterResAlphaGain", row.chromaGain}})}});
    // The photo's alpha of 0.5 is kept and the colors are multiplied by it, hence the halves.
    expectPicture(
        image, {0, 0, 8, 8}, [&](int, int) { return vec4{row.red / 2, row.green / 2, row.green / 2, 0.5f}; },
        kRendererStep);
  }
}

}  // namespace
}  // namespace VL
