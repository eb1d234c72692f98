// Lookup tables and tone curves.
#include <array>

#include "Basework/Data.h"
#include "Lattix/ColorSpace.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLVector.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace VL {
namespace {

template <class T, size_t N>
Ref<BWData> dataOf(const std::array<T, N>& values) {
  // The length is in bytes, so it depends on the type: a cube of 2 by 2 by 2 colours takes 128
  // bytes as floats and 32 as uint8_t.
  return BWData::withBytes(values.data(), sizeof values);
}
vec4 filtered(const char* filter, const Ref<BWDictionary>& inputs, double r, double g, double b) {
  // The image has one colour everywhere, so a single rendered pixel is enough. Components may lie
  // above 1, which the tests of extrapolation need.
  const auto image = VLImage::imageWithColor(VLColor::colorWithRed(r, g, b))->imageByApplyingFilter(filter, inputs);
  return rendered(image, {0, 0, 1, 1}).at(0, 0);
}
void expectColor(vec4 c, double r, double g, double b) {
  EXPECT_NEAR(c.x, r, 2e-3);
  EXPECT_NEAR(c.y, g, 2e-3);
  EXPECT_NEAR(c.z, b, 2e-3);
}

// Swaps red and blue.
constexpr std::array<float, 32> kSwap{0, 0, 0, 1, 0, 0, 1, 1, 0, 1, 0, 1, 0, 1, 1, 1,
                                      1, 0, 0, 1, 1, 0, 1, 1, 1, 1, 0, 1, 1, 1, 1, 1};

TEST(Lookups, MapColors) {
  // In the table red changes fastest: the second entry stands for pure red and holds pure blue.
  const Ref<BWDictionary> swap{{"inputCubeData", dataOf(kSwap)}};
  // Without a table the filter changes nothing.
  expectPicture(testPicture()->imageByApplyingFilter("VLColorCube"), {0, 0, 64, 48}, testColor);
  expectPicture(testPicture()->imageByApplyingFilter("VLColorCube", swap), {0, 0, 64, 48}, [](int x, int y) {
    const vec4 c = testColor(x, y);
    return vec4{c.z, c.y, c.x, c.w};
  });
  // The same cube in bytes instead of floats. The filter has to recognise the format without being
  // told.
  std::array<uint8_t, 32> bytes;
  for (size_t i = 0; i < bytes.size(); i++) bytes[i] = static_cast<uint8_t>(kSwap[i] * 255);
  expectColor(filtered("VLColorCube", {{"inputCubeData", dataOf(bytes)}}, 0.2, 0.4, 0.6), 0.6, 0.4, 0.2);
  // Beyond the cube, colours are extrapolated in proportion to their distance from gray.
  for (const auto& [given, out] : {std::pair(std::array{1.5, 0.5, 0.3}, std::array{1.4698, 0.6342, 0.3}),
                                   {{1.5, 0.3, 0.3}, {1.5, 0.3, 0.3}},
                                   {{0.2, 0.7, 1}, {0.2, 0.7, 1}}}) {
    // In the first case the colour is cut to {1, 0.5, 0.3} for the lookup. The original is 1.2166
    // away from the gray of its smallest channel, 0.3, the cut one 0.7280, a ratio of 1.671. That
    // gives 0.3 + 0.7 * 1.671 = 1.4698 and 0.3 + 0.2 * 1.671 = 0.6342. The last case lies inside
    // the cube and stays as it is.
    const auto& [r, g, b] = given;
    expectColor(filtered("VLColorCube", {{"inputExtrapolate", true}}, r, g, b), out[0], out[1], out[2]);
    expectColor(filtered("VLColorCube", {{"inputCubeData", dataOf(kSwap)}, {"inputExtrapolate", true}}, r, g, b),
                out[2], out[1], out[0]);
  }
  // Swapping channels gives the same result in encoded and in linear values, so the expected
  // colour doesn't change, provided that the filter converts the result back.
  expectColor(
      filtered("VLColorCubeWithColorSpace",
               {{"inputCubeData", dataOf(kSwap)}, {"inputColorSpace", LXColorSpaceCreateWithName(kLXColorSpaceSRGB)}},
               0.2, 0.4, 0.6),
      0.6, 0.4, 0.2);

  // Two entries of red, green and blue. Red runs from 0 to 1, green from 0 to 0.5 and blue from 1
  // to 0, so 0.4 in green becomes 0.2 and 0.6 in blue becomes 0.4.
  const auto curves = dataOf(std::array<float, 6>{0, 0, 1, 1, 0.5, 0});
  expectColor(filtered("VLColorCurves", {{"inputCurvesData", curves}}, 0.2, 0.4, 0.6), 0.2, 0.2, 0.4);
  // Without a table, the curves only map the domain to the range from 0 to 1: 0.2 / 2 = 0.1, while
  // 3 lies beyond the domain and ends at 1.
  expectColor(filtered("VLColorCurves", {{"inputCurvesDomain", VLVector::vectorWithX(0, 2)}}, 0.2, 0.4, 3), 0.1, 0.2,
              1);

  // 16-bit tables have more entries than a texture has columns.
  std::array<float, 3 * 65536> fine;
  // Each channel gets a curve of its own, the square, the inverse and the identity, so that a
  // wrong offset into the table shows in at least one of them.
  for (size_t i = 0; i < fine.size(); i++) {
    const float v = float(i / 3) / 65535;
    fine[i] = i % 3 == 0 ? v * v : i % 3 == 1 ? 1 - v : v;
  }
  expectColor(filtered("VLColorCurves", {{"inputCurvesData", dataOf(fine)}}, 0.2, 0.4, 0.6), 0.04, 0.6, 0.6);
  // With this domain, only the first few entries are read.
  for (size_t i = 0; i < fine.size(); i++) fine[i] = i < 3 * 10 ? float(i / 3 * (i / 3)) / 100 : 1;
  expectColor(filtered("VLColorCurves", {{"inputCurvesData", dataOf(fine)}, {"inputCurvesDomain", LXPoint{0, 6553.5}}},
                       0.1, 0.4, 0.3),
              0.01, 0.16, 0.09);
}

// Gradient and shading images that are longer than any texture give the same result as short ones.
TEST(Lookups, ReadImagesOfAnyLength) {
  const auto image = picture(40, 30, [](int x, int y) { return vec4{float(x) / 40, float(y) / 30, 0.5f, 1}; });
  const auto ramp = [](int width, int height) {
    // The colours are taken at pixel centres and relative to the size, so ramps of 1000 and of
    // 40000 pixels describe the same gradient.
    return picture(width, height, [=](int x, int y) {
      return vec4{(float(x) + 0.5f) / float(width), (float(y) + 0.5f) / float(height), 0.2f, 1};
    });
  };
  const LXRect frame{0, 0, 40, 30};
  // Shared by both transitions, although neither needs to know every key. The loop below passes on
  // only what the filter lists among its inputs. The first two filters get no dictionary at all.
  const Ref<BWDictionary> half{{"inputTargetImage", image}, {"inputExtent", VLVector::vectorWithLXRect(frame)},
                               {"inputTime", 0.5},          {"inputRadius", 8},
                               {"inputWidth", 5},           {"inputCenter", LXPoint{20, 15}}};
  for (const auto& [filter, key, inputs] : {std::tuple{"VLColorMap", "inputGradientImage", Ref<BWDictionary>()},
                                            {"VLShadedMaterial", "inputShadingImage", Ref<BWDictionary>()},
                                            {"VLPageCurlTransition", "inputShadingImage", half},
                                            {"VLRippleTransition", "inputShadingImage", half}}) {
    SCOPED_TRACE(filter);
    const auto with = [&](const Ref<VLImage>& read) {
      const auto f = VLFilter::filterWithName(filter);
      f->setValue(image, "inputImage");
      for (const auto& input : f->inputKeys())
        if (const auto value = inputs ? (*inputs)[input] : nullptr) f->setValue(value, input);
      // Set last, so that nothing from the shared inputs can replace the image under test.
      f->setValue(read, key);
      return f->outputImage();
    };
    // The short ramp serves as the reference, so the test needs no formula for what these filters
    // do.
    const Picture brief = rendered(with(ramp(1000, 3)), frame);
    expectPicture(with(ramp(40000, 3)), frame, [&](int x, int y) { return brief.at(x, y); }, 3e-3f);
  }
}

// A scaled, moved or cropped lookup image may cover its outermost pixels only in part. They still count with their full
// colour.
TEST(Lookups, CountPartlyCoveredPixelsInFull) {
  // The crop spans 0.75 to 3.25, so the first and the last pixel are covered by a quarter. If
  // coverage counted, the first red would come out as 0.2 instead of 0.8.
  const auto colors = picture(4, 1, [](int x, int) {
                        return x < 2 ? vec4{0.8f, 0.2f, 0, 1} : vec4{0, 0.5f, 0.2f, 1};
                      })->imageByCroppingToRect({0.75, 0, 2.5, 1});
  const auto shown = [&](const char* filter, const char* key, float level) {
    return filtered(filter, {{key, colors}}, level, level, level);
  };
  expectColor(shown("VLColorMap", "inputGradientImage", 0), 0.8, 0.2, 0);
  expectColor(shown("VLColorMap", "inputGradientImage", 1), 0, 0.5, 0.2);
  // White is nearer to the first colour, with a squared distance of 1.68 against 1.89 for the
  // second.
  expectColor(shown("VLPalettize", "inputPaletteImage", 1), 0.8, 0.2, 0);
  // A glass texture of one colour moves nothing.
  const LXRect frame{0, 0, 40, 30};
  const auto image = picture(40, 30, [](int x, int y) { return vec4{float(x) / 40, float(y) / 30, 0.5f, 1}; });
  // The crop cuts through the pixels at all four edges. Where they are half covered, a texture
  // read with its coverage would give 0.25 instead of 0.5 and move the image there.
  const auto even = VLImage::withColorR(0.5, 0.5, 0.5, 1)->imageByCroppingToRect({0.5, 0.25, 9, 9.5});
  const Picture before = rendered(image, frame);
  expectPicture(
      image->imageByApplyingFilter("VLGlassDistortion", {{"inputTexture", even}, {"inputScale", 20}}), frame,
      [&](int x, int y) { return before.at(x, y); }, 1e-3f);

  // A shading image of one colour lights the curled page evenly, up to its edge.
  const auto rolled = [&](const LXRect& lights) {
    const auto light = VLImage::withColorR(0.5, 0.5, 0.5, 0.5)->imageByCroppingToRect(lights);
    return image->imageByApplyingFilter("VLPageCurlTransition", {{"inputTargetImage", image},
                                                                 {"inputShadingImage", light},
                                                                 {"inputExtent", VLVector::vectorWithLXRect(frame)},
                                                                 {"inputTime", 0.5},
                                                                 {"inputRadius", 8}});
  };
  // A light that ends on whole pixels is the reference for one whose edges are all half covered.
  const Picture lit = rendered(rolled({0, 0, 40, 30}), frame);
  expectPicture(rolled({0.5, 0.5, 9, 9}), frame, [&](int x, int y) { return lit.at(x, y); }, 1e-3f);
}

TEST(Lookups, MixTwoCubesByAMask) {
  // Only green differs from 1, so the result shows which channel of the mask is used. It takes a
  // quarter of the second cube and the rest from the first, which by default changes nothing: 0.75
  // * 0.2 + 0.25 * 0.6 = 0.3 for red.
  const auto mask = VLImage::withColorR(1, 0.25, 1, 1);
  const char* mixed = "VLColorCubesMixedWithMask";
  expectColor(filtered(mixed, {{"inputCube1Data", dataOf(kSwap)}, {"inputMaskImage", mask}}, 0.2, 0.4, 0.6), 0.3, 0.4,
              0.5);
  // Without a mask only the first cube counts.
  expectColor(filtered(mixed, {{"inputCube0Data", dataOf(kSwap)}}, 0.2, 0.4, 0.6), 0.6, 0.4, 0.2);
  // Cubes must be opaque to be extrapolated.
  for (const char* key : {"inputCube0Data", "inputCube1Data"})
    EXPECT_FALSE(testPicture()->imageByApplyingFilter(
        mixed, {{key, dataOf(std::array<uint8_t, 32>{})}, {"inputMaskImage", mask}, {"inputExtrapolate", true}}));
}

TEST(Lookups, IgnoreThePalettesAlpha) {
  // The better match for pure red has an alpha of only 0.05. Dividing by it would turn 0.9 into 18
  // and make the other cluster the nearer one.
  const auto clusters =
      picture(2, 1, [](int x, int) { return x ? vec4{0.9f, 0, 0, 0.05f} : vec4{0.5f, 0.2f, 0.2f, 0.95f}; });
  for (const bool perceptual : {false, true})
    expectColor(filtered("VLPalettize", {{"inputPaletteImage", clusters}, {"inputPerceptual", perceptual}}, 1, 0, 0),
                0.9, 0, 0);
  // A cluster without pixels has no colour, so it must not count as black.
  const auto blank = [](int count) {
    return picture(3, 1, [=](int x, int) { return x < count ? vec4{} : vec4{0.4f, 0.2f, 0.2f, 0.5f}; });
  };
  // The colour is 0.1 away from black but about 0.41 from the only real cluster, so a blank one
  // that counted as black would win.
  expectColor(filtered("VLPalettize", {{"inputPaletteImage", blank(2)}}, 0.1, 0, 0), 0.4, 0.2, 0.2);
  // If all clusters are blank, there is nothing to choose from and the colour stays as it is.
  expectColor(filtered("VLPalettize", {{"inputPaletteImage", blank(3)}}, 0.1, 0.5, 0), 0.1, 0.5, 0);
}

TEST(Lookups, ShowOneChannelInFalseColors) {
  constexpr int kEntries[] = {0, 64, 128, 192};
  constexpr vec4 kMaps[2][4] = {{{0.0478f, 0.0197f, 0.3936f, 1},
                                 {0.0333f, 0.1963f, 0.9785f, 1},
                                 {0.0068f, 0.5176f, 0.4807f, 1},
                                 {0.5947f, 0.5308f, 0.0213f, 1}},
                                {{0, 0, 0.2288f, 1}, {0, 0.2288f, 1, 1}, {0.2288f, 1, 0.2f, 1}, {1, 0.2f, 0, 1}}};
  // The fifth pixel holds the end of the range. In the normalized case the range is only half as wide.
  const auto level = [&](int x) { return x == 0 ? 0 : x == 4 ? 1 : (float(kEntries[x]) + 0.5f) / 255; };
  for (const bool normalize : {false, true})
    for (const int map : {0, 1}) {
      // Red and green hold constants that would give other colours if the wrong channel were read.
      // In the normalized case blue runs from 0.25 to 0.75 and has to be stretched back to 0 to 1,
      // which needs the fifth pixel for the upper end. That pixel itself isn't compared.
      const auto image =
          picture(5, 1, [&](int x, int) { return vec4{0.9f, 0.1f, normalize ? 0.25f + level(x) / 2 : level(x), 1}; });
      // Index -1 must give the first table of kMaps and 5 the second.
      const Ref<BWDictionary> inputs{
          {"inputChannelIndex", 2}, {"inputColorMapIndex", map ? 5 : -1}, {"inputShouldNormalize", normalize}};
      expectPicture(
          image->imageByApplyingFilter("VLSingleChannelColorMap", inputs), {0, 0, 4, 1},
          [&](int x, int) { return kMaps[map][x]; }, 6e-3f);
    }
}

// Values are looked up premultiplied, and the resulting colours are opaque.
TEST(Lookups, FalseColorsShowPremultipliedValues) {
  const auto map = [](const vec4& c) {
    // A single pixel has no range of values to stretch, so normalizing is switched off.
    return picture(1, 1, [=](int, int) { return c; })
        ->imageByApplyingFilter("VLSingleChannelColorMap", {{"inputShouldNormalize", false}});
  };
  // Both pixels have a premultiplied red of 0.25. If the second were divided by its alpha, it
  // would be looked up at 0.5 and get another colour. The blue of 0.98 is that of entry 64 in the
  // first table above.
  const vec4 quarter = rendered(map({0.25f, 0, 0, 1}), {0, 0, 1, 1}).at(0, 0);
  EXPECT_NEAR(quarter.z, 0.98, 0.01);
  expectPicture(map({0.25f, 0, 0, 0.5f}), {0, 0, 1, 1}, [&](int, int) { return quarter; });
}

TEST(Lookups, RefuseInvalidTables) {
  const LogCapture log;
  const auto image = testPicture();
  // Two cases for the mixed cubes differ only in the second table: a wrong type there is reported
  // before the wrong length of the first one, so the types of both are checked before any length.
  const struct {
    const char* filter;
    Ref<BWDictionary> inputs;
    const char* message;
  } cases[] = {
      {"VLColorCube", {{"inputCubeDimension", 129}}, "VLColorCube inputCubeDimension must be from 2 through 128."},
      {"VLColorCube", {{"inputCubeDimension", 3}}, "VLColorCube inputCubeData is not of the expected length."},
      {"VLColorCube", {{"inputCubeData", 1}}, "VLColorCube inputCubeData must be of type BWData."},
      {"VLColorCubeWithColorSpace",
       {{"inputColorSpace", LXColorSpaceCreateWithName(kLXColorSpaceLinearGray)}},
       "VLColorCubeWithColorSpace inputColorSpace must be an RGB LXColorSpaceRef"},
      {"VLColorCubesMixedWithMask",
       {{"inputCubeDimension", 3}, {"inputCube1Data", 1}},
       "VLColorCube inputCube1Data must be of type BWData."},
      {"VLColorCubesMixedWithMask",
       {{"inputCubeDimension", 3}},
       "VLColorCube inputCube0Data is not of the expected length."},
      {"VLColorCurves",
       {{"inputCurvesData", dataOf(std::array<float, 3>{})}},
       "VLColorCurves inputCurvesData is not of the expected length."},
      {"VLColorCurves",
       {{"inputCurvesDomain", VLVector::vectorWithX(1, 1)}},
       "VLColorCurves inputCurvesDomain X must be less than Y."},
  };
  for (const auto& c : cases) {
    EXPECT_FALSE(image->imageByApplyingFilter(c.filter, c.inputs)) << c.message;
    // The log collects the messages of all cases. No two of them are alike, so an earlier one
    // can't stand in for a missing one.
    EXPECT_TRUE(log.has(c.message)) << c.message;
  }
}

TEST(ToneCurve, GoesThroughItsPoints) {
  // The upper part of the sRGB curve, from encoded to linear. The points of the tone curve are
  // encoded values while the filter receives linear ones, so both input and expected output are
  // converted.
  const auto linear = [](double encoded) { return std::pow((encoded + 0.055) / 1.055, 2.4); };
  const Ref<BWDictionary> contrast{{"inputPoint1", VLVector::vectorWithX(0.25, 0.2)},
                                   {"inputPoint3", VLVector::vectorWithX(0.75, 0.8)}};
  expectColor(filtered("VLToneCurve", contrast, linear(0.25), linear(0.5), linear(0.75)), linear(0.2), linear(0.5),
              linear(0.8));
  // Without extrapolation, values above the last point stay at its level.
  expectColor(filtered("VLToneCurve", contrast, 0, 1, 3), 0, 1, 1);
  const Ref<BWDictionary> on{{"inputPoint1", VLVector::vectorWithX(0.25, 0.2)}, {"inputExtrapolate", true}};
  EXPECT_GT(filtered("VLToneCurve", on, 3, 3, 3).x, 2);
}

// In curves drawn by hand, points may cross their neighbours, stand above each other, or coincide at an end.
TEST(ToneCurve, AcceptsPointsInAnyOrder) {
  // The points are used in order of x, and repeated ones count once. In the second case three
  // remain, and a natural cubic spline through them gives 0.31875 at 0.25, where a straight line
  // would give 0.3. A step splits the curve: on either side of it the line is straight, as in 0.49
  // * 0.4 = 0.196. With steps at both ends, the curve runs between the inner points, so 0.1 gives
  // 0.3 + 0.1 * 0.4 = 0.34.
  const struct {
    const char* what;
    LXPoint points[5], expected[3];
  } cases[] = {
      {"crossing", {{0, 0}, {0.25, 0.2}, {0.75, 0.8}, {0.5, 0.5}, {1, 1}}, {{0.25, 0.2}, {0.5, 0.5}, {0.75, 0.8}}},
      {"coinciding", {{0, 0}, {0, 0}, {0.5, 0.6}, {1, 1}, {1, 1}}, {{0.25, 0.31875}, {0.5, 0.6}, {0.75, 0.81875}}},
      {"a step", {{0, 0}, {0.5, 0.2}, {0.5, 0.8}, {1, 1}, {1, 1}}, {{0.25, 0.1}, {0.49, 0.196}, {0.75, 0.9}}},
      {"steps at both ends",
       {{0, 0.1}, {0, 0.3}, {0.5, 0.5}, {1, 0.7}, {1, 0.9}},
       {{0.1, 0.34}, {0.5, 0.5}, {0.9, 0.66}}},
      {"all coinciding",
       {{0.5, 0.2}, {0.5, 0.2}, {0.5, 0.2}, {0.5, 0.2}, {0.5, 0.2}},
       {{0, 0.2}, {0.5, 0.2}, {1, 0.2}}},
  };
  const auto linear = [](double encoded) { return std::pow((encoded + 0.055) / 1.055, 2.4); };
  for (const auto& c : cases) {
    // All five points are set in each case, so no default point takes part.
    const auto inputs = make<BWDictionary>();
    for (int i = 0; i < 5; i++) inputs->set("inputPoint" + std::to_string(i), c.points[i]);
    SCOPED_TRACE(c.what);
    const auto& [a, b, d] = c.expected;
    expectColor(filtered("VLToneCurve", inputs, linear(a.x), linear(b.x), linear(d.x)), linear(a.y), linear(b.y),
                linear(d.y));
  }
}

TEST(LogCurve, HoldsManyStops) {
  // Black isn't stored as 0 but as 0.1505. The second line feeds the three results back and must
  // arrive at the original values.
  expectColor(filtered("VLLinearToTavrinLog", nullptr, 0, 0.01, 1), 0.1505, 0.2086, 0.6946);
  expectColor(filtered("VLTavrinLogToLinear", nullptr, 0.1505, 0.2086, 0.6946), 0, 0.01, 1);
}

}  // namespace
}  // namespace VL
