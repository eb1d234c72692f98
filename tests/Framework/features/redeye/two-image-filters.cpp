// The parts of the two-image repair: functions that build recipes, and private filters.
#include "core/settings.h"
#include "filters/filter-kit.h"
#include "redeye/masks/mask-graph.h"
#include "redeye/two-image/fit-to-red.h"
#include "redeye/two-image/repair-kernels.vlkl.h"
#include "redeye/two-image/repair-parameters.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace VL {
namespace {
using RedEye::ImageRef;

// So far from the origin, half floats can only hold every fourth pixel.
constexpr LXRect kEye{5000, 200, 60, 40};
// The pupil lies one pixel right of and one below the middle of kEye, which is (5030, 220), so a
// pupil's centre and the rectangle's centre are different inputs. Whole coordinates are corners
// between pixels: the four pixels around this point have their centres about 0.71 away from it.
constexpr LXPoint kPupil{5031, 219};

// Clamping stretches the single pixel over the whole plane, so the result can be sampled at any
// point, inside the eye or far from it.
ImageRef color(double r, double g = 0, double b = 0, double a = 1) {
  return picture(1, 1, [=](int, int) { return vec4{float(r), float(g), float(b), float(a)}; })
      ->imageByClampingToExtent();
}
// Passes a point the way the filters exchange it: x in red and y in green of a constant image.
// With half floats, 5031 would become 5032.
ImageRef centerAt(LXPoint p) { return color(p.x, p.y); }
float fromPupil(int x, int y) { return float(std::hypot(x + 0.5 - kPupil.x, y + 0.5 - kPupil.y)); }
// The picture is drawn from (0, 0) and then moved to the eye, so the callback gets the final
// coordinates. The added 5000 and 200 must stay equal to the origin of kEye, or the colors and the
// extent would disagree.
ImageRef eyeOf(const Colors& colors) {
  return picture(60, 40, [=](int x, int y) { return colors(x + 5000, y + 200); })
      ->imageByApplyingTransform(LXAffineTransformMakeTranslation(kEye.x, kEye.y));
}
ImageRef maskOf(const std::function<float(int x, int y)>& value) {
  return eyeOf([=](int x, int y) { return vec4{value(x, y), 0, 0, 1}; });
}
// The value 0.8 instead of 1 lets a test tell whether a filter passed the mask on or made it
// binary.
ImageRef disc(float radius) {
  return maskOf([=](int x, int y) { return fromPupil(x, y) < radius ? 0.8f : 0; });
}

// Renders just one pixel with each renderer, so a filter that needs its surroundings must ask for
// them itself. The pixel to the right and above p is read, and its centre is half a pixel from p
// in both directions.
void expectRed(const ImageRef& image, LXPoint p, float expected, float tolerance = 3e-3f) {
  for (const Renderer renderer : kRenderers)
    EXPECT_NEAR(rendered(renderer, image, {p.x, p.y, 1, 1}).at(int(p.x), int(p.y)).x, expected, tolerance)
        << "at " << p.x << ", " << p.y << " " << nameOf(renderer);
}
// Because of the half pixel, beside(9) names a pixel 9.51 from the pupil's centre and beside(10)
// one at 10.51.
LXPoint beside(double dx, double dy = 0) { return {kPupil.x + dx, kPupil.y + dy}; }

TEST(MaskGraph, KernelsComputeTheirFormulas) {
  using namespace RedEye;
  // These images are constant, so the expected values follow from the arguments alone and the
  // pixel that is checked doesn't matter.
  const ImageRef red = color(0.6, 0.1, 0.2), low = color(0.25), none = color(0), grey = color(0.5, 0.5, 0.5);
  const auto applied = [](const ColorKernel& k, const Arguments& a) { return kernelImage(k, LXRectInfinite, a); };
  // For red, the mean of the channels is 0.3 and the squared deviations are 0.09 + 0.04 + 0.01 =
  // 0.14. Their sum divided by the mean is the factor that the expected red-white responses share.
  constexpr float kVariance = 0.14f / 0.3f;
  // Several pairs pin down what happens at the limit itself: with 0.25 against 0.25,
  // RRconditionalZero gives 0 while _drr_threshold lets 0.6 through. Floats hold 0.25 exactly, so
  // rounding can't decide these cases. The smoothstep value is 3 * 0.0625 - 2 * 0.015625 =
  // 0.15625.
  const std::pair<ImageRef, float> cases[] = {
      {RRmaximumRh(low, red), 0.6f},
      {RRminimumRh(low, red), 0.25f},
      {RRmultiplyRh(low, red), 0.15f},
      {RRmaxIfGreaterThanZeroRh(low, red), 0.6f},
      {RRmaxIfGreaterThanZeroRh(none, red), 0},
      {RRmaxRhScalar(low, 0.3f), 0.3f},
      {RRsmoothstep(low, 1), 0.15625f},
      {RRbinarize(color(0.001)), 1},
      {RRbinarizeInverse(none), 1},
      {RRconditionalZero(red, low, 0.25f), 0},
      {RRconditionalZero(red, low, 0.2f), 0.6f},
      {RRclip(low, 0.3f), 0},
      {RRextractR8(RRcombineRGBA(low, red, none, grey)), 0.25f},
      {RRextractG8(RRcombineRGBA(low, red, none, grey)), 0.6f},
      {RRextractB8(refilterChannel(red)), 0.6f},
      {RRextractA8(RRcombineRGBA(low, red, none, grey)), 0.5f},
      {RRspecularMask(none, red, 0.1f, 0.8f), 0.8f},
      {RRspecularMask(none, red, 0.3f, 0.8f), 1},
      {RRspecularResponse(red), 0.4f},
      {RRrawRedWhiteResponseSmallMedium(red, 0.5f, 0.9f), 0.1f * 25 * kVariance * kVariance + 0.9f * 0.5f},
      {RRrawRedWhiteResponseLarge(red, 0.25f, 1), 0.75f * kVariance * 0.5f + 0.15f},
      {RRrawRedWhiteResponseLarge(color(0.004), 1, 1), 0},
      {RRbinarizeAlpha(red, low, 0.2f), 0.6f},
      {RRbinarizeAlpha(red, low, 0.45f), 0},
      {RRbinarizeAlphaInverse(red, low, 0.2f), 0},
      {applied(_drr_extract_iris, {red, low, none, 0.5, 0.5, 0.5}), 1},
      {applied(_drr_extract_iris, {red, red, none, 0.5, 0.5, 0.5}), 0},
      {applied(_drr_extract_skin, {low, 0.225}), 0.5f},
      {applied(_drr_boost, {low, 3}), 0.75f},
      {applied(_rer_glint, {grey, low, 0}), 0.375f},
      {applied(_drr_threshold, {red, low, 0.25}), 0.6f},
      {applied(_drr_threshold, {red, low, 0.3}), 0}};
  for (int number = 0; const auto& [image, expected] : cases) {
    // The trace gives the position in the table, counted from zero, since the images have no names
    // to print.
    SCOPED_TRACE(number++);
    expectRed(image, {3, 4}, expected);
  }
  // Compares pointers: for a missing input the recipe must return the shared empty image, not
  // merely one that looks empty.
  EXPECT_EQ(RRmultiplyRh(red, nullptr).get(), VLImage::emptyImage().get());
}

TEST(MaskGraph, ShapesLieAroundTheirCentre) {
  using namespace RedEye;
  // Three ways to ask for the same circle of radius 10: half of 20, which is half the height of
  // kEye in the first two and given directly in the third. The edge has to fall between the pixels
  // at 9.51 and 10.51.
  for (const ImageRef& round :
       {RRradialCentroidMask(centerAt(kPupil), kEye, 0.5f, 1, true), RRradialMask(kPupil, kEye, 0.5f, 0.99f, true),
        RRradialCenterMask(centerAt(kPupil), 20, 0.5f, 0.99f)}) {
    expectRed(round, beside(9), 1);
    expectRed(round, beside(10), 0);
  }
  // Without a centre the shape lies around the middle of kEye, and without the circle flag it
  // follows the sides: 15 pixels to the left and right, 10 up and down. Pixel (5044, 220) is 14.5
  // from the middle, so a circle of radius 10 would miss it.
  const ImageRef oval = RRradialMask(nullptr, kEye, 0.5f, 1, false);
  expectRed(oval, {5044, 220}, 1);
  expectRed(oval, {5030, 230}, 0);

  // This ellipse is 36 pixels high and 7.2 wide.
  for (const Any& center : {Any(kPupil), Any(centerAt(kPupil))}) {
    // The size comes from the diagonal of kEye, about 72.1: 0.5 of it is 36 and 0.1 is 7.2. The
    // axis vector supplies just the direction, and its length of 5 doesn't matter. The centre may
    // be a point or an image.
    const ImageRef window = RRradialEllipticalMask(kEye, vec(0, 5), center, 0.5f, 0.1f, 0.5f, 1);
    // This pixel is 13.5 up of the 18 to the tip, or 0.75, which is midway between the inner limit
    // 0.5 and the outer limit 1.
    expectRed(window, beside(0, 13), 0.5f, 0.01f);
    expectRed(window, beside(4), 0);
  }
  // A zero axis has no direction, so there is no ellipse to draw.
  EXPECT_EQ(RRradialEllipticalMask(kEye, vec(0, 0), kPupil, 1, 1, 0, 1).get(), VLImage::emptyImage().get());
}

TEST(MaskGraph, SmoothingsKeepTheEyeRectangle) {
  using namespace RedEye;
  // The hole consists of the four pixels that touch the pupil's centre. Closing by dilation must
  // fill it, while erosion must make the small disc below vanish.
  const ImageRef ring = maskOf([](int x, int y) { return fromPupil(x, y) > 1 && fromPupil(x, y) < 8; });
  expectRed(RRcloseByDilation(ring, 3), kPupil, 1);
  expectRed(RRcloseByErosion(disc(2), 3), kPupil, 0);
  const ImageRef soft = feather(disc(5), kEye, 40, 0, 0.5f),
                 refined = refilter(soft, refilterChannel(disc(5)), 3, 0.1f);
  // Blurring reads beyond the mask, but the results must be cut back to exactly kEye.
  EXPECT_EQ(soft->extent(), kEye);
  EXPECT_EQ(refined->extent(), kEye);
  // This pixel is about 2.5 outside the disc, where the feathered edge is still high. The refined
  // mask must be back at the 0.8 of its guide inside the disc.
  expectRed(soft, beside(7), 0.5f, 0.2f);
  expectRed(refined, beside(4), 0.8f, 0.02f);
  // A last argument of 0 switches the refinement off, and the input itself comes back, not a copy.
  EXPECT_EQ(refilter(soft, soft, 3, 0).get(), soft.get());
}

TEST(MaskGraph, ChromaExclusionKeepsOnlyColorsUnlikeSkinAndSclera) {
  const vec4 skin{0.5f, 0.35f, 0.3f, 1};
  // One color is far redder than the skin, one is almost the skin's own, and one is bright and
  // nearly grey like the white of an eye. Only the first may be kept.
  for (const auto& [inside, kept] : {std::pair{vec4{0.6f, 0.05f, 0.05f, 1}, 1.f},
                                     {vec4{0.52f, 0.33f, 0.3f, 1}, 0.f},
                                     {vec4{0.75f, 0.7f, 0.7f, 1}, 0.f}}) {
    const ImageRef eye = eyeOf([=](int x, int y) { return fromPupil(x, y) < 6 ? inside : skin; });
    // The answer is one number for the whole eye, so it is read at (0, 0), far outside kEye.
    expectRed(RedEye::chromaExclusion(eye, disc(6), kEye, 0.2f, 0.2f, 0.2f, 0.35f), {0, 0}, kept);
  }
}

TEST(RedPupilLocalizer, FindsThePupilAndNotTheCornerOfTheEye) {
  // The strip of three columns has 120 red pixels and the disc only 80. A plain centroid of both
  // would land near x = 5013, so the search must be confined to a window around the expected
  // pupil.
  const ImageRef redness = maskOf([](int x, int y) { return fromPupil(x, y) < 5 || x < 5003 ? 0.8f : 0; });
  for (const int iterations : {0, 4}) {
    // The search starts about 6 pixels off the pupil's centre. Returning the start unchanged would
    // therefore fail even with no iterations.
    const ImageRef center = redness->imageByApplyingFilter("RedPupilLocalizer", {{"inputIterations", iterations},
                                                                                 {"inputScale", 1},
                                                                                 {"inputDecay", 0.25},
                                                                                 {"inputGamma", 2},
                                                                                 {"inputClip", 0.1},
                                                                                 {"inputLocalizationRadius", 1},
                                                                                 {"inputExtent", kEye},
                                                                                 {"inputAxisLong", vec(36, 0)},
                                                                                 {"inputAxisShort", vec(0, 14)},
                                                                                 {"inputPupilCenter", beside(6, 1)},
                                                                                 {"inputSearchAxisLong", 0.6},
                                                                                 {"inputSearchAxisShort", 0.4}});
    for (const Renderer renderer : kRenderers) {
      // The centre is a constant image, readable at any pixel, even at negative coordinates.
      const vec4 found = rendered(renderer, center, {-7, 9, 1, 1}).at(-7, 9);
      // Without iterations an error below one pixel is enough; with four it must be below a tenth,
      // which half floats couldn't express here.
      EXPECT_LT(std::hypot(found.x - kPupil.x, found.y - kPupil.y), iterations ? 0.1 : 1)
          << iterations << " " << nameOf(renderer);
    }
  }
}

TEST(SmallMasks, CircularityTellsADiscFromABar) {
  const ImageRef round = maskOf([](int x, int y) { return fromPupil(x, y) < 8; });
  // Two full rows, 218 and 219, lie evenly above and below y = 219 and make a shape as unlike a
  // disc as the eye allows.
  const ImageRef bar = maskOf([](int, int y) { return y == 218 || y == 219; });
  // A null centroid must work too, and give the same results within the tolerance.
  for (const ImageRef& centroid : {centerAt(kPupil), ImageRef()}) {
    const Ref<BWDictionary> inputs{{"inputExtent", kEye}, {"inputCentroid", centroid}};
    expectRed(round->imageByApplyingFilter("VLCircularityDescriptor", inputs), {0, 0}, 1, 0.02f);
    expectRed(bar->imageByApplyingFilter("VLCircularityDescriptor", inputs), {0, 0}, 1 - 96.f / 144, 0.02f);
  }
}

TEST(SmallMasks, NoiseIsUniformAroundZero) {
  const Picture noise =
      rendered(VLFilter::filterWithName("CheapRandomness", {{"inputDither", 0.5}})->outputImage(), kEye);
  // Values spread evenly over a width of 0.5 around zero have a deviation of 0.5 / sqrt(12), about
  // 0.144. The mean of 2400 independent ones strays by about 0.003, so the limit of 0.015 leaves
  // ample room for chance.
  double sum = 0, squares = 0;
  for (int i = 0; i < 2400; i++) {
    // Walks the 60 by 40 pixels of kEye row by row.
    const float v = noise.at(5000 + i % 60, 200 + i / 60).x;
    sum += v, squares += v * v;
  }
  EXPECT_NEAR(sum / 2400, 0, 0.015);
  EXPECT_NEAR(std::sqrt(squares / 2400), 0.5 / std::sqrt(12), 0.01);
}

TEST(RedEyeRecolor, GraysRedInTheMaskAndRestoresItsHighlight) {
  const ImageRef red = color(0.6, 0.1, 0.08)->imageByCroppingToRect(kEye), source = color(0.7, 0.2, 0.1);
  const ImageRef mask = maskOf([](int x, int y) { return fromPupil(x, y) < 5; });
  // The filter runs on one image and takes a second as inputSource. The tests give them different
  // colors to show which one a pixel came from.
  const auto recolored = [&](const ImageRef& image, const ImageRef& from, double recovery, double chroma = 0) {
    return image->imageByApplyingFilter("RedEyeRecolor", {{"inputSource", from},
                                                          {"inputMask", mask},
                                                          {"inputBrightness", 1},
                                                          {"inputExtent", kEye},
                                                          {"inputWhiteCutoff", 0.5},
                                                          {"inputChroma", chroma},
                                                          {"inputRecovery", recovery}});
  };
  const ImageRef grey = recolored(red, source, 0);
  expectPicture(grey, kEye, [](int x, int y) {
    // Outside the mask the pixels are those of inputSource, not of the image the filter runs on.
    return fromPupil(x, y) < 5 ? vec4{0.05f, 0.05f, 0.05f, 1} : vec4{0.7f, 0.2f, 0.1f, 1};
  });
  expectPicture(recolored(red, source, 0, 0.5), {kPupil.x, kPupil.y, 1, 1},
                [](int, int) { return vec4{0.036f, 0.0256f, 0.0255f, 1}; });
  // A pupil pixel brighter than the white cutoff keeps its own color, and values above 1 aren't
  // clipped.
  expectRed(recolored(color(1.2, 1.1, 1.1), source, 0), kPupil, 1.2f);
  // The input is infinite here, so the extent has to come from inputExtent.
  EXPECT_EQ(recolored(color(1, 1, 1), source, 1)->extent(), kEye);
  expectRed(recolored(red, color(0), 1), kPupil, 0.036f);  // a black source doesn't show the exposure

  const ImageRef lit = grey->imageByApplyingFilter("RedEyeSpecular", {{"inputSource", color(0.3, 0.3, 0.1)},
                                                                      {"inputSpecularMask", disc(2)},
                                                                      {"inputSpecularThreshold", 0.001},
                                                                      {"inputSpecIntensity", 1}});
  expectRed(lit, kPupil, 0.5f);
  // This pixel is 3.5 from the centre and thus outside the highlight's disc, so it keeps the grey
  // of the recolored pupil.
  expectRed(lit, beside(3), 0.05f);
}

TEST(RepairParameters, SuitTheSizeOfTheEyes) {
  using RedEye::RepairParameters;
  RedEye::RepairNumbers numbers{.inputScale = 1,
                                .inputDetectWhite = 0.1f,
                                .inputDetectRed = 0.75f,
                                .inputMidSpectrumWhiteOffsetsX = 0.1f,
                                .inputMidSpectrumWhiteOffsetsY = 0.2f,
                                .inputRepairPercent = 0.5f,
                                .inputSpecular = 0.9f,
                                .inputCircularity = 0.4f,
                                .inputRepairDarken = 0.3f,
                                .inputWhiteCutoff = 0.9f};
  const struct {
    // A pointer to a member lets one loop check different fields. The expected values are in the
    // order of kLengths.
    float RepairParameters::* value;
    std::array<float, 3> expected;
  } cases[] = {
      {&RepairParameters::whiteness, {0.6272f, 0.5f, 0.1f}},     {&RepairParameters::spectrum, {1, 0.3f, 0.75f}},
      {&RepairParameters::repairPercent, {0.1f, 0.475f, 0.48f}}, {&RepairParameters::circularity, {0.1f, 0.23f, 0.4f}},
      {&RepairParameters::brightness, {0.225f, 0.6f, 0.3f}},     {&RepairParameters::whiteCutoff, {0.9f, 0.9f, 0.45f}},
      {&RepairParameters::centerHighlight, {0.18f, 0, 0}}};
  constexpr float kLengths[] = {34.9f, 62.5f, 90};
  // On failure the message gives the row of the table and the index of the length. In the last
  // column whiteness, spectrum, circularity and brightness equal the numbers passed in, and the
  // white cutoff is half of its 0.9.
  for (const auto& c : cases)
    for (size_t i = 0; i < 3; i++)
      EXPECT_NEAR(repairParameters(numbers, kLengths[i]).*c.value, c.expected[i], 1e-5) << &c - cases << " " << i;
  // Must come after the loop, which expects a cutoff of 0.45 at length 90. A glint threshold
  // replaces that with 2.
  numbers.inputGlintThreshold = 0.1f;
  EXPECT_EQ(repairParameters(numbers, 90).whiteCutoff, 2);
}

// Each check renders a single pixel, but the fill must see the whole mask.
TEST(Fills, KeepTheRegionAroundTheCenter) {
  const auto isInCorner = [](int x, int y) { return x < 5010 && y < 210; };
  // Three separate regions: the disc around the pupil with 112 pixels, a strip on the right with
  // 360 and a corner with 100. A fill may return only the one that holds its centre.
  const ImageRef blobs =
      maskOf([=](int x, int y) { return fromPupil(x, y) < 6 || x > 5050 || isInCorner(x, y) ? 0.8f : 0; });
  const auto convex = [&](LXPoint center, double least, double most) {
    return blobs->imageByApplyingFilter("VLConvexFill", {{"inputCenter", centerAt(center)},
                                                         {"inputThreshold", 1},
                                                         {"inputAreaThresholdLoHi", vec(least, most)},
                                                         {"inputSplat", 4}});
  };
  // The number of pixels whose centres are less than 6 from the pupil's. The checks below use it
  // as both limits at once, which shows that both are inclusive, and then miss it by one on either
  // side.
  constexpr int kArea = 112;
  expectRed(convex(kPupil, kArea, kArea), beside(-4, 2), 0.8f);
  // The splat raises a small spot at the centre to 1, while a pixel 2.5 away keeps the mask's 0.8.
  expectRed(convex(kPupil, 0, 500), kPupil, 1);
  expectRed(convex(kPupil, 0, 500), beside(2), 0.8f);
  expectRed(convex(kPupil, 0, 500), beside(25), 0);
  // A refused fill gives an empty mask. The last two centres can't be turned into a pixel
  // position: one isn't a number, the other is far beyond the range of an int.
  for (const ImageRef& refused : {convex(kPupil, 0, kArea - 1), convex(kPupil, kArea + 1, 500),
                                  convex({NAN, 219}, 0, 500), convex({1e30, 219}, 0, 500)})
    expectRed(refused, kPupil, 0);

  const auto flooded = [&](LXPoint center, double splat) {
    return blobs->imageByApplyingFilter(
        "VLSeedFill",
        {{"inputCenter", centerAt(center)}, {"inputThreshold", 100}, {"inputExtent", kEye}, {"inputSplat", splat}});
  };
  expectPicture(flooded(kPupil, 0), kEye, [](int x, int y) { return vec4{float(fromPupil(x, y) < 6), 0, 0, 1}; });
  // The seed is 8.5 from the pupil's centre, outside the disc, so a bare point finds nothing. With
  // a splat the seed is wide enough to touch the disc, and the fill then reaches its far side.
  expectRed(flooded(beside(8), 0), beside(8), 0);
  expectRed(flooded(beside(8), 0.2), beside(-4), 1);

  // The origin of the eye stands for a centroid that found nothing. It lies inside the corner
  // region on purpose: a fill from there would succeed if this position weren't refused.
  constexpr LXPoint kCentroidOfNothing{kEye.x, kEye.y};
  for (const ImageRef& refused : {convex(kCentroidOfNothing, 0, 500), flooded(kCentroidOfNothing, 0)})
    expectRed(refused, {kEye.x + 4, kEye.y + 4}, 0);
}

TEST(HistogramClip, MasksBothEyesOrNeitherAndLogsWhy) {
  // A cone with its peak at the pupil, falling by 0.1 per pixel to zero at radius 9.
  const auto response = [](int x, int y) { return std::max(0.9f - 0.1f * fromPupil(x, y), 0.f); };
  // Red and green hold the response and highlight of the left eye, blue and alpha those of the
  // right. The masks come back in the same order.
  const ImageRef responses = eyeOf([&](int x, int y) {
    const float highlight = fromPupil(x, y) < 3 ? 0.6f : 0;
    return vec4{response(x, y), highlight, response(x, y), highlight};
  });
  const auto clipped = [&](const Ref<BWDictionary>& changes) {
    // Both eyes share one picture, so the right centre is given 100 and 3 further on, together
    // with the offset that brings it back to the pupil.
    const Ref<BWDictionary> inputs{{"inputCenterLeft", centerAt(kPupil)},
                                   {"inputCenterRight", centerAt(beside(100, 3))},
                                   {"inputCenterOffsetRight", vec(100, 3)},
                                   {"inputDetectionLeft", maskOf(response)},
                                   {"inputDetectionRight", maskOf(response)},
                                   {"inputPercentileRepair", 0.75},
                                   {"inputPercentRepair", 1},
                                   {"inputMinimum", vec(0, 0.1, 0.7, 0.1)},
                                   {"inputMaxArea", vec(0, 60, 0, 60)},
                                   {"inputAbortMaxCenterDist", 0.5},
                                   {"inputMinDensity", 0.1},
                                   {"inputMaxRelDensity", 1},
                                   {"inputDensityRadius", 0.1},
                                   {"inputMaxInterDispersion", 0.5}};
    // The changes go in last so that they replace the defaults, which lets each case below spoil a
    // single input.
    inputs->addEntriesFrom(*changes);
    return responses->imageByApplyingFilter("HistoClip_RGBA8_CPU", inputs);
  };
  const ImageRef masks = clipped(nullptr);
  EXPECT_EQ(masks->extent(), kEye);
  // The responses form a cone. The left threshold is their 75th percentile, which the cone has at half of its radius.
  // The right threshold is the lowest that is allowed.
  expectRed(RedEye::RRextractR8(masks), beside(3), response(5034, 219));
  expectRed(RedEye::RRextractR8(masks), beside(5), 0);
  // The right minimum is 0.7, which the cone reaches at radius 2. The pixel at 1.58 has 0.74 and
  // stays; the one at 3.54 has 0.55 and goes.
  expectRed(RedEye::RRextractB8(masks), beside(1), response(5032, 219));
  expectRed(RedEye::RRextractB8(masks), beside(3), 0);
  // The highlights become binary: 0.6 in the input is 1 in the mask.
  for (const ImageRef& highlight : {RedEye::RRextractG8(masks), RedEye::RRextractA8(masks)}) {
    expectRed(highlight, beside(1), 1);
    expectRed(highlight, beside(4), 0);
  }

  // Must be in force before the filter runs, or there would be no reasons to capture.
  const SettingOverride logging("VL_LOG_DUALRED", "1");
  // Each change makes one check fail. An offset of 74, for example, puts the right centre 26
  // pixels off its response, and a centre at beside(-8) has a response of only 0.15.
  const struct {
    const char* key;
    Any value;
    const char* why;
  } cases[] = {{"inputCenterLeft", centerAt({NAN, 0}), "L center is NaN"},
               {"inputCenterOffsetRight", vec(74, 3), "Centroid distance from R center"},
               {"inputCenterLeft", centerAt(beside(-8)), "Center pixel failed"},
               {"inputAbortMaxCenterDist", -1, "Inter centroid distance"},
               {"inputInterPeakMinRepair", 0.9, "Interpeak"},
               {"inputMinDensity", 0.9, "Minimum density failed (right)"},
               {"inputMaxRelDensity", 0.5, "Maximum density failed (left)"},
               {"inputMinInterDispersion", 0.9, "Minimum dispersion"},
               {"inputDetectionRight", color(0.5), "Eliminating right"},
               {"inputMinGobalLocalMeanDiff", 0.99, "Mask response (L)"}};
  for (const auto& [key, value, why] : cases) {
    // A new capture for each case keeps an earlier reason from satisfying a later one.
    const LogCapture log;
    // Both eyes must be cleared in all four channels, even when the reason concerns just one of
    // them.
    expectPicture(clipped({{key, value}}), kEye, [](int, int) { return vec4{0, 0, 0, 0}; });
    EXPECT_TRUE(log.has(why)) << why << " in " << log.text();
  }
}

TEST(FitToRed, CoversAPupilToItsRimInSkinOfNearlyItsColor) {
  const ImageRef eye = eyeOf(
      [&](int x, int y) { return fromPupil(x, y) < 5 ? vec4{0.75f, 0.42f, 0.1f, 1} : vec4{0.55f, 0.4f, 0.33f, 1}; });
  // The starting mask is smaller than the pupil, radius 4 against 5. The pixel checked at 4.53
  // lies between the two, so the fit has to grow.
  const ImageRef fitted = RedEye::fitToRed(disc(4), eye, kEye, 11);
  expectRed(fitted, kPupil, 1);
  expectRed(fitted, beside(0, 4), 1);
  for (const int right : {-4, 0, 4}) expectRed(fitted, beside(right, 10), 0);
}

TEST(FitToRed, CoversAllOfAPupilThatACatchLightDivides) {
  const ImageRef eye = eyeOf([&](int x, int y) {
    if (fromPupil(x, y) >= 5) return vec4{0.55f, 0.4f, 0.33f, 1};
    // The light covers columns 5028 to 5034 of rows 218 to 220, nearly the pupil's whole width,
    // and leaves red mainly above and below it.
    const bool isLight = std::abs(x - kPupil.x) < 4 && std::abs(y - kPupil.y) < 2;
    return isLight ? vec4{0.95f, 0.9f, 0.9f, 1} : vec4{0.6f, 0.15f, 0.15f, 1};
  });
  const ImageRef fitted = RedEye::fitToRed(disc(6), eye, kEye, 5.5);
  // One point in each red part, 3.54 and 4.53 from the centre. A fit that settled on one half
  // would miss the other.
  for (const int up : {-4, 4}) {
    const LXPoint p{kPupil.x, kPupil.y + up};
    EXPECT_GE(rendered(Renderer::Software, fitted, {p.x, p.y, 1, 1}).at(int(p.x), int(p.y)).x, 0.7) << up;
  }
}

}  // namespace
}  // namespace VL
