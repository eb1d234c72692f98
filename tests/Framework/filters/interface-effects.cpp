// Glows, shadows, bevels and tints of user interfaces, compared with weighted sums over the pixels of a shape.
#include <numbers>

#include "Velorin/SKFHueSaturationFilter.h"
#include "Velorin/VLColor.h"
#include "support/pictures.h"

namespace VL {
namespace {

using Field = std::function<double(int x, int y)>;

// An L, whose first column is half covered.
double shapeAt(int x, int y) {
  // The y axis points up, so the part cut out is the upper right quarter, x from 12 and y from 10.
  if (x < 0 || y < 0 || x >= 24 || y >= 20 || (x >= 12 && y >= 10)) return 0;
  return x == 0 ? 0.5 : 1;
}
Ref<VLImage> shape() {
  // Multiplying by the coverage gives premultiplied colours. Red and blue differ from alpha, so an
  // effect that read one of them in place of alpha would miss the expected values, which are
  // computed from shapeAt alone.
  return picture(24, 20, [](int x, int y) { return vec4{0.25f, 1, 0.5f, 1} * float(shapeAt(x, y)); });
}
// kSeen leaves a margin of 12 pixels on each side of the shape, which shows whether an effect ends
// where it should.
constexpr LXRect kShape{0, 0, 24, 20}, kSeen{-12, -12, 48, 44};

// The weights in `across` go from left to right, those in `down` from top to bottom.
Field convolved(const Field& f, const std::vector<double>& across, const std::vector<double>& down) {
  // Everything is captured by value, because the returned field outlives the arguments and is
  // often nested in another one. With three weights, i = 0 reads the pixel to the left and j = 0
  // the row above, which is y + 1.
  return [=](int x, int y) {
    double total = 0;
    for (int j = 0; j < int(down.size()); ++j)
      for (int i = 0; i < int(across.size()); ++i)
        total += across[i] * down[j] * f(x + i - int(across.size() / 2), y - j + int(down.size() / 2));
    return total;
  };
}
Field binomial(const Field& f) { return convolved(f, {0.25, 0.5, 0.25}, {0.25, 0.5, 0.25}); }
Field box(const Field& f) { return convolved(f, {1 / 3., 1 / 3., 1 / 3.}, {1 / 3., 1 / 3., 1 / 3.}); }
// There is no short sum for a wide blur, so the field is drawn into the alpha of a picture,
// blurred by the framework and read back. A size of 5 gives a sigma of 1.75. The shift by 28
// leaves room around the shape; beyond the picture the field counts as 0, even if it is 1 there as
// for an inverted shape.
Field gaussian(const Field& f, int size) {
  const auto image = picture(80, 80, [=](int x, int y) { return vec4{0, 0, 0, float(f(x - 28, y - 28))}; });
  const Picture p = rendered(image->imageByApplyingGaussianBlurWithSigma(size / 2.853), {0, 0, 80, 80});
  return [=](int x, int y) { return p.at(x + 28, y + 28).w; };
}
float unit(double v) { return float(std::clamp(v, 0.0, 1.0)); }
// With a factor of 5, a coverage of 0.2 or more becomes full, which widens a blurred edge and
// makes it steeper.
Field thickened(const Field& f, double factor) {
  return [=](int x, int y) { return unit(f(x, y) * factor); };
}

// Premultiplied.
constexpr vec4 kRed{0.5f, 0, 0, 0.5f}, kBlue{0, 0, 1, 1}, kGreen{0, 0.75f, 0, 0.75f}, kBlack{0, 0, 0, 0.25f};
// Undoes the premultiplication: kRed becomes red 1 with alpha 0.5. Alpha must not be 0.
Ref<VLColor> color(vec4 c) { return VLColor::colorWithRed(c.x / c.w, c.y / c.w, c.z / c.w, c.w); }

TEST(InterfaceEffects, ScaleClampKeepsItsFactorInBounds) {
  // Factors are limited to the range from 0.01 to 100, and the scaled channels, alpha included, to
  // the range from 0 to 1. With a factor of 3, alpha 0.25 becomes 0.75; with 100 it becomes 1.
  for (const auto& [asked, scale] : {std::pair{3.0, 3.0}, {0, 0.01}, {1000, 100}})
    expectPicture(picture(64, 1, [](int x, int) { return vec4{x / 4096.f, -1, 2, 0.25f}; })
                      ->imageByApplyingFilter("SKFScaleClampFilter", {{"inputScale", asked}}),
                  {0, 0, 64, 1},
                  [&](int x, int) { return vec4{unit(x / 4096.0 * scale), 0, unit(2 * scale), unit(scale / 4)}; });
}

TEST(InterfaceEffects, OuterGlowSpreadsThenSoftensThenMoves) {
  // The spread is a percentage of the size. Of size 5, 40 percent or 2 pixels go to the thickened
  // box and the other 3 to the blur after it. A spread of -5 acts like 0. Without a size, the
  // radius of 2 gives the same blur as size 5 and the spread has no effect; where a size is given,
  // the radius doesn't matter.
  const struct {
    Any size;
    double spread;
    Field blurred;
  } cases[] = {{0, 0, shapeAt},
               {1.9, 0, binomial(shapeAt)},
               {2, -5, box(shapeAt)},
               {1, 50, thickened(binomial(shapeAt), 5)},
               {2, 250, thickened(box(shapeAt), 10)},
               {5, 40, gaussian(thickened(box(shapeAt), 10), 3)},
               {nullptr, 100, gaussian(shapeAt, 5)}};
  for (const auto& [size, spread, blurred] : cases) {
    SCOPED_TRACE(size->description() + " " + std::to_string(spread));
    const auto glow = shape()->filteredImage("SKFOuterGlowOrShadowFilter", {{"inputSize", size},
                                                                            {"inputSpread", spread},
                                                                            {"inputRadius", 2},
                                                                            {"inputRange", 0.8},
                                                                            {"inputOffset", LXPoint{2, -3}},
                                                                            {"inputColor", color(kRed)}});
    // The offset moves the glow 2 to the right and 3 down, so pixel (x, y) shows the blurred shape
    // at (x - 2, y + 3). Dividing by the range makes the glow full from a blurred coverage of 0.8.
    expectPicture(glow, kSeen, [&](int x, int y) { return kRed * unit(blurred(x - 2, y + 3) / 0.8); }, 5e-3f);
  }
}

TEST(InterfaceEffects, OuterGlowWithoutASizeUsesItsRadius) {
  const auto glow = [](double radius, double up) {
    return shape()->filteredImage("SKFOuterGlowOrShadowFilter", {{"inputSize", nullptr},
                                                                 {"inputRadius", radius},
                                                                 {"inputOffset", LXPoint{0, up}},
                                                                 {"inputColor", color(kRed)}});
  };
  // A radius of 3 blurs like a size of 8, as a radius of 2 does like 5 in the test above.
  expectPicture(glow(3, 1), kSeen, [&](int x, int y) { return kRed * unit(gaussian(shapeAt, 8)(x, y - 1)); }, 5e-3f);
  // Without a size, a glow that isn't moved gives no image, even though its radius and colour are
  // set.
  EXPECT_FALSE(glow(3, 0));
}

TEST(InterfaceEffects, InnerGlowFillsWhereTheBlurredShapeIsTransparent) {
  const auto glow = shape()->imageByApplyingFilter(
      "SKFInnerGlowOrShadowFilter",
      {{"inputRange", 0.5}, {"inputOffset", LXPoint{2, -3}}, {"inputColor", color(kRed)}});
  // The shape's rectangle grows by 1 on each side for the blur, to {-1, -1, 26, 22}, and then
  // moves by (2, -3).
  EXPECT_EQ(glow->extent(), (LXRect{1, -4, 26, 22}));
  expectPicture(glow, kSeen, [&](int x, int y) {
    // Far from the shape the blurred coverage is 0, so the formula alone would give full red
    // everywhere. The extent has to cut it off. Adding 0.5 tests the centre of the pixel.
    const bool within = LXRectContainsPoint(glow->extent(), {x + 0.5, y + 0.5});
    return within ? kRed * unit(2 * (1 - binomial(shapeAt)(x - 2, y + 3))) : vec4{};
  });
}

TEST(InterfaceEffects, GlowsThatWouldNotShowGiveNoImage) {
  for (const char* name : {"SKFInnerGlowOrShadowFilter", "SKFOuterGlowOrShadowFilter"}) {
    EXPECT_FALSE(shape()->imageByApplyingFilter(name));
    // With a radius of 0, only the vertical offset decides: 4 pixels sideways with 0.4 up give
    // nothing, 4 pixels down give an image.
    for (const LXPoint offset : {LXPoint{4, 0.4}, {0, -4}})
      EXPECT_EQ(bool(shape()->imageByApplyingFilter(
                    name, {{"inputRadius", 0}, {"inputOffset", offset}, {"inputColor", color(kRed)}})),
                offset.y == -4);
  }
}

TEST(InterfaceEffects, ShapeEffectStacksFillGlowsAndShadows) {
  // Both colours are premultiplied, so the lower one is only weighted by what the upper one leaves
  // uncovered.
  const auto over = [](vec4 top, vec4 below) { return top + below * (1 - top.w); };
  const Field soft = box(shapeAt), hard = shapeAt;
  // In each round exactly one of the two shadows is blurred, so mixed up switches would show.
  for (const bool innerIsSoft : {false, true}) {
    const auto element =
        shape()->imageByApplyingFilter("SKFShapeEffectBlur1", {{"inputFill", testPicture()},
                                                               {"inputOffset", LXPoint{-2, 3}},
                                                               {"inputRadius", 6},
                                                               {"inputGlowColorInner", color(kRed)},
                                                               {"inputGlowColorOuter", color(kGreen)},
                                                               {"inputShadowColorInner", color(kBlack)},
                                                               {"inputShadowColorOuter", color(kBlue)},
                                                               {"inputShadowBlurInner", innerIsSoft},
                                                               {"inputShadowBlurOuter", !innerIsSoft}});
    // The shadows move against inputOffset: with (-2, 3) they are read at (x - 2, y + 3), which
    // puts them 2 to the right and 3 down. The glows stay in place and are blurred in both rounds.
    expectPicture(element, kSeen, [&](int x, int y) {
      const auto cover = float(shapeAt(x, y));
      const vec4 inner = over(kBlack * unit(1 - (innerIsSoft ? soft : hard)(x - 2, y + 3)),
                              over(kRed * unit(2 - 2 * soft(x, y)), testColor(x, y)));
      const vec4 outer = over(kGreen * unit(2 * soft(x, y)), kBlue * unit((innerIsSoft ? hard : soft)(x - 2, y + 3)));
      // Inner and outer effects share a pixel by coverage. In the half covered first column each
      // counts for half, and their weights always add up to 1.
      return over(inner * cover, outer * (1 - cover));
    });
  }
}

TEST(InterfaceEffects, BevelsAreLitFromTheTop) {
  // `slope` returns the slope of the outer bevel. `reach` is how far the result extends beyond the shape.
  const std::vector<double> five{1 / 16., 4 / 16., 6 / 16., 4 / 16., 1 / 16.};
  // This is the kernel {-0.65, -0.15, 0.5} of the third case after one more pass of {0.25, 0.5,
  // 0.25}; the second weight, for example, is -0.65 * 0.5 - 0.15 * 0.25 = -0.3625. The weights add
  // up to -0.3, so even the flat middle of the shape gets some shadow colour.
  const auto fine = [&](const Field& f) { return convolved(f, five, {-0.1625, -0.3625, -0.1125, 0.2125, 0.125}); };
  // Reading between two pixels at a distance of 1.05 takes 0.95 of the nearer and 0.05 of the
  // farther one.
  const auto fourPoints = [](const Field& f) {  // 1.05 pixels away on both axes
    return convolved(f, {0.05, 0.95, 0, 0.95, 0.05}, {-0.65 * 0.05, -0.65 * 0.95, 0, 0.5 * 0.95, 0.5 * 0.05});
  };
  const struct {
    double size, soften;
    std::function<Field(const Field&)> slope;
    double reach;
  } cases[] = {{2, 0, fine, 4},
               {0, 1.5, [&](const Field& f) { return fine(binomial(binomial(f))); }, 4},
               {2, 5, [](const Field& f) { return convolved(box(box(f)), {0.25, 0.5, 0.25}, {-0.65, -0.15, 0.5}); }, 3},
               {5, 1, [&](const Field& f) { return fourPoints(gaussian(binomial(f), 5)); }, 0}};
  // Just above the shape only the row below is covered, so the slope is positive and gives the
  // highlight; just below the shape it is negative and gives the shadow. A slope of 0.5 already
  // gives the full colour.
  const auto lit = [](double slope) { return kBlue * unit(2 * slope) + kRed * unit(-2 * slope); };
  for (const auto& [size, soften, slope, reach] : cases) {
    SCOPED_TRACE(std::to_string(size) + " " + std::to_string(soften));
    const Ref<BWDictionary> inputs{{"inputSize", size},
                                   {"inputSoften", soften},
                                   {"inputHighlightColor", color(kBlue)},
                                   {"inputShadowColor", color(kRed)}};
    const auto outer = shape()->imageByApplyingFilter("SKFOuterBevelEmbossFilter", inputs);
    const Field outside = slope(shapeAt);
    expectPicture(outer, LXRectInset(kShape, -7, -7), [&](int x, int y) { return lit(outside(x, y)); }, 8e-3f);
    // A reach of 0 means that the extent isn't checked.
    if (reach) EXPECT_EQ(outer->extent(), LXRectInset(kShape, -reach, -reach));

    // The inner bevel is the outer bevel of the inverted shape, upside down.
    const Field inside = slope([](int x, int y) { return 1 - shapeAt(x, 19 - y); });
    expectPicture(
        shape()->imageByApplyingFilter("SKFInnerBevelEmbossFilter", inputs), LXRectInset(kShape, -2, -2),
        [&](int x, int y) { return lit(inside(x, 19 - y)) * float(shapeAt(x, y)); }, 8e-3f);
  }
}

TEST(InterfaceEffects, HueSaturationTintsARangeOfHues) {
  const auto neutralGreen = VLColor::colorWithRed(0.25, 0.5, 0.25);
  // The new hue is the tint's plus a sixth of the way from the centre to the old hue. In the first
  // case that is 120° + (270° - 210°) / 6 = 130°, in the last one 330° + 240° / 6 = 370°, or 10°.
  const struct {
    // The range starts at the centre and extends upwards only: 30° below it is outside even with a
    // width of 90, while 240° above it is still inside. With a width of 19, 60° above is outside.
    double center, width;  // degrees
    Ref<VLColor> tint;
    vec4 from, to;
  } cases[] = {
      {210, 90, neutralGreen, {0.5f, 0.25f, 0.75f, 1}, {0.25f, 0.75f, 1 / 3.f, 1}},            // hue 270° to 130°
      {-150, 90, neutralGreen, {0.25f, 0, 0.5f, 0.5f}, {0, 0.5f, 1 / 12.f, 0.5f}},             // the same, half covered
      {210, 90, neutralGreen, {0, 1, 1, 1}, {0, 1, 1, 1}},                                     // hue below the range
      {210, 19, neutralGreen, {0.5f, 0, 1, 1}, {0.5f, 0, 1, 1}},                               // hue above the range
      {0, 90, VLColor::redColor(), {0.5f, 0.5f, 0.5f, 1}, {0.5f, 0.5f, 0.5f, 1}},              // no hue
      {240, 90, VLColor::redColor(), {0.25f, 0.25f, 0.4f, 1}, {0.75f, 0.15f, 0.15f, 1}},       // more saturated
      {0, 90, VLColor::colorWithRed(0.5, 0.25, 0.375), {0, 1, 0.5f, 1}, {1, 0, 1 / 12.f, 1}},  // hue 150° to 355°
      {0, 90, VLColor::colorWithRed(0.5, 0.25, 0.375), {0, 0, 1, 1}, {1, 1 / 6.f, 0, 1}},      // hue 240° to 10°
  };
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  for (const auto& [center, width, tint, from, to] : cases) {
    const auto filter = VLFilter::filterWithName("SKFHueSaturationFilter",
                                                 {{"inputImage", picture(2, 2, [&](int, int) { return from; })},
                                                  {"inputCenterAngle", center * std::numbers::pi / 180},
                                                  {"inputAngleWidth", width * std::numbers::pi / 180},
                                                  {"inputTintColor", tint}});
    expectPicture(filter->outputImage(), {0, 0, 2, 2}, [&](int, int) { return to; });

    // The function for single colours gets the same four numbers as the filter, and must return
    // alpha unchanged.
    const double components[] = {from.x, from.y, from.z, from.w}, expected[] = {to.x, to.y, to.z, to.w};
    const auto tinted = SKFHueSaturationColorByProcessingColor(filter, LXColorCreate(sRGB, components));
    // The components can only be compared if the result is still in the colour space of the input.
    ASSERT_EQ(tinted->colorSpace(), sRGB);
    for (size_t i = 0; i < 4; ++i) EXPECT_NEAR(tinted->components()[i], expected[i], 1e-5);
  }
}

}  // namespace
}  // namespace VL
