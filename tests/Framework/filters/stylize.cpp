// Bloom, line drawings, spot colours, depth of field, height fields and the spot light, compared with their formulas.
#include "Velorin/VLColor.h"
#include "blur-picture.h"
#include "core/host.h"

namespace VL::blurs {
namespace {

// Compares stylizing filters with pictures computed pixel by pixel. In most tests a filter runs on
// a shared test picture, and a lambda works out the expected colour from colorAt, or from
// endlessColorAt where neighbours are needed. Some expectations are partly rendered by other
// filters, such as the blur, the unsharp mask or the halftone, so a change in one of those moves
// both sides of the comparison. Colours are multiplied by alpha throughout, unless straight has
// undone it. The last test collects the settings at which filters hand back their input.
constexpr LXRect kPicture{0, 0, kWidth, kHeight};
// A pixel belongs to the rectangle if its centre does, hence the half.
bool inside(const LXRect& r, int x, int y) { return LXRectContainsPoint(r, {x + 0.5, y + 0.5}); }
vec4 channelwise(vec4 a, vec4 b, float (*f)(float, float)) {
  return {f(a.x, b.x), f(a.y, b.y), f(a.z, b.z), f(a.w, b.w)};
}
// The lower limit keeps transparent pixels from dividing by 0; they come out as black.
vec3 straight(vec4 c) { return vec3{c.x, c.y, c.z} / std::max(c.w, 1e-5f); }
float unit(double v) { return float(std::clamp(v, 0.0, 1.0)); }

TEST(Stylize, BloomAndGloomMoveTowardsTheBrighterOrDarkerOfImageAndBlur) {
  const Picture blur = rendered(filtered("VLGaussianBlur", {{"inputRadius", 3}}), kRect);
  // Bright parts glow into transparent ones, but transparent pixels don't count as dark.
  const auto glowing = [&](int x, int y) { return channelwise(colorAt(x, y), blur.at(x, y), fmaxf); };
  const auto darkened = [&](int x, int y) {
    const vec4 c = colorAt(x, y), b = blur.at(x, y);
    // The blurred colour is first scaled to the alpha of the pixel, so only its colour can darken
    // the pixel and the alpha stays the same. A transparent pixel is returned as it is, which also
    // avoids 0 / 0 where the blur is empty too.
    return c.w ? channelwise(c, b * (c.w / b.w), fminf) : c;
  };
  for (const auto& [name, extreme] : {std::pair<const char*, Colors>{"VLBloom", glowing}, {"VLGloom", darkened}})
    for (const float k : {0.5f, 2.f})
      expectPicture(
          filtered(name, {{"inputRadius", 3}, {"inputIntensity", k}}), kRect,
          [&](int x, int y) { return colorAt(x, y) * (1 - k) + extreme(x, y) * k; }, 1e-2f);

  EXPECT_EQ(VLFilter::filterWithName("VLBloom")->valueForKey("inputIntensity")->doubleValue(), 0.5);
  // The default intensity depends on the host. The override starts only here, so the check above
  // still sees the current behaviour, where the default is 0.5 instead of 1.
  HostOverride old;
  old->current = false;
  EXPECT_EQ(VLFilter::filterWithNameSetDefaults("VLGloom", true)->valueForKey("inputIntensity")->doubleValue(), 1);
}

TEST(Stylize, LineOverlayDrawsLinesAtSteepGradients) {
  const auto lines = filtered("VLLineOverlay", {{"inputNRNoiseLevel", 0},
                                                {"inputNRSharpness", 0},
                                                {"inputEdgeIntensity", 0.5},
                                                {"inputThreshold", 0.2},
                                                {"inputContrast", 1}});
  // Each pixel's gradient reads its direct neighbours, so the extent grows by one pixel on each
  // side.
  EXPECT_EQ(lines->extent(), LXRectInset(kPicture, -1, -1));
  expectPicture(lines, kRect, [&](int x, int y) {
    // These are Sobel sums: neighbours in the same row or column as the pixel count double, the
    // diagonal ones once, and the sign gives the direction.
    const vec4 gx = sum(
                   x, y, 1, [](int dx, int dy) { return dx * (dy ? 1 : 2); }, endlessColorAt),
               gy = sum(x, y, 1, [](int dx, int dy) { return dy * (dx ? 1 : 2); }, endlessColorAt);
    const vec4 steep = channelwise(gx, gy, hypotf) * 0.5f;
    // The steepness is weighed into one luma value. Adding 0.3 gives half ink at a steepness of
    // 0.2, which is the threshold set above. The ink is black, so only alpha carries the line.
    return vec4{0, 0, 0, unit(dot(steep, {0.2125f, 0.7154f, 0.0721f, 0}) + 0.3) * colorAt(x, y).w};
  });

  // Faint stripes are steep enough for a line, unless they count as noise.
  const auto stripes = picture(24, 24, [](int x, int) { return vec4{0.5f, x / 2 % 2 ? 0.5f : 0.545f, 0.5f, 1}; });
  // Only the middle of the picture is compared, since its outer border could count as an edge of
  // its own.
  for (const auto& [level, ink] : {std::pair{0.07, 0.f}, {0, 1.f}})
    expectPicture(stripes->imageByApplyingFilter("VLLineOverlay", {{"inputNRNoiseLevel", level}}), {6, 6, 12, 12},
                  [&](int, int) { return vec4{0, 0, 0, ink}; });
  // Areas that are brighter than white have no lines.
  const auto lights = picture(24, 24, [](int x, int y) { return vec4{9, 3 + float(x * y % 5), 3, 1}; });
  expectPicture(lights->imageByApplyingFilter("VLLineOverlay"), {0, 0, 24, 24}, [](int, int) { return vec4{}; });
}

TEST(Stylize, SpotColoursAreLaidOverWhiteInTheirOrder) {
  const struct {
    vec3 center;
    vec4 ink;
    double closeness, contrast;
  } spots[] = {
      {{0, 0, 0}, {1, 0, 0, 1}, 0.7, 0.8}, {{1, 0, 0}, {0, 1, 0, 0.5f}, 0.6, 0}, {{1, 1, 1}, {0, 0, 1, 1}, 0.5, 0.9}};
  const auto inputs = make<BWDictionary>();
  // The inputs are numbered from 1, the array from 0.
  for (int i = 0; i < 3; ++i) {
    const auto& [c, ink, closeness, contrast] = spots[i];
    inputs->set(bwFormat("inputCenterColor%d", i + 1), VLColor::colorWithRed(c.x, c.y, c.z));
    inputs->set(bwFormat("inputReplacementColor%d", i + 1), VLColor::colorWithRed(ink.x, ink.y, ink.z, ink.w));
    inputs->set(bwFormat("inputCloseness%d", i + 1), closeness);
    inputs->set(bwFormat("inputContrast%d", i + 1), contrast);
  }
  expectPicture(filtered("VLSpotColor", inputs), kRect, [&](int x, int y) {
    vec4 paper{1, 1, 1, 1};
    for (const auto& [center, ink, closeness, contrast] : spots) {
      const vec3 d = straight(colorAt(x, y)) - center;
      // The cover is half where the distance equals the closeness, and the contrast sets the width
      // of the ramp. For the first spot that is 1 - 0.8 = 0.2, so the ink is full up to a distance
      // of 0.6 and gone at 0.8. The alpha of the ink limits the cover, as with the second spot.
      const float cover = ink.w * unit((closeness - std::sqrt(dot(d, d))) / (1 - contrast) + 0.5);
      // Each ink goes over the earlier ones, so swapping two spots changes the result wherever
      // both have cover.
      paper = vec4{ink.x, ink.y, ink.z, 1} * cover + paper * (1 - cover);
    }
    // Transparency fades the print towards white paper, not towards nothing: within the picture
    // the result is opaque, outside it is empty.
    return inside(kPicture, x, y) ? vec4{1, 1, 1, 1} + (paper - vec4{1, 1, 1, 1}) * colorAt(x, y).w : vec4{};
  });
  // A contrast above 1 counts as 1.
  const auto withContrast = [&](double contrast) {
    inputs->set("inputContrast1", contrast);
    return filtered("VLSpotColor", inputs);
  };
  // The formula above would divide by 0 for a contrast of 1, so the filter's own result serves as
  // the reference. It is rendered before the next call changes the shared inputs.
  const Picture hard = rendered(withContrast(1), kRect);
  expectPicture(withContrast(1.5), kRect, [&](int x, int y) { return hard.at(x, y); });
}

TEST(Stylize, ComicEffectHasLinesOverPrintedSpotColours) {
  const Picture lines = rendered(filtered("VLLineOverlay", nullptr), kPicture),
                dots = rendered(
                    filtered("VLSpotColor", nullptr)
                        ->imageByApplyingFilter("VLCMYKHalftone", {{"inputSharpness", 0.9}, {"inputWidth", 7}}),
                    kPicture);
  expectPicture(
      filtered("VLComicEffect", nullptr), kPicture,
      [&](int x, int y) {
        // The alpha of the line overlay is its black ink, so what it leaves free shows the dots.
        const vec4 print = dots.at(x, y) * (1 - lines.at(x, y).w);
        return vec4{print.x, print.y, print.z, 1};
      },
      2e-2f);
  // Colours brighter than white count as the colours that a screen shows.
  const auto lamp = [](float red) {
    return rendered(
        picture(24, 24, [=](int, int) { return vec4{red, 0.6f, 0.4f, 1}; })->imageByApplyingFilter("VLComicEffect"),
        {0, 0, 24, 24});
  };
  // Two single pixels are compared exactly. Red 3 has to be cut to 1 before the spot colours and
  // the dots are worked out, or the dots would differ in size.
  EXPECT_EQ(lamp(3).at(9, 9), lamp(1).at(9, 9));
  EXPECT_EQ(lamp(3).at(12, 7), lamp(1).at(12, 7));
}

TEST(Stylize, DepthOfFieldBlursByTheDistanceFromItsLine) {
  const Picture sharp = rendered(
      filtered("VLColorControls", {{"inputSaturation", 1.5}})->imageByApplyingFilter("VLUnsharpMask"), kPicture);
  // The blurs repeat the edge pixels.
  const auto blurred = [](double radius) {
    // Without the clamping, the blur would mix in transparency at the border, which the filter
    // avoids.
    return rendered(picture(kWidth, kHeight, colorAt)
                        ->imageByClampingToExtent()
                        ->imageByApplyingFilter("VLDiscBlur", {{"inputRadius", radius}}),
                    kPicture);
  };
  // The filter is given radius 2; far from the line it blurs with three times that.
  const Picture medium = blurred(2), large = blurred(6);
  const auto tilted = [&](LXPoint second) {
    return filtered("VLDepthOfField", {{"inputRadius", 2}, {"inputPoint0", LXPoint{10, 5}}, {"inputPoint1", second}});
  };
  const auto smooth = [](double v) { return unit(v) * unit(v) * (3 - 2 * unit(v)); };
  expectPicture(
      tilted({14, 8}), kRect,
      [&](int x, int y) {
        if (!inside(kPicture, x, y)) return vec4{};
        // The line from (10, 5) to (14, 8) has the direction (0.8, 0.6), so this is the distance
        // of the pixel's centre from it, with the half pixel already taken off the 5 and the 10.
        // The unit is a quarter of the picture's height.
        const double quarters = std::fabs(0.8 * (y - 4.5) - 0.6 * (x - 9.5)) / (kHeight / 4.0);
        // The weights hand over in two stages: sharp on the line, medium alone at one quarter,
        // large from two quarters on. At half a quarter, sharp and medium count 0.5 each. `a` and
        // `c` are never both above 0, so the weight of medium can't turn negative.
        const float a = smooth(1 - quarters), c = smooth(quarters - 1);
        return sharp.at(x, y) * a + medium.at(x, y) * (1 - a - c) + large.at(x, y) * c;
      },
      1e-2f);
  // Two equal points define no line and no direction; the whole picture then stays sharp.
  expectPicture(tilted({10, 5}), kPicture, [&](int x, int y) { return sharp.at(x, y); }, 1e-2f);

  const auto withHole = picture(kWidth, kHeight, [](int x, int y) { return x < 30 ? colorAt(x, y) : vec4{}; });
  // The area begins 15 pixels from the last coloured column, beyond the reach of the largest blur,
  // so it must stay empty.
  expectPicture(withHole->imageByApplyingFilter("VLDepthOfField", {{"inputRadius", 2}}), {45, 0, 25, kHeight},
                [](int, int) { return vec4{}; });
}

TEST(Stylize, HeightFieldBlursAndMasksRepeatedly) {
  // An infinitely long vertical edge, so that all rows are equal.
  constexpr int kLength = 120, kEdge = 50;
  const auto maskAt = [](int x) { return x >= kEdge ? 1.0 : 0.0; };
  std::vector<double> field(kLength);
  for (int x = 0; x < kLength; ++x) field[x] = maskAt(x);
  // The given radius is the first sigma, and it is halved for each further pass.
  for (const double sigma : {5.0, 2.5, 1.25}) {
    // Each pass has to read the heights of the one before, not those already overwritten to the
    // left.
    const auto before = field;
    for (int x = 0; x < kLength; ++x) {
      double total = 0, weights = 0;
      // 20 pixels are four times the largest sigma, so what is cut off hardly matters, and
      // dividing by `weights` makes up for it.
      for (int d = -20; d <= 20; ++d) {
        const double w = std::exp(-d * d / (2 * sigma * sigma));
        total += w * before[std::clamp(x + d, 0, kLength - 1)], weights += w;
      }
      // Masking after each blur keeps the outside at 0 and the edge steep. In the first pass, x =
      // 50 gets about 0.54, while x = 49 would get 0.46 but is set back to 0.
      field[x] = maskAt(x) * total / weights;
    }
  }
  const auto mask = picture(kLength, 1, [&](int x, int) { return vec4{1, 1, 1, 1} * float(maskAt(x)); });
  expectPicture(
      mask->imageByClampingToExtent()->imageByApplyingFilter("VLHeightFieldFromMask", {{"inputRadius", 5}}),
      {0, 0, kLength, 4},
      [&](int x, int) { return vec4{float(field[x]), float(field[x]), float(field[x]), float(maskAt(x))}; }, 2e-2f);
  EXPECT_EQ(filtered("VLHeightFieldFromMask", nullptr)->extent(), kPicture);
}

TEST(Stylize, ShadedMaterialLooksUpTheNormal) {
  // Each pixel of this image holds its own relative position in red and green, so the result tells
  // directly where the filter looked.
  const Colors shades = [](int x, int y) { return vec4{(x + 0.5f) / 200, (y + 0.5f) / 100, 0.25f, 1}; };
  for (const double scale : {1.5, -1.5, 0.0})
    expectPicture(
        filtered("VLShadedMaterial", {{"inputShadingImage", picture(200, 100, shades)}, {"inputScale", scale}}), kRect,
        [&](int x, int y) {
          // Red serves as the height, and the normal leans away from the rising side. Only the
          // size of the scale matters, so 1.5 and -1.5 must give the same picture.
          const double s = std::fabs(scale), nx = s * (endlessColorAt(x - 1, y).x - endlessColorAt(x + 1, y).x),
                       ny = s * (endlessColorAt(x, y - 1).x - endlessColorAt(x, y + 1).x),
                       k = 0.495 / std::hypot(nx, ny, 1);
          return vec4{float(nx * k + 0.5), float(ny * k + 0.5), 0.25f, 1} * colorAt(x, y).w;
        });
  expectPicture(filtered("VLShadedMaterial", {{"inputShadingImage", VLImage::redImage()}}), kRect,
                [](int x, int y) { return vec4{1, 0, 0, 1} * colorAt(x, y).w; });
  EXPECT_FALSE(filtered("VLShadedMaterial", nullptr));
}

// On a wide slope, neighbouring heights hardly differ, so that rounding errors would show as steps.
TEST(Stylize, ShadedHeightFieldsAreAsSmoothAsTheirMasks) {
  const auto mask = picture(
      200, 200, [](int x, int y) { return std::hypot(x - 99.5, y - 99.5) < 90 ? vec4{1, 1, 1, 1} : vec4{0, 0, 0, 1}; });
  const auto shades = picture(200, 1, [](int x, int) { return vec4{(x + 0.5f) / 200, 0, 0, 1}; });
  // The scale of 150 magnifies small height differences, and with them any rounding in the stored
  // heights.
  const auto shaded =
      mask->imageByApplyingFilter("VLHeightFieldFromMask", {{"inputRadius", 60}})
          ->imageByApplyingFilter("VLShadedMaterial", {{"inputShadingImage", shades}, {"inputScale", 150}});
  for (const Renderer renderer : kRenderers) {
    const Picture p = rendered(renderer, shaded, {60, 100, 80, 1});
    float roughness = 0;
    // The loop stops one pixel short of either end, because it needs both neighbours. The second
    // difference is 0 on an even slope, whereas a step such as 0.50, 0.50, 0.52 gives 0.02, five
    // times the limit.
    for (int x = 61; x < 139; x++)
      roughness = std::max(roughness, std::fabs(p.at(x - 1, 100).x - 2 * p.at(x, 100).x + p.at(x + 1, 100).x));
    EXPECT_LT(roughness, 4e-3f) << nameOf(renderer);
  }
}

TEST(Stylize, SpotLightFallsOffWithTheAngleFromItsAxis) {
  const auto lit = [](const Ref<VLVector>& aim, double height = 6) {
    return filtered("VLSpotLight", {{"inputLightPosition", VLVector::vectorWithX(20, 30, height)},
                                    {"inputLightPointsAt", aim},
                                    {"inputBrightness", 2},
                                    {"inputConcentration", 0.4},
                                    {"inputColor", VLColor::colorWithRed(1, 0.5, 0.25)}});
  };
  expectPicture(lit(VLVector::vectorWithX(23, 28, 0)), kRect, [](int x, int y) {
    // This is the way from the centre of the pixel to the light at (20, 30), which is 6 above the
    // picture.
    const double dx = 19.5 - x, dy = 29.5 - y, distance = std::hypot(dx, dy, 6);
    // The axis from the light to its aim is (3, -2, -6) and has length 7, so the quotient is the
    // cosine of the angle to it. The exponent 2.5 is 1 / 0.4, the inverse of the concentration.
    // Right below the light the cosine is 36 / 42, and the cone about 0.68. Pixels behind the
    // light are cut to 0 before the power.
    const double cone = std::pow(unit((-3 * dx + 2 * dy + 6 * 6) / 7 / distance), 2.5);
    // 6 / distance is the cosine at which the light meets the flat picture. The falloff also
    // scales alpha, while the brightness and the light's colour change only the colour channels.
    return colorAt(x, y) * vec4{2, 1, 0.5f, 1} * float(cone * 6 / distance);
  });
  // A light that points at itself has no axis, and one below the picture can't reach its front.
  // Both give transparent pixels, not black ones.
  for (const auto& dark : {lit(VLVector::vectorWithX(20, 30, 6)), lit(VLVector::vectorWithX(23, 28, 0), -6)})
    expectPicture(dark, kRect, [](int, int) { return vec4{}; });
}

TEST(Stylize, SettingsWithoutEffectReturnTheInput) {
  // The limits differ: some filters do nothing only at 0 or below, while others already ignore a
  // radius such as 0.99, 0.9 or 0.5.
  const std::tuple<const char*, const char*, double> cases[] = {{"VLBloom", "inputRadius", 0.1},
                                                                {"VLGloom", "inputIntensity", -1},
                                                                {"VLDepthOfField", "inputRadius", 0},
                                                                {"VLHeightFieldFromMask", "inputRadius", 0.99},
                                                                {"VLPixellate", "inputScale", 0},
                                                                {"VLHexagonalPixellate", "inputScale", -2},
                                                                {"VLCrystallize", "inputRadius", 0.5},
                                                                {"VLPointillize", "inputRadius", 0.9},
                                                                {"SKFHueSaturationFilter", "inputAngleWidth", 0}};
  const auto source = testPicture();
  for (const auto& [name, key, value] : cases) {
    EXPECT_EQ(source->imageByApplyingFilter(name, {{key, value}}), source) << name;
    // Without an input, VLCrystallize returns the empty image, and all others nil.
    EXPECT_EQ(VLFilter::filterWithName(name)->outputImage(),
              name == std::string("VLCrystallize") ? VLImage::emptyImage() : nullptr)
        << name;
  }
}

}  // namespace
}  // namespace VL::blurs
