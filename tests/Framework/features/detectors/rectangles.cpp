// The rectangle detector.
#include <random>

#include "scenes.h"

namespace {

using Rectangles = std::vector<Ref<VLRectangleFeature>>;
using Corners = std::array<LXPoint, 4>;  // clockwise from the top left

// The y axis points up, so the top corners have the larger y: {30, 150, 180, 200} starts with (30,
// 350) and has its bottom right at (210, 150).
Corners cornersOf(const LXRect& r) {
  return {{{r.x, r.y + r.height}, {r.x + r.width, r.y + r.height}, {r.x + r.width, r.y}, {r.x, r.y}}};
}

// The worst corner counts. Corners are compared by name, so the right outline with its corners
// named in another order has a large error.
double errorOf(const VLRectangleFeature& found, const Corners& truth) {
  return std::max({distance(found.topLeft(), truth[0]), distance(found.topRight(), truth[1]),
                   distance(found.bottomRight(), truth[2]), distance(found.bottomLeft(), truth[3])});
}

// A sheet of paper with some lines of text. `bend` moves the middle of each side inwards.
Ref<VLImage> sheet(const Corners& c, double paper, double bend = 0) {
  constexpr int kWidth = 640, kHeight = 480;
  uint8_t* bytes = nullptr;
  const auto data = BWData::withLength(kWidth * kHeight * 4, &bytes);
  for (int row = 0; row < kHeight; row++)
    for (int x = 0; x < kWidth; x++) {
      // The first row of the bitmap is the top of the image, so row 0 has its pixel centers at y =
      // 479.5.
      const LXPoint p{x + 0.5, kHeight - row - 0.5};
      double depth[4];
      for (size_t i = 0; i < 4; i++) {
        const LXPoint a = c[i], b = c[(i + 1) % 4];
        const double length = distance(a, b);
        // Runs from 0 at corner a to 1 at corner b.
        const double along = ((p.x - a.x) * (b.x - a.x) + (p.y - a.y) * (b.y - a.y)) / (length * length);
        // The cross product gives the distance from the side, positive on the inner side because
        // the corners run clockwise. The factor 4 * along * (1 - along) is 1 in the middle and 0
        // at both ends, so a bend of 8 moves the middle by 8 pixels and leaves the corners where
        // the tests expect them. A negative bend bulges outwards.
        depth[i] = ((p.x - a.x) * (b.y - a.y) - (p.y - a.y) * (b.x - a.x)) / length - bend * 4 * along * (1 - along);
      }
      // The nearest side decides. Adding 0.5 spreads the edge over one pixel: a center right on
      // the side gets half the opacity.
      const double inside = *std::min_element(depth, depth + 4), alpha = std::clamp(inside + 0.5, 0.0, 1.0);
      // Stripes two pixels thick, 16 apart, run parallel to the top side and keep 20 pixels away
      // from every side. The first one starts at a depth of 32.
      const bool isInk = inside > 20 && std::fmod(depth[0], 16) < 2;
      uint8_t* pixel = bytes + (row * kWidth + x) * 4;
      // Colors are multiplied by alpha. Ink is the reverse of the paper: 0.96 gives paper of 244
      // with ink of 10, and 0.25 gives dark paper with light ink.
      std::fill_n(pixel, 3, static_cast<uint8_t>(255 * alpha * (isInk ? 1 - paper : paper)));
      pixel[3] = static_cast<uint8_t>(255 * alpha);
    }
  return VLImage::imageWithBitmapData(data, kWidth * 4, {kWidth, kHeight}, kVLFormatRGBA8,
                                      LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
}

Rectangles rectanglesIn(const Ref<VLImage>& image, const Ref<BWDictionary>& ofDetector = nullptr,
                        const Ref<BWDictionary>& ofSearch = nullptr) {
  return allAs<VLRectangleFeature>(
      VLDetector::detectorOfType(VLDetectorTypeRectangle, nullptr, ofDetector)->featuresInImage(image, ofSearch));
}

TEST(Rectangles, SheetsInPerspectiveAreFoundOnAPhoto) {
  constexpr int kCount = 20;
  // The seed is fixed and the standard defines this generator's sequence, so each run draws the
  // same sheets. Draws happen in declarations and braces, which are evaluated left to right. As
  // arguments in parentheses they could come in another order.
  std::mt19937 bits(5);
  const auto between = [&](double low, double high) { return std::lerp(low, high, bits() / double(bits.max())); };
  const auto ground = showcase::photo()->imageByApplyingTransform(LXAffineTransformMakeScale(1.25, 0.9375));
  int found = 0;
  for (int i = 0; i < kCount; i++) {
    // The angle is in radians, so sheets turn by up to about 29 degrees either way.
    const double width = between(140, 340), height = width * between(0.5, 0.9), angle = between(-0.5, 0.5);
    const LXAffineTransform place =
        LXAffineTransformMakeRotation(angle) * LXAffineTransform{.tx = between(260, 380), .ty = 240};
    Corners corners = cornersOf({-width / 2, -height / 2, width, height});
    // Each coordinate is stretched by up to 7% on its own, which makes the sheet an irregular
    // quadrilateral. This happens around the origin, before `place` turns the sheet and moves it
    // into the picture.
    for (LXPoint& p : corners) p = LXPoint{p.x * between(0.93, 1.07), p.y * between(0.93, 1.07)} * place;
    const Rectangles rectangles =
        rectanglesIn(sheet(corners, i % 3 ? 0.96 : 0.25)->imageByCompositingOverImage(ground));
    // A sheet counts only if it is the sole result and all four corners are near. An extra
    // rectangle found in the photo is a miss too.
    found += rectangles.size() == 1 && errorOf(*rectangles[0], corners) < 6.4;
  }
  // 18 of the 20 sheets are enough.
  EXPECT_GE(found, kCount * 9 / 10);
}

TEST(Rectangles, SheetsThatAreNotFlatAreFoundWhole) {
  const Corners corners{{{90, 440}, {530, 452}, {560, 40}, {70, 28}}};
  for (const double bend : {-8, -4, 4, 8}) {
    // The error is measured against the straight corners for every bend, so the outline must
    // neither shrink to an inward curve nor grow with an outward one.
    const Rectangles found = rectanglesIn(onGray(sheet(corners, 0.96, bend), {0, 0, 640, 480}));
    ASSERT_EQ(found.size(), 1u) << bend;
    EXPECT_LT(errorOf(*found[0], corners), 6) << bend;
  }
}

TEST(Rectangles, PrintsInARowAreFoundSeparately) {
  const LXRect prints[] = {{30, 150, 180, 200}, {230, 150, 180, 200}, {430, 150, 180, 200}};
  Ref<VLImage> scan = VLImage::emptyImage();
  // The bitmaps are clear outside their sheet, so the prints that are already there stay visible.
  for (const LXRect& r : prints) scan = sheet(cornersOf(r), 0.96)->imageByCompositingOverImage(scan);
  // A limit is needed, as a search without options returns a single rectangle. 9 is more than the
  // three prints, so that surplus results would show up in the count.
  const Rectangles found = rectanglesIn(onGray(scan, {0, 0, 640, 480}), {{VLDetectorMaxFeatureCount, 9}});
  ASSERT_EQ(found.size(), std::size(prints));
  for (const LXRect& r : prints)
    EXPECT_TRUE(std::ranges::any_of(found, [&](const auto& f) { return errorOf(*f, cornersOf(r)) < 2; })) << r.x;
}

TEST(Rectangles, CountSizeAndAspectRatioSelect) {
  // The sheets are sorted by falling area. Their sides have the ratios 2, 1 and 0.7 in one
  // direction or the other. The shorter sides are 200, 210 and 105 pixels: 0.4 of the image's
  // height of 480 is 192, which only the first two exceed, and 0.9 of it is more than any of them.
  const LXRect sheets[] = {{30, 40, 200, 400}, {280, 230, 210, 210}, {300, 50, 150, 105}};
  Ref<VLImage> image = VLImage::emptyImage();
  for (const LXRect& r : sheets) image = sheet(cornersOf(r), 0.96)->imageByCompositingOverImage(image);
  // Positions count from the extent's origin.
  image = onGray(image, image->extent())->imageByApplyingTransform(LXAffineTransformMakeTranslation(100, -50));

  const struct {
    Ref<BWDictionary> ofDetector, ofSearch;
    // Indices into `sheets`, in the order in which the results must come. Options of the search
    // win over those of the detector, but the last case shows that an aspect ratio given to the
    // detector doesn't select: sheet 0 is still returned, not sheet 2.
    std::vector<size_t> expected;
  } cases[] = {
      {nullptr, nullptr, {0}},
      {{{VLDetectorMaxFeatureCount, 9}}, nullptr, {0, 1, 2}},
      {{{VLDetectorMaxFeatureCount, 9}}, {{VLDetectorAccuracy, VLDetectorAccuracyLow}}, {0, 1, 2}},
      {{{VLDetectorMaxFeatureCount, 9}}, {{VLDetectorMaxFeatureCount, 2}}, {0, 1}},
      {{{VLDetectorMaxFeatureCount, 9}, {VLDetectorMinFeatureSize, 0.4}}, nullptr, {0, 1}},
      {{{VLDetectorMaxFeatureCount, 9}, {VLDetectorMinFeatureSize, 0.4}}, {{VLDetectorMinFeatureSize, 0.9}}, {}},
      {{{VLDetectorMaxFeatureCount, 9}}, {{VLDetectorAspectRatio, 1}}, {1}},
      {{{VLDetectorMaxFeatureCount, 9}}, {{VLDetectorAspectRatio, 2}}, {0}},
      {{{VLDetectorMaxFeatureCount, 9}}, {{VLDetectorAspectRatio, 0.7}}, {2}},
      {{{VLDetectorAspectRatio, 0.7}}, nullptr, {0}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.ofDetector->description() + c.ofSearch->description());
    const Rectangles found = rectanglesIn(image, c.ofDetector, c.ofSearch);
    ASSERT_EQ(found.size(), c.expected.size());
    for (size_t i = 0; i < found.size(); i++) {
      // The truth is not moved along with the image, so results that included the shift by (100,
      // -50) would fail.
      const LXRect& truth = sheets[c.expected[i]];
      EXPECT_LT(errorOf(*found[i], cornersOf(truth)), 0.5);
      EXPECT_NEAR(found[i]->bounds().y, truth.y, 0.5);
      EXPECT_NEAR(found[i]->bounds().width, truth.width, 1);
    }
  }
}

TEST(Rectangles, PerspectiveIsToleratedButNotEveryShape) {
  const auto count = [](const Corners& c) { return rectanglesIn(onGray(sheet(c, 0.96), {0, 0, 640, 480})).size(); };
  // Only the left side leans here, as on a sheet seen at an angle. In the next shape both sides
  // lean the same way, by 120 pixels over a height of 320, and nothing may be found.
  EXPECT_EQ(count({{{240, 400}, {450, 400}, {450, 80}, {120, 80}}}), 1u);
  EXPECT_EQ(count({{{240, 400}, {570, 400}, {450, 80}, {120, 80}}}), 0u);
  // The first test composites its sheets over this photo and relies on it having no rectangle of
  // its own.
  EXPECT_TRUE(rectanglesIn(showcase::photo()).empty());
}

TEST(Rectangles, NoImageGivesNoneAndAnInfiniteOneIsReported) {
  const auto detector = VLDetector::detectorOfType(VLDetectorTypeRectangle);
  EXPECT_FALSE(detector->featuresInImage(nullptr));
  // The color image has no bounds. The search must log exactly this message, and the call must
  // return normally.
  EXPECT_EQ(reportedBy([&] { detector->featuresInImage(VLImage::redImage()); }),
            "api: Cannot find features in an infinite image.\n");
}

}  // namespace
