// The contrast enhancer on images of known levels, and the document enhancer on pages of known paper and ink.
#include "Velorin/VLFilter.h"
#include "support/pictures.h"

namespace VL {
namespace {

vec4 gray(float v) { return {v, v, v, 1}; }
// The offsets are whole pixels, so no pixel is resampled and the tests can still compare exact
// positions.
Ref<VLImage> moved(const Ref<VLImage>& image, int x, int y) {
  return image->imageByApplyingTransform(LXAffineTransformMakeTranslation(x, y));
}

// 0, 0.5 or 1, in stripes so narrow that every block contains all three.
float stripe(int x) { return float(x % 3) / 2; }

TEST(ContrastEnhancer, StretchesBetweenTheLevels) {
  // Leaves out the linear part of the sRGB curve, which is enough because it is called with values
  // from 0.25 up. The stretched values handed to decoded reach down to 0, so that one needs both
  // branches.
  const auto encoded = [](float v) { return 1.055f * std::pow(v, 1 / 2.4f) - 0.055f; };
  const auto decoded = [](float v) { return v < 0.04045f ? v / 12.92f : std::pow((v + 0.055f) / 1.055f, 2.4f); };
  const auto value = [](int x) { return 0.25f + stripe(x) / 4; };
  // Odd rows are half transparent. The factor scales all four components, so a filter that took
  // its levels from premultiplied values would find 0.125 as the darkest one instead of 0.25, and
  // the expected stripes would not come out.
  const auto alpha = [](int, int y) { return y % 2 ? 0.5f : 1; };
  // An odd size, so that the last blocks are cut off.
  const auto image = picture(45, 45, [&](int x, int y) { return gray(value(x)) * alpha(x, y); });
  // The levels 0.25, 0.375 and 0.5 become 0, 0.5 and 1 at intensity 0.5. Half that intensity goes
  // halfway: 0.375 becomes (0.375 + 0.5) / 2 = 0.4375.
  const struct {
    double intensity;
    bool perceptual;
    std::function<float(int)> expected;
  } cases[] = {{0.5, false, stripe},
               {0.25, false, [&](int x) { return (value(x) + stripe(x)) / 2; }},
               {0.5, true, [&](int x) {
                  // The perceptual mode stretches the sRGB-encoded values. The middle level 0.375
                  // is encoded as 0.646, between 0.537 and 0.735, which is 0.55 of the way;
                  // decoded again, that is about 0.26, clearly apart from the 0.5 of the linear
                  // mode.
                  return decoded((encoded(value(x)) - encoded(0.25f)) / (encoded(0.5f) - encoded(0.25f)));
                }}};
  for (const auto& c : cases)
    expectPicture(
        image->imageByApplyingFilter("VLContrastEnhancer",
                                     {{"inputIntensity", c.intensity}, {"inputPerceptual", c.perceptual}}),
        image->extent(), [&](int x, int y) { return gray(c.expected(x)) * alpha(x, y); }, 5e-3f);
}

TEST(ContrastEnhancer, AdaptsToEachRegionAtAnyOrigin) {
  // The lower half holds levels from 0 to 0.5 and the upper half from 0.5 to 1. Together they
  // already fill the whole range, so a global stretch would change nothing; the stripes reach 0
  // and 1 in both halves only if the levels are measured locally.
  const auto halves = picture(96, 96, [](int x, int y) { return gray((y < 48 ? 0 : 0.5f) + stripe(x) / 2); });
  const auto image =
      moved(halves, 300, -1000)
          ->imageByApplyingFilter("VLContrastEnhancer",
                                  {{"inputLocal", true}, {"inputScale", 0.4}, {"inputPerceptual", false}});
  // These are rows 0 to 27 and 68 to 95 of the original picture. The 20 rows on either side of the
  // border between the halves are left out, because there the levels of both halves mix. The
  // offset 300 is a multiple of 3, so stripe(x) needs no correction.
  for (const double y : {-1000, -932})
    expectPicture(image, {300, y, 96, 28}, [](int x, int) { return gray(stripe(x)); }, 5e-3f);
}

// Flat areas, such as fog or a poster's background, must get neither visible noise nor a visible border.
TEST(ContrastEnhancer, FadesOutTowardsFlatAreas) {
  // The values differ from 0.5 by at most 1/4096, like rounding errors. A full stretch would turn
  // them into 0, 0.5 and 1.
  const auto rounded = picture(60, 40, [](int x, int y) { return gray(0.5f + float((x + y) % 3 - 1) / 4096); });
  // A strongly contrasted rectangle with bars 7 pixels wide, surrounded by flat gray. Blocks at
  // its border contain both, so the enhancement has to fade out from there into the gray.
  const auto beside = picture(360, 240, [](int x, int y) {
    return gray(x > 20 && x < 180 && y > 60 && y < 160 ? 0.1f + stripe(x / 7) * 0.9f : 0.48f);
  });
  for (const bool perceptual : {false, true}) {
    const auto enhanced = [=](const Ref<VLImage>& image, bool local) {
      return image->imageByApplyingFilter(
          "VLContrastEnhancer", {{"inputLocal", local}, {"inputScale", 0.5}, {"inputPerceptual", perceptual}});
    };
    for (const bool local : {false, true})
      expectPicture(enhanced(rounded, local), rounded->extent(), [](int, int) { return gray(0.5f); }, 2e-3f);
    const Picture p = rendered(Renderer::GPU, enhanced(beside, true), beside->extent());
    float step = 0;
    // The first comparison is between columns 182 and 181, both right of the rectangle, which ends
    // at column 179. So the bars themselves don't count, and any step found here was made by the
    // filter.
    for (int y = 0; y < 240; y++)
      for (int x = 182; x < 360; x++) step = std::max(step, std::fabs(p.at(x, y).y - p.at(x - 1, y).y));
    EXPECT_LT(step, 0.05f) << perceptual;
  }
}

TEST(ContrastEnhancer, StretchesFaintTextureButNot8BitSteps) {
  // The two levels are a given step apart in sRGB encoding, and are converted to linear light for
  // the picture. Pixels with an even x + y are the darker ones, so (120, 80) is dark and its
  // neighbour (121, 80) is bright.
  const auto enhanced = [](float step) {
    const auto texture = picture(240, 160, [=](int x, int y) {
      const float encoded = 0.5f + step * float((x + y) % 2);
      return gray(std::pow((encoded + 0.055f) / 1.055f, 2.4f));
    });
    const auto image = texture->imageByApplyingFilter("VLContrastEnhancer", {{"inputLocal", true}});
    return rendered(Renderer::GPU, image, texture->extent());
  };
  const Picture texture = enhanced(0.1f), fog = enhanced(1 / 255.f);
  EXPECT_NEAR(texture.at(120, 80).x, 0, 1e-2);
  EXPECT_NEAR(texture.at(121, 80).x, 1, 1e-2);
  // A single 8-bit step must stay nearly invisible, whereas the step of 0.1 above is stretched to
  // the full range.
  EXPECT_NEAR(fog.at(120, 80).x, fog.at(121, 80).x, 0.01);
}

TEST(Enhancers, LeaveFlatAndInfiniteImagesAlone) {
  for (const bool local : {false, true})
    for (const auto [width, height, value] : {std::tuple(301, 170, 1.f), {1000, 3, 0.25f}}) {
      const auto flat = picture(width, height, [v = value](int, int) { return gray(v); });
      expectPicture(flat->imageByApplyingFilter("VLContrastEnhancer", {{"inputLocal", local}}), flat->extent(),
                    [v = value](int, int) { return gray(v); });
    }
  const auto image = testPicture();
  for (const auto& [name, key] :
       {std::pair("VLContrastEnhancer", "inputIntensity"), {"VLDocumentEnhancer", "inputAmount"}}) {
    EXPECT_EQ(image->imageByApplyingFilter(name, {{key, 0}}), image);
    // An infinite image has no bounds within which levels could be measured, and an empty one has
    // no pixels. Both come back as they are, even at the default amount.
    for (const auto& other : {VLImage::whiteImage(), VLImage::emptyImage()})
      EXPECT_EQ(other->imageByApplyingFilter(name), other);
    EXPECT_FALSE(VLFilter::filterWithName(name)->outputImage());
  }
}

constexpr int kWidth = 200, kHeight = 280;
// Bars 4 pixels wide, in rows 30 to 39 of every 40. The tests below probe single pixels by this
// rule: (97, 115) is ink, since 115 % 40 = 35 and 97 % 12 = 1, while (100, 130) is paper, since
// 130 % 40 = 10.
bool isInk(int x, int y) { return x > 20 && x < 180 && y % 40 >= 30 && x % 12 < 4; }
// Rows 125 to 144 lie between the ink rows 110 to 119 and 150 to 159, so no pixel is both ink and
// stamp.
bool isStamp(int x, int y) { return x >= 130 && x < 170 && y >= 125 && y < 145; }
// Yellowish paper under a lamp that stands at one corner.
vec4 pageAt(int x, int y) {
  // Falls from 0.75 at the origin to about 0.3 at the opposite corner, so no single factor can
  // make all of the paper white.
  const float light = 0.75f - 0.25f * float(x) / kWidth - 0.2f * float(y) / kHeight;
  const vec4 c = isInk(x, y) ? gray(0.02f) : isStamp(x, y) ? vec4{0.8f, 0.05f, 0.05f, 1} : vec4{1, 0.96f, 0.88f, 1};
  return {c.x * light, c.y * light, c.z * light, 1};
}

// Layers and rotated images are mostly transparent. Transparent pixels must not count as black.
TEST(Enhancers, IgnoreTransparentPixels) {
  const LXRect all{0, 0, kWidth, kHeight};
  const auto haze = [](int x, int) { return gray(0.5f + stripe(x / 10) / 4); };
  // Column 0 has neither ink nor stamp, and rows are rounded down to multiples of 40, which are
  // never ink rows. What remains is paper in seven bands of decreasing light.
  const auto blank = [](int, int y) { return pageAt(0, y / 40 * 40); };  // paper without text
  for (const auto& [name, image] : {std::pair("VLContrastEnhancer", picture(kWidth, kHeight, haze)),
                                    {"VLColorThresholdOtsu", picture(kWidth, kHeight, haze)},
                                    {"VLDocumentEnhancer", picture(kWidth, kHeight, blank)}}) {
    // The negative inset adds a full width and height on each side, so the picture covers one
    // ninth of the frame. If the transparent rest counted as black, it would dominate the measured
    // levels.
    const auto frame = VLImage::clearImage()->imageByCroppingToRect(LXRectInset(all, -kWidth, -kHeight));
    const auto cutOut = image->imageByCompositingOverImage(frame);
    const Picture alone = rendered(Renderer::GPU, image->imageByApplyingFilter(name), all),
                  within = rendered(Renderer::GPU, cutOut->imageByApplyingFilter(name), all);
    // The mean over all pixels is limited, not the single difference, so a few pixels may differ
    // more.
    double difference = 0;
    for (int y = 0; y < kHeight; y++)
      for (int x = 0; x < kWidth; x++) difference += std::fabs(alone.at(x, y).y - within.at(x, y).y);
    EXPECT_LT(difference / (kWidth * kHeight), 0.06) << name;
  }
}

TEST(DocumentEnhancer, MakesPaperWhiteAndKeepsInkAndStamps) {
  const auto page = moved(picture(kWidth, kHeight, pageAt), -70, 2000);
  const auto image = page->imageByApplyingFilter("VLDocumentEnhancer");
  ASSERT_EQ(image->extent(), page->extent());
  const Picture p = rendered(image, image->extent());
  float darkestPaper = 1, lightestInk = 0;
  for (int y = 0; y < kHeight; y++)
    for (int x = 0; x < kWidth; x++) {
      // x and y are positions on the page before it was moved, as isInk and isStamp expect; the
      // rendered picture is read at the moved position.
      const vec4 c = p.at(x - 70, y + 2000);
      ASSERT_NEAR(c.w, 1, 2e-3) << x << " " << y;
      if (isInk(x, y))
        lightestInk = std::max({lightestInk, c.x, c.y, c.z});
      else if (isStamp(x, y))
        ASSERT_TRUE(c.x > 0.6f && c.y < 0.1f) << x << " " << y;
      else
        darkestPaper = std::min({darkestPaper, c.x, c.y, c.z});
    }
  EXPECT_GT(darkestPaper, 0.9);  // in linear light: 243 of 255 in sRGB
  EXPECT_LT(lightestInk, 0.03);
}

TEST(DocumentEnhancer, LeavesADarkPageDark) {
  // Here the "ink" is lighter than the ground. The ground must end below its 0.35 and the writing
  // above its 0.8, so the contrast grows without the page being turned into white paper.
  const auto board = picture(200, 150, [](int x, int y) { return gray(isInk(x, y) ? 0.8f : 0.35f); });
  const Picture p = rendered(board->imageByApplyingFilter("VLDocumentEnhancer"), board->extent());
  EXPECT_LT(p.at(10, 50).x, 0.3);
  EXPECT_GT(p.at(49, 75).x, 0.9);
}

// On a screen in dark mode, line numbers and comments are gray.
TEST(DocumentEnhancer, KeepsGrayWritingOnADarkPage) {
  // Writing left of column 60 has 0.2 and the rest 0.65. The probes at columns 25 and 97 take one
  // of each, to show that the fainter writing isn't pulled down to the ground along with noise.
  const auto screen = picture(kWidth, kHeight, [](int x, int y) {
    return gray(!isInk(x, y) ? 0.013f : x < 60 ? 0.2f : 0.65f);
  });
  const Picture p = rendered(screen->imageByApplyingFilter("VLDocumentEnhancer"), screen->extent());
  EXPECT_NEAR(p.at(100, 130).x, 0.013, 0.01);
  EXPECT_GT(p.at(25, 115).x, 0.13);
  EXPECT_GT(p.at(97, 115).x, 0.6);
}

// Dim pages with a small reflection, or with one corner lit by a lamp.
TEST(DocumentEnhancer, TellsPaperFromDarkPagesByTheirWriting) {
  for (const double reach : {6.0, 45.0})
    for (const bool negative : {false, true}) {
      SCOPED_TRACE(bwFormat("%g %d", reach, negative));
      const double x0 = reach > 10 ? 0 : 100, y0 = reach > 10 ? 0 : 200;
      const auto page = picture(kWidth, kHeight, [=](int x, int y) {
        // A Gaussian spot with reach as its standard deviation: small at (100, 200), or wide
        // around the corner (0, 0). At the pixels probed below it has faded to almost nothing.
        const double lamp = std::exp(-(std::pow(x - x0, 2) + std::pow(y - y0, 2)) / (2 * reach * reach));
        // The level 0.25 is paper in one case and writing in the other, so brightness alone can't
        // tell them apart. On the dark page the lamp has 0.3 of its strength, which lifts the
        // ground to 0.05 + 0.95 * 0.3 = 0.335 at most.
        const double ground = negative ? 0.05 : 0.25, writing = negative ? 0.25 : 0.02;
        return gray(float(std::lerp(isInk(x, y) ? writing : ground, 1, negative ? 0.3 * lamp : lamp)));
      });
      const Picture p = rendered(page->imageByApplyingFilter("VLDocumentEnhancer"), page->extent());
      const float ground = p.at(100, 130).x, writing = p.at(97, 115).x;
      EXPECT_TRUE(negative ? ground < 0.1f && ground < writing : ground > 0.9f && writing < 0.2f)
          << ground << " " << writing;
    }
}

// With a low amount nothing counts as paper, so dim paper stays dim.
TEST(DocumentEnhancer, MakesPaperWhiteIfItIsDimmedByAFifth) {
  const auto paper = [](float light, double amount) {
    const auto page = picture(kWidth, kHeight, [=](int x, int y) { return gray(isInk(x, y) ? 0.02f : light); });
    const auto image = page->imageByApplyingFilter("VLDocumentEnhancer", {{"inputAmount", amount}});
    // Renders a single pixel of paper between two rows of ink; the filter still measures the whole
    // page.
    return rendered(image, {100, 137, 1, 1}).at(100, 137).x;
  };
  // 0.82 and 0.78 lie on either side of 0.8, the limit for paper that is dimmed by a fifth: the
  // first stays nearly as it is, the second becomes white.
  EXPECT_NEAR(paper(0.82f, 1), 0.83, 0.03);
  EXPECT_NEAR(paper(0.78f, 1), 1, 5e-3);
  EXPECT_NEAR(paper(0.6f, 1), 1, 5e-3);
  EXPECT_NEAR(paper(0.6f, 0.1), 0.62, 0.05);
}

TEST(DocumentEnhancer, TreatsAWarpedPageLikeItsRenderedPixels) {
  const auto opaque = [](const Ref<VLImage>& image) { return image->imageBySettingAlphaOneInExtent(image->extent()); };
  const auto page = opaque(picture(kWidth, kHeight, pageAt))
                        ->imageByApplyingFilter("VLPerspectiveCorrection", {{"inputTopLeft", LXPoint{10, 268}},
                                                                            {"inputTopRight", LXPoint{195, 277}},
                                                                            {"inputBottomRight", LXPoint{186, 8}},
                                                                            {"inputBottomLeft", LXPoint{3, 4}}});
  const LXRect all = page->extent();
  const Picture pixels = rendered(page, all);
  // Copies the rendered pixels into a plain picture without any warp. Pictures begin at the
  // origin, so reading pixels.at(x, y) relies on the corrected page beginning there as well.
  const auto finished = opaque(picture(int(all.width), int(all.height), [&](int x, int y) { return pixels.at(x, y); }));
  const Picture expected = rendered(finished->imageByApplyingFilter("VLDocumentEnhancer"), all);
  expectPicture(
      page->imageByApplyingFilter("VLDocumentEnhancer"), all, [&](int x, int y) { return expected.at(x, y); }, 4e-3f);
}

TEST(PaperWash, FadesTheColorsOfTheEnhancedPage) {
  const auto page = picture(180, 150, pageAt);
  // (150, 135) lies inside the stamp, the one strongly coloured area of the page.
  const auto stamp = [&](const char* name, const Ref<BWDictionary>& inputs) {
    return rendered(page->imageByApplyingFilter(name, inputs), {150, 135, 1, 1}).at(150, 135);
  };
  const vec4 full = stamp("VLDocumentEnhancer", nullptr), half = stamp("VLPaperWash", {{"inputSaturation", 0.5}}),
             none = stamp("VLPaperWash", {{"inputGreyscale", true}});
  EXPECT_EQ(stamp("VLPaperWash", nullptr).x, full.x);
  // A saturation just below 1 must join the unfaded result without a jump.
  EXPECT_NEAR(stamp("VLPaperWash", {{"inputSaturation", 0.999}}).x, full.x, 3e-3);
  // The difference between red and green measures the colour. At half saturation 0.5 * 1.175 =
  // 0.5875 of it remains.
  EXPECT_NEAR(half.x - half.y, (full.x - full.y) * 0.5 * 1.175, 3e-3);
  EXPECT_NEAR(none.x, none.y, 1e-3);
}

}  // namespace
}  // namespace VL
