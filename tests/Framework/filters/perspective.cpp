// Perspective, lens correction and uneven stretching. The colours of the test images are their own coordinates, so each
// pixel of a result tells where it was read.
#include "Mediary/DepthData.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "filters/geometry/warp-geometry.h"
#include "support/pictures.h"

namespace VL {
namespace {

// Checks image filters that move pixels by comparing renders with the same mapping worked out on
// the CPU. A test usually builds an image whose colours encode positions, applies a filter by
// name, and hands expectToRead a function from result pixel to source position. That function
// renders the result in tiles with the renderers in kRenderers, decodes the colours and counts
// mismatches. Flat or patterned images serve where coverage or averaging matters instead, and some
// tests look only at extents, matrices or pass counts. The floor camera, onFloor and its inverse
// ofFloor, is shared by several perspective tests, so changing its numbers changes their expected
// bounds and horizon.
constexpr LXRect kExtent{-20, 10, 160, 120};
// The middle of kExtent: -20 + 160 / 2 = 60 and 10 + 120 / 2 = 70. Tests that turn the image take
// it as the fixed point, so both constants must change together.
constexpr LXPoint kCenter{60, 70};
// A power of two, so that the division loses nothing in a float for whole coordinates. Positions
// left of zero become negative colours, such as -20 / 256.
constexpr float kScale = 256;

// The intermediate makes sure that a render has no more of the image than the filter asks for.
Ref<VLImage> places(const LXRect& e = kExtent) {
  // The colour grows linearly with the position, so a blend of neighbouring pixels decodes to the
  // position between them. That lets the tests check readings between pixels too.
  const Colors colors = [=](int x, int y) { return vec4{float(e.x + x) / kScale, float(e.y + y) / kScale, 0, 1}; };
  return picture(int(e.width), int(e.height), colors)
      ->imageByApplyingTransform({1, 0, 0, 1, e.x, e.y})
      ->imageByInsertingIntermediate(false);
}
// The colour holds a pixel's low corner, and the half moves it to the centre. The pixel at x = 60
// has red 60 / 256 and decodes to 60.5.
LXPoint placeOf(vec4 c) { return {c.x * kScale + 0.5, c.y * kScale + 0.5}; }

// Checks that each pixel of `rect` was read at the position that `read` returns, or is transparent if that lies outside
// the source. The rectangle is rendered in tiles. Pixels on the source's soft edge don't count.
void expectToRead(const Ref<VLImage>& image, const LXRect& rect, const PointMap& read, const LXRect& source = kExtent,
                  double tolerance = 0.3) {
  // A tile size that doesn't divide the usual rectangles, so tile borders fall at varied places
  // and the last tile of a row is cut by the intersection below. The loops step over whole pixels,
  // so `rect` needs whole coordinates.
  constexpr double kPiece = 47;
  for (const Renderer renderer : kRenderers) {
    int shown = 0, wrong = 0;
    std::string first;
    for (double top = rect.y; top < LXRectGetMaxY(rect); top += kPiece)
      for (double left = rect.x; left < LXRectGetMaxX(rect); left += kPiece) {
        const LXRect piece = LXRectIntersection({left, top, kPiece, kPiece}, rect);
        const Picture p = rendered(renderer, image, piece);
        for (int y = int(top); y < LXRectGetMaxY(piece); y++)
          for (int x = int(left); x < LXRectGetMaxX(piece); x++) {
            // Positions are taken at pixel centres, so `read` gets x + 0.5 and must return source
            // positions in the same convention.
            const LXPoint want = read({x + 0.5, y + 0.5}), got = placeOf(p.at(x, y));
            const auto corners = cornersOf({double(x), double(y), 1, 1});
            // The corners are mapped as well as the centre, because a pixel can have its centre
            // inside the source while part of it hangs over the edge.
            const auto isShown = [&](LXPoint corner) { return LXRectContainsPoint(source, read(corner)); };
            // Only pixels that lie wholly inside, with the centre at least half a source pixel
            // from the edge, must show the exact position and be opaque.
            const bool inside =
                LXRectContainsPoint(LXRectInset(source, 0.5, 0.5), want) && std::ranges::all_of(corners, isShown);
            shown += inside;
            // A pixel that isn't inside passes if it is transparent, or if it touches the source:
            // its centre reads within 0.6 of the source, or one of its corners reads inside. What
            // remains as an error is colour far from the source.
            if (inside ? length(got - want) <= tolerance && p.at(x, y).w > 0.99f
                       : p.at(x, y).w == 0 || LXRectContainsPoint(LXRectInset(source, -0.6, -0.6), want) ||
                             std::ranges::any_of(corners, isShown))
              continue;
            // Only the first mismatch is put into words. The count tells how widespread the error
            // is.
            if (!wrong++) first = bwFormat("(%d, %d) shows %g, %g, not %g, %g", x, y, got.x, got.y, want.x, want.y);
          }
      }
    // Counts the pixels that were expected to show the source, so a wrong `read` function or
    // rectangle can't make the test pass by comparing next to nothing.
    EXPECT_GT(shown, 500);
    EXPECT_EQ(wrong, 0) << nameOf(renderer) << " " << first;
  }
}

// A floor under a pinhole camera. onFloor maps the unit square to the image, and ofFloor maps back. The horizon is at y
// = 140.
LXPoint onFloor(double u, double v) { return {70 + (u - 0.4) * 150 / (1 + v), 140 - 120 / (1 + v)}; }
// Solves onFloor for u and v. At y = 80 the depth is 120 / 60 = 2, so v = 1, the top edge of the
// unit square. Above the horizon the depth is negative and v falls below -1, outside the square.
LXPoint ofFloor(LXPoint p) {
  const double depth = 120 / (140 - p.y);
  return {(p.x - 70) * depth / 150 + 0.4, depth - 1};
}
// Maps the unit square to `r`, so (0, 0) gives its low corner and (1, 1) its high one.
LXPoint within(const LXRect& r, LXPoint unit) { return {r.x + unit.x * r.width, r.y + unit.y * r.height}; }
// A position outside the sources used here. A `read` function returns it where the result must be
// transparent.
constexpr LXPoint kNowhere{1e9, 1e9};

// Samples `at` at the corners of the unit square, u running from left to right and v from bottom
// to top. A mapping given as a function thus yields both the filter's inputs and the expected
// positions.
Ref<BWDictionary> corners(const std::function<LXPoint(double, double)>& at) {
  return {{"inputBottomLeft", vec(at(0, 0))},
          {"inputBottomRight", vec(at(1, 0))},
          {"inputTopRight", vec(at(1, 1))},
          {"inputTopLeft", vec(at(0, 1))}};
}
// Sets the key in the dictionary that it was given and returns the same one, so a caller that
// keeps its reference sees the new key too.
Ref<BWDictionary> with(Ref<BWDictionary> inputs, const char* key, Any value) {
  inputs->set(key, std::move(value));
  return inputs;
}

TEST(PerspectiveFilters, MapARectangleToFourCorners) {
  // onFloor puts the corners at (10, 20), (160, 20), (115, 80) and (40, 80), whose bounds are
  // kBounds. kShown adds ten pixels on each side, to check that nothing is drawn there.
  constexpr LXRect kBounds{10, 20, 150, 60}, kShown{0, 10, 170, 80}, kPart{0, 30, 100, 50};
  const auto whole = places()->imageByApplyingFilter("VLPerspectiveTransform", corners(onFloor));
  EXPECT_EQ(whole->extent(), kBounds);
  expectToRead(whole, kBounds, [](LXPoint p) { return within(kExtent, ofFloor(p)); });

  // The area around the part is visible too, but only within the bounds of the corners, even if a filter reads beyond
  // them.
  const auto part = places()->imageByApplyingFilter("VLPerspectiveTransformWithExtent",
                                                    with(corners(onFloor), "inputExtent", VLVector::box(kPart)));
  // The single pixel at y = 200 lies outside kShown and so doesn't show up in the comparison. It
  // only makes the composite larger than the part.
  expectToRead(part->imageByCompositingOverImage(places({0, 200, 1, 1})), kShown,
               [&](LXPoint p) { return LXRectContainsPoint(kBounds, p) ? within(kPart, ofFloor(p)) : kNowhere; });
  // There are no default corners here: without them the result is null. VLPerspectiveCorrection
  // differs, see ACorrectionGuessesItsSize.
  EXPECT_FALSE(VLImage::redImage()->imageByApplyingFilter("VLPerspectiveTransform"));
}

// A transformed image of any scale may end between pixels, like a rotated one. The alpha of an edge pixel is the area
// that the image covers.
TEST(PerspectiveFilters, AntialiasTheirEdges) {
  // The result is 90 by 60, so these sides cover a strong enlargement, a moderate one, and a
  // reduction by 10 and 15.
  for (const int side : {3, 40, 900}) {
    const auto card = VLImage::redImage()->imageByCroppingToRect({7, -5, double(side), double(side)});
    // The edges lie on whole pixels, so no pixel may be partly covered, and the surrounding two
    // pixels must stay empty.
    const auto upright = corners([](double u, double v) { return LXPoint{10 + 90 * u, 20 + 60 * v}; });
    expectPicture(card->imageByApplyingFilter("VLPerspectiveTransform", upright), {8, 18, 94, 64},
                  [](int x, int y) { return x >= 10 && x < 100 && y >= 20 && y < 80 ? vec4{1, 0, 0, 1} : vec4{}; });
    // The left edge leans by 9 pixels over the height of 60, and the bottom edge lies a quarter
    // into row 20.
    const auto leaning = corners([](double u, double v) { return LXPoint{10 + 90 * u + 9 * v, 20.25 + 60 * v}; });
    for (const Renderer renderer : kRenderers) {
      const Picture p =
          rendered(renderer, card->imageByApplyingFilter("VLPerspectiveTransform", leaning), {0, 18, 120, 66});
      for (int y = 21; y < 80; y++) {
        // Where the left edge crosses the middle of the row. In row 49 that is 10 + 9 * 29.25 / 60
        // = 14.39, so the alphas of the columns up to 50 must add up to 35.61. The sum checks the
        // covered area without fixing how it is shared among the edge pixels.
        const double from = 10 + 9 * (y + 0.5 - 20.25) / 60;
        double shown = 0;
        for (int x = 0; x < 50; x++) shown += p.at(x, y).w;
        EXPECT_NEAR(shown, 50 - from, 0.05) << side << " " << y;
      }
      // Row 20 is covered from 20.25 upwards, which leaves three quarters of the pixel.
      EXPECT_NEAR(p.at(50, 20).w, 0.75, 0.01) << side;
    }
  }
}

// With nearest sampling, as for label images, each pixel shows one source pixel or nothing, also at the edges.
TEST(PerspectiveFilters, DontMixLabels) {
  const auto land = VLImage::whiteImage()->imageByCroppingToRect({7, -5, 90, 70});
  // Builds a new dictionary on each call, because `with` changes the one that it gets. The
  // fractional corners make edges cross pixels at many different offsets.
  const auto leaning = [] {
    return corners([](double u, double v) { return LXPoint{8.3 + 80 * u + 9 * v, 6.1 + (50 + 9 * u) * v}; });
  };
  const struct {
    const char* name;
    Ref<BWDictionary> inputs;
  } filters[] = {{"VLPerspectiveTransform", leaning()},
                 {"VLPerspectiveTransformWithExtent", with(leaning(), "inputExtent", VLVector::box({7, -5, 90, 70}))},
                 {"VLPerspectiveCorrection",
                  with(corners([](double u, double v) { return LXPoint{20 + 50 * u + 5 * v, 4 + (40 + 9 * u) * v}; }),
                       "inputCrop", false)},
                 {"VLPerspectiveRotate", {{"inputPitch", 0.2}, {"inputRoll", 0.1}}},
                 {"VLKeystoneCorrectionCombined", leaning()}};
  for (const auto& [name, inputs] : filters) {
    const auto soft = land->imageByApplyingFilter(name, inputs),
               labels = land->imageBySamplingNearest()->imageByApplyingFilter(name, inputs);
    // Two more pixels on each side, so that a label drawn just outside the soft edge is found as
    // well.
    const LXRect all = LXRectInset(LXRectIntegral(soft->extent()), -2, -2);
    for (const Renderer renderer : kRenderers) {
      const Picture covered = rendered(renderer, soft, all), shown = rendered(renderer, labels, all);
      // The smooth version tells how much of each pixel is covered, and the label version must
      // show the full colour exactly where that rounds to one. The tolerance is 0, so a blended
      // value fails.
      const Differences d =
          differences(shown, [&](int x, int y) { return vec4{1, 1, 1, 1} * std::round(covered.at(x, y).w); }, 0);
      EXPECT_EQ(d.count, 0) << name << " " << nameOf(renderer) << " " << d.first;
    }
  }
}

// A poster on a distant wall: a fine pattern turns gray everywhere. Labels, which use nearest sampling, aren't
// averaged.
TEST(PerspectiveFilters, AverageAllThatASmallPixelCovers) {
  // A checkerboard of single pixels, whose mean is 0.5. The wall is about 90 wide for 801 columns,
  // so a pixel covers roughly nine of them, and sampling too few would leave visible patterns.
  const Colors fine = [](int x, int y) {
    const float light = float((x + y) & 1);
    return vec4{light, light, light, 1};
  };
  const auto print = picture(801, 603, fine);
  const auto wall = corners([](double u, double v) { return LXPoint{3 + 90 * u + 4 * v, 5 + (60 + 9 * u) * v}; });
  const auto shown = [&](const Ref<VLImage>& image, Renderer renderer) {
    // Moves the image away from the origin, so that a filter that forgets the extent's origin is
    // noticed. The rendered rectangle lies wholly within the wall, away from its soft edges.
    const auto moved = image->imageByApplyingTransform({1, 0, 0, 1, -37, 11});
    return rendered(renderer, moved->imageByApplyingFilter("VLPerspectiveTransform", wall), {10, 8, 80, 54});
  };
  for (const Renderer renderer : kRenderers) {
    const Picture grays = shown(print, renderer), labels = shown(print->imageBySamplingNearest(), renderer);
    for (int y = 8; y < 62; y++)
      for (int x = 10; x < 90; x++) {
        ASSERT_NEAR(grays.at(x, y).x, 0.5, 0.01) << nameOf(renderer) << " " << x << " " << y;
        // Nearest sampling picks one source pixel, so the value must be exactly 0 or 1.
        ASSERT_EQ(labels.at(x, y).x, std::round(labels.at(x, y).x)) << nameOf(renderer) << " " << x << " " << y;
      }
  }
}

// The horizon passes outside this card, but within its bounding box.
TEST(PerspectiveFilters, ReduceAPlainCardWhoseHorizonIsNear) {
  const auto card = VLImage::whiteImage()->imageByCroppingToRect({0, 0, 300, 210});
  const Ref<BWDictionary> leaning = {{"inputBottomLeft", LXPoint{40, 102}},
                                     {"inputBottomRight", LXPoint{87, 104}},
                                     {"inputTopRight", LXPoint{67, 135}},
                                     {"inputTopLeft", LXPoint{37, 148}}};
  for (const Renderer renderer : kRenderers) {
    const Picture p =
        rendered(renderer, card->imageByApplyingFilter("VLPerspectiveTransform", leaning), {36, 100, 52, 50});
    EXPECT_NEAR(p.at(55, 120).x, 1, 1e-3) << nameOf(renderer);
    // This pixel is in the top right of the card's bounding box but outside its right edge, so it
    // must stay empty even though the horizon is near.
    EXPECT_EQ(p.at(85, 145).w, 0) << nameOf(renderer);
  }
}

// Near the camera, each pixel shows a single position of the tile.
TEST(PerspectiveFilters, TileAFloor) {
  constexpr LXRect kTile{-20, 10, 16, 12};
  const auto floor = places(kTile)->imageByApplyingFilter("VLPerspectiveTile", corners(onFloor));
  // The floor repeats without end, so callers have to choose the rectangle to render.
  EXPECT_TRUE(LXRectIsInfinite(floor->extent()));
  // The rectangle stops at y = 80, well below the horizon, where the small tile is still enlarged.
  expectToRead(
      floor, {-80, -20, 280, 100},
      [&](LXPoint p) {
        const LXPoint unit = ofFloor(p);
        // Subtracting the floor brings any position into the unit square, also negative ones:
        // (1.25, -0.5) becomes (0.25, 0.5). The result always lies within the tile, so
        // expectToRead skips the pixels near the seams instead of expecting them to be
        // transparent.
        return within(kTile, unit - LXPoint{std::floor(unit.x), std::floor(unit.y)});
      },
      kTile, 0.5);
}

// The farther away, the more of the tile a pixel covers and averages. Fine patterns turn gray, and at the horizon the
// whole tile is averaged. Labels, which use nearest sampling, aren't averaged.
TEST(PerspectiveFilters, ShowAveragesOfADistantFloor) {
  const Colors fine = [](int x, int y) { return (x + y) & 1 ? vec4{1, 1, 1, 1} : vec4{}; };
  // The left half has half the alpha and half the colour, so the average has to weigh transparent
  // parts correctly.
  const Colors slope = [](int x, int y) { return vec4{float(x) / 300, float(y) / 200, 0, 1} * (x < 150 ? 0.5f : 1); };
  const auto floorOf = [](const Ref<VLImage>& tile) {
    return tile->imageByApplyingTransform({1, 0, 0, 1, -37, 11})
        ->imageByApplyingFilter("VLPerspectiveTile", corners(onFloor));
  };
  // `from` is the first row in which a pixel must show the mean. The fine pattern in the large
  // tile is already reduced more than twice at y = 40. The slope needs the last row below the
  // horizon, where the depth at y = 139.5 is 240 and a pixel spans 1.6 tiles across and hundreds
  // in depth. A tile of one pixel is its own mean everywhere.
  for (const auto& [width, height, colors, from] : {std::tuple{302, 218, fine, 40},
                                                    {301, 200, slope, 139},
                                                    {2, 3, fine, 139},
                                                    {1, 1, slope, 0},
                                                    {1, 90, fine, 139}}) {
    // The plain average over the tile, computed from the same function that paints it.
    vec4 mean{};
    for (int y = 0; y < height; y++)
      for (int x = 0; x < width; x++) mean = mean + colors(x, y) * (1.f / float(width * height));
    const auto tile = picture(width, height, colors);
    expectPicture(floorOf(tile), {-40, double(from), 200, 140.0 - from}, [&](int, int) { return mean; }, 0.01f);
    // From the horizon at y = 140 upwards there is no floor, so nothing may be drawn.
    expectPicture(floorOf(tile), {-40, 140, 200, 9}, [](int, int) { return vec4{}; });
  }
  for (const Renderer renderer : kRenderers) {
    const Picture labels =
        rendered(renderer, floorOf(picture(302, 218, fine)->imageBySamplingNearest()), {0, 40, 90, 90});
    // The pattern is either opaque or clear, so an alpha between 0 and 1 would mean that labels
    // were averaged.
    for (int y = 40; y < 130; y++)
      for (int x = 0; x < 90; x++) ASSERT_EQ(labels.at(x, y).w, std::round(labels.at(x, y).w)) << x << " " << y;
  }
}

TEST(PerspectiveFilters, ACorrectionUndoesATransform) {
  // Enlarges and shears the floor, so that none of the edges is level or upright and the two sides
  // differ in length.
  const auto slanted = [](double u, double v) {
    const LXPoint p = onFloor(u, v) * 3;
    return LXPoint{p.x - 0.3 * p.y, p.y + 0.2 * p.x};
  };
  const auto back = places()
                        ->imageByApplyingFilter("VLPerspectiveTransform", corners(slanted))
                        ->imageByInsertingIntermediate(false)
                        ->imageByApplyingFilter("VLPerspectiveCorrection", corners(slanted));
  // The bottom edge is twice as long as the top.
  const double left = length(slanted(0, 1) - slanted(0, 0)), right = length(slanted(1, 1) - slanted(1, 0));
  // The expected width is the longer of the bottom and top edges times the ratio of the sides. The
  // height follows the same rule with the roles exchanged: the longer side times 2, the ratio of
  // bottom to top.
  const double width = length(slanted(1, 0) - slanted(0, 0)) * std::max(left / right, right / left);
  const double height = 2 * std::max(left, right);
  EXPECT_EQ(back->extent(), LXRectIntegral({0, 0, width, height}));
  // Checks a square near the origin and, below, one at the far corner, where an error in the
  // guessed size would add up.
  expectToRead(
      back, {8, 8, 140, 140}, [&](LXPoint p) { return within(kExtent, {p.x / width, p.y / height}); }, kExtent, 0.5);
  expectToRead(
      back, LXRectIntegral({width - 150, height - 150, 140, 140}),
      [&](LXPoint p) { return within(kExtent, {p.x / width, p.y / height}); }, kExtent, 0.5);
}

// A page lies on the ground, in an image that shows the ground up to the horizon, and the sky. The ground and the
// region of interest extend to infinity, but near parts must stay sharp.
TEST(PerspectiveFilters, AreExactInFrontOfTheHorizon) {
  // The page has corners (5, 20), (115, 20), (87.5, 60) and (32.5, 60), and the horizon is at y =
  // 100, inside the image, which reaches up to 130.
  const auto onGround = [](double u, double v) { return LXPoint{60 + (u - 0.5) * 110 / (1 + v), 100 - 80 / (1 + v)}; };
  const auto inputs = corners(onGround);
  // Must come before the next statement, which sets inputCrop to false in the same dictionary. The
  // cropped extent is the size of the page, and it scales result pixels back to the unit square.
  const LXRect page = places()->imageByApplyingFilter("VLPerspectiveCorrection", inputs)->extent();
  expectToRead(places()->imageByApplyingFilter("VLPerspectiveCorrection", with(inputs, "inputCrop", false)), page,
               [&](LXPoint p) { return onGround(p.x / page.width, p.y / page.height); });

  // Clamping makes the image endless, so the filters in the loop work on an infinite extent. The
  // rotation and the blurs each ask for their own region around what the perspective needs.
  const auto endless = places()->imageByClampingToExtent();
  for (const auto& floor :
       {endless->imageByApplyingTransform(LXAffineTransformMakeRotation(0.3)),
        endless->imageByApplyingGaussianBlurWithSigma(1), endless->imageByApplyingGaussianBlurWithSigma(3),
        endless->imageByApplyingFilter("VLBoxBlur", {{"inputRadius", 7}}),
        endless->imageByApplyingFilter("VLDiscBlur", {{"inputRadius", 4}})}) {
    const auto ground = floor->imageByApplyingFilter("VLPerspectiveTransformWithExtent",
                                                     with(corners(onGround), "inputExtent", VLVector::box(kExtent)));
    for (const Renderer renderer : kRenderers) {
      const LXRect near{10, 20, 100, 40};
      // Reaches past the horizon at y = 100, while `near` lies wholly below it. The same pixels
      // must come out of both renders, so asking for distant ground as well may not cost sharpness
      // nearby.
      const Picture all = rendered(renderer, ground, {0, 0, 120, 120});
      EXPECT_NEAR(all.at(60, 110).w, 1, 1e-3);
      EXPECT_EQ(
          differences(rendered(renderer, ground, near), [&](int x, int y) { return all.at(x, y); }, 2e-3f).first, "");
    }
  }
}

TEST(PerspectiveFilters, ACorrectionGuessesItsSize) {
  const auto extentWith = [](const Ref<BWDictionary>& inputs) {
    return places()->imageByClampingToExtent()->imageByApplyingFilter("VLPerspectiveCorrection", inputs)->extent();
  };
  // Without inputs the correction falls back to corners of its own, and this size follows from
  // them.
  EXPECT_EQ(extentWith(nullptr), (LXRect{0, 0, 603, 511}));
  // The bottom is 100 long, the top 40 and the sides 58.3. The rule of the previous size test
  // would give 100 by 145.8. The expected size has the same shape at 0.8 of that, so the height is
  // only twice the side, 116.6 rounded up.
  EXPECT_EQ(extentWith(corners([](double u, double v) { return LXPoint{std::lerp(30 * v, 100 - 30 * v, u), 50 * v}; })),
            (LXRect{0, 0, 80, 117}));
  // An upright rectangle needs no correction, so the uncropped result is just the image moved
  // until the rectangle's low corner is at the origin.
  const auto upright = corners([](double u, double v) { return within({10, 20, 100, 50}, {u, v}); });
  EXPECT_EQ(places()->imageByApplyingFilter("VLPerspectiveCorrection", with(upright, "inputCrop", false))->extent(),
            LXRectOffset(kExtent, -10, -20));
}

// The corners may lie anywhere within the image, and may be its own.
TEST(PerspectiveFilters, ACorrectionOfAnOpaqueImageIsOpaque) {
  const LXRect whole{0, 0, 160, 120};
  const auto picture = VLImage::redImage()->imageByCroppingToRect(whole);
  for (const double inset : {0.0, 7.3, 20.0}) {
    // The offset bends the rectangle into a general quadrilateral. Its top right corner ends at x
    // = 160 for every inset, exactly on the image's edge. For inset 0 the corners are the image's
    // own.
    const auto page = picture->imageByApplyingFilter("VLPerspectiveCorrection", corners([&](double u, double v) {
                                                       return within(LXRectInset(whole, inset, inset), {u, v}) +
                                                              LXPoint{inset * u * v, -inset * 0.4 * u};
                                                     }));
    // Compares the entire extent, so an outermost pixel that mixes in transparency from beyond the
    // image fails.
    expectPicture(page, page->extent(), [](int, int) { return vec4{1, 0, 0, 1}; });
  }
}

TEST(PerspectiveFilters, CornersWithoutAreaGiveTheEmptyImage) {
  // The first case has three corners in a line.
  for (const LXPoint p : {LXPoint{-7, 20}, onFloor(1, 1), {NAN, 0}, {0, INFINITY}})
    for (const char* name : {"VLPerspectiveTransform", "VLPerspectiveCorrection", "VLPerspectiveTile"}) {
      // The cases after the first are two equal corners, and a coordinate that isn't a number or
      // is infinite. The result is the empty image, not null.
      EXPECT_EQ(places()->imageByApplyingFilter(name, with(corners(onFloor), "inputTopLeft", vec(p))),
                VLImage::emptyImage())
          << name << " " << p.x;
    }
}

TEST(PerspectiveFilters, ShareOnePassWithColorFiltersOnTop) {
  const auto passes = [](const Ref<VLImage>& image) {
    // The bitmap is on the stack, so the lambda must wait for the render to complete before it
    // returns.
    uint32_t pixels[64 * 64];
    const auto destination = VLRenderDestination::withBitmapData(pixels, 64, 64, 64 * 4, ::kVLFormatRGBA8);
    return VLContext::context()->startTaskToRender(image, destination)->waitUntilCompleted()->passCount();
  };
  for (const char* name :
       {"VLPerspectiveTransform", "VLPerspectiveCorrection", "VLPerspectiveTile", "VLKeystoneCorrectionCombined"}) {
    const auto image = testPicture(160, 120)->imageByApplyingFilter(name, corners(onFloor));
    // The sepia filter works on single pixels, so it must be merged into the last pass. The count
    // is compared, not fixed, because the geometry filters may need different numbers of passes.
    EXPECT_EQ(passes(image->imageByApplyingFilter("VLSepiaTone")), passes(image)) << name;
  }
}

// A camera that turns about one axis: angles from the optical axis add up.
TEST(Keystone, TurnsTheCamera) {
  for (const auto [focalLength, angle] : {std::pair{28.0, 0.3}, {8.0, -0.52}}) {  // the second passes the horizon
    // Converts the focal length from millimetres on a 36 by 24 frame to pixels by the ratio of the
    // diagonals. The image's is 200, from 160 and 120, so 28 becomes 129.4.
    const double f = focalLength * 200 / std::hypot(36, 24);
    // Tilts along the first coordinate. The centre keeps its position.
    const auto tilted = [&](LXPoint d) {
      // `seen` is the angle of the result pixel after the turn, and `before` the angle at which
      // the same ray met the original image. For f = 129.4, an angle of 0.3 and d.x = 40 these are
      // 0.554 and 0.254, so the pixel reads 33.6 from the centre.
      const double seen = std::atan(d.x / f + std::tan(angle)), before = seen - angle;
      // Near a quarter turn the tangent grows without bound, and beyond it the ray lies behind the
      // camera, so such pixels count as empty. The other coordinate scales with the ratio of the
      // cosines, since the depth along the ray changes.
      return std::fabs(before) > 1.5 ? kNowhere
                                     : LXPoint{f * std::tan(before), d.y * std::cos(seen) / std::cos(before)};
    };
    // Exchanging the coordinates before and after lets the same formula serve for pitch.
    const auto swapped = [](LXPoint p) { return LXPoint{p.y, p.x}; };
    const auto rotated = [&](const char* key, double by) {
      return places()->imageByApplyingFilter("VLPerspectiveRotate", {{"inputFocalLength", focalLength}, {key, by}});
    };
    SCOPED_TRACE(focalLength);
    constexpr LXRect kShown{-60, -40, 235, 235};
    // Yaw and pitch turn in opposite senses relative to `tilted`, hence the minus sign here but
    // not below.
    expectToRead(rotated("inputYaw", -angle), kShown, [&](LXPoint p) { return kCenter + tilted(p - kCenter); });
    expectToRead(rotated("inputPitch", angle), kShown,
                 [&](LXPoint p) { return kCenter + swapped(tilted(swapped(p - kCenter))); });
    // The extent must stay bounded even for the wide angle, where the image passes the horizon.
    EXPECT_LT(rotated("inputYaw", angle)->extent().width, 5000);
  }
  // A quarter turn about the centre: the pixel at (60, 80) reads (50, 70). The turned image spans
  // 0 to 120 and -10 to 150, and the rectangle adds ten pixels around it.
  expectToRead(places()->imageByApplyingFilter("VLPerspectiveRotate", {{"inputRoll", kPi / 2}}), {-10, -20, 140, 180},
               [](LXPoint p) { return kCenter + LXPoint{kCenter.y - p.y, p.x - kCenter.x}; });
  const auto image = places();
  // With nothing to turn, the filter must return the very same image and not a resampled copy.
  EXPECT_EQ(image->imageByApplyingFilter("VLPerspectiveRotate"), image);
  EXPECT_EQ(image->imageByApplyingFilter("VLKeystoneCorrectionVertical"), image) << "without corners";
}

// If the image of a wide-angle lens is tilted far, some of it lies behind the horizon, or all of it.
TEST(Keystone, ShowsOnlyThePartInFrontOfTheHorizon) {
  // The smallest depth that still counts as visible. Closer to the horizon the division would push
  // points towards infinity and the extent with them.
  constexpr double kLeastDepth = 0.05;
  for (const auto [pitch, yaw] : {std::pair{-0.9, 0.1}, {1.3, 0.4}, {-1.5, -0.5}, {1.8, 0.6}, {3.0, 0.0}}) {
    SCOPED_TRACE(pitch);
    const auto filter = VLFilter::filterWithName(
        "VLPerspectiveRotate",
        {{kVLInputImageKey, places()}, {"inputFocalLength", 9}, {"inputPitch", pitch}, {"inputYaw", yaw}});
    // Nine numbers, row by row, of a matrix for (x, y, 1). The third row gives the depth, by which
    // the other two are divided.
    const auto h = as<VLVector>(filter->valueForKey("outputTransform"));
    Points shown;
    constexpr int kSteps = 600;
    for (int y = 0; y <= kSteps; y++)
      for (int x = 0; x <= kSteps; x++) {
        const LXPoint p = within(kExtent, {double(x) / kSteps, double(y) / kSteps});
        const auto row = [&](size_t i) {
          return h->valueAtIndex(i) * p.x + h->valueAtIndex(i + 1) * p.y + h->valueAtIndex(i + 2);
        };
        // The depth is tested before the division, so points behind the horizon, whose depth is
        // negative, can't land mirrored in the result.
        if (row(6) >= kLeastDepth) shown.push_back(LXPoint{row(0), row(3)} * (1 / row(6)));
      }
    const LXRect extent = filter->outputImage()->extent(), want = boundsOf(shown);
    // If none of the image is in front of the horizon, the extent must be empty, and only then.
    ASSERT_EQ(LXRectIsEmpty(extent), shown.empty());
    // The grid may miss the outermost visible points, whose projections move fast near the least
    // depth. The extent may therefore exceed the sampled bounds by 3% of the longer side plus one
    // pixel, but fall short by no more than one.
    const double near = 0.03 * std::max(want.width, want.height) + 1;
    EXPECT_TRUE(LXRectContainsRect(LXRectInset(extent, -1, -1), want) &&
                LXRectContainsRect(LXRectInset(want, -near, -near), extent))
        << bwFormat("%g %g %g %g", extent.x, extent.y, extent.width, extent.height) << " for "
        << bwFormat("%g %g %g %g", want.x, want.y, want.width, want.height);
  }
}

TEST(Keystone, MakesEdgesParallel) {
  // A rectangle as a camera of 28 millimetres sees it from below and from the side.
  const auto leaning = [](double u, double v) {
    const LXPoint xz = turned({0.7 * u - 0.35, 0}, 0.2), yz = turned({0.5 * v - 0.25, xz.y}, 0.25);
    return kCenter + turned({xz.x, yz.x}, 0.05) * (129.4 / (1 + yz.y));
  };
  const struct {
    const char* name;
    double upright, level;  // the slopes that may be left
  } cases[] = {{"VLKeystoneCorrectionVertical", 1e-5, 1},
               {"VLKeystoneCorrectionHorizontal", 1, 1e-5},
               {"VLKeystoneCorrectionCombined", 0.01, 0.02}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const auto filter = VLFilter::filterWithName(c.name, with(corners(leaning), kVLInputImageKey, places()));
    const auto h = as<VLVector>(filter->valueForKey("outputTransform"));
    const auto moved = [&](double u, double v) {
      const LXPoint p = leaning(u, v);
      const auto row = [&](size_t i) {
        return h->valueAtIndex(i) * p.x + h->valueAtIndex(i + 1) * p.y + h->valueAtIndex(i + 2);
      };
      return LXPoint{row(0), row(3)} * (1 / row(6));
    };
    // The two values pick the left and right edges for `up` and the bottom and top ones for
    // `right`. Because a slope's limit is multiplied by the edge's own length, an edge that points
    // the wrong way fails too, so a mirrored result can't pass.
    for (const double side : {0, 1}) {
      const LXPoint up = moved(side, 1) - moved(side, 0), right = moved(1, side) - moved(0, side);
      EXPECT_LT(std::fabs(up.x), c.upright * up.y);
      EXPECT_LT(std::fabs(right.y), c.level * right.x);
    }
    // Ties the matrix to the pixels: where the matrix puts the top right corner, the rendered
    // image must show the position it came from.
    const LXPoint corner = moved(1, 1);
    const LXRect pixel{std::floor(corner.x), std::floor(corner.y), 1, 1};
    EXPECT_LT(length(placeOf(rendered(filter->outputImage(), pixel).at(int(pixel.x), int(pixel.y))) - leaning(1, 1)),
              1);
    // The rotation filter that a correction offers must describe the same image as the correction
    // itself.
    EXPECT_EQ(as<VLFilter>(filter->valueForKey("outputRotationFilter"))->outputImage()->recipeDigest(),
              filter->outputImage()->recipeDigest());
  }
}

TEST(Straighten, TurnsAndFillsTheExtent) {
  const auto image = places();
  for (const double angle : {0.1, -2.5, kPi, kPi / 2, -kPi / 2 + 0.0005}) {
    SCOPED_TRACE(angle);
    const auto straight = image->imageByApplyingFilter("VLStraightenFilter", {{"inputAngle", angle}});
    EXPECT_EQ(straight->extent(), kExtent);
    // The smallest enlargement that leaves no empty corners.
    const LXPoint along = direction(angle), across = direction(angle + kPi / 2);
    // Each corner is projected onto the turned axes and compared with the half sizes, 80 and 60.
    // The largest ratio is the enlargement. At a quarter turn the half width of 80 falls on the
    // height, so k = 80 / 60 = 1.333.
    double k = 0;
    for (const LXPoint p : cornersOf(kExtent))
      k = std::max({k, std::fabs(dot(p - kCenter, along)) / 80, std::fabs(dot(p - kCenter, across)) / 60});
    expectToRead(straight, kExtent, [&](LXPoint p) {
      return kCenter + LXPoint{dot(p - kCenter, along), dot(p - kCenter, across)} * (1 / k);
    });
  }
  // Whole turns are removed first, and the remaining 0.0005 is small enough to return the image
  // itself. The same small offset from a quarter turn, in the list above, still needs a turn.
  EXPECT_EQ(image->imageByApplyingFilter("VLStraightenFilter", {{"inputAngle", 2 * kPi + 0.0005}}), image);
  EXPECT_EQ(VLImage::emptyImage()->imageByApplyingFilter("VLStraightenFilter", {{"inputAngle", 1}}),
            VLImage::emptyImage());
}

// The first table has a narrow peak, which a region of interest computed from a few points would miss.
Ref<RQCameraCalibrationData> calibration(std::vector<float> table = {0, 0, 0, 0.5f, 0, 0, -0.1f, -0.1f, 0.05f}) {
  return make<RQCameraCalibrationData>(RQCameraCalibrationData::Values{
      {{1, 0, 0, 0, 1, 0, 0, 0, 1}, {320, 240}, {}, {}, {140, 100}, std::move(table), {-0.2f, -0.2f}}});
}

TEST(LensCorrection, MovesPixelsRadiallyByItsTable) {
  const auto corrected = [](const Ref<VLImage>& image, const Ref<RQCameraCalibrationData>& data, bool inverse) {
    return image->imageByApplyingFilter("VLCameraCalibrationLensCorrection", {{"inputRQCameraCalibrationData", data},
                                                                              {"inputUseInverseLookUpTable", inverse}});
  };
  // The calibrated image at half its size, and a part of it at full size.
  for (const auto [extent, center] :
       {std::pair<LXRect, LXPoint>{{0, 0, 160, 120}, {70, 50}}, {{0, 0, 180, 180}, {140, 100}}}) {
    const std::vector<float> table = calibration()->values()[5];
    // The table spans the distance from the centre to the farthest corner of the image, not of a
    // tile. That distance is 114 in the first case.
    const double reach = farthestFrom(center, cornersOf(extent));
    expectToRead(
        corrected(places(extent), calibration(), false), extent,
        [&](LXPoint p) {
          // Nine entries make eight intervals, with linear blending between entries. In the first
          // case entry 3 applies at a distance of 42.8, and its 0.5 makes the pixel read one and a
          // half times as far out.
          const double place = length(p - center) / reach * 8;
          const auto i = size_t(place);
          return p + (p - center) * std::lerp(table[i], table[i + 1], place - double(i));
        },
        extent);
    // Both entries of the inverse table are -0.2, so each position is read at 1 - 0.2 = 0.8 of its
    // distance.
    expectToRead(
        corrected(places(extent), calibration(), true), extent, [&](LXPoint p) { return center + (p - center) * 0.8; },
        extent);
  }
  // A finer table, with more entries than a texture has columns, gives the same result.
  const auto image = places();
  const std::vector<float> table = calibration()->values()[5];
  std::vector<float> fine;
  for (size_t i = 0; i + 1 < table.size(); ++i)
    for (int part = 0; part < 5000; ++part) fine.push_back(std::lerp(table[i], table[i + 1], float(part) / 5000));
  // Each interval contributes its start but not its end, so the last entry has to be added, giving
  // 40001 in all.
  fine.push_back(table.back());
  const LXRect all = image->extent();
  const Picture coarse = rendered(corrected(image, calibration(), false), all);
  expectPicture(corrected(image, calibration(fine), false), all, [&](int x, int y) { return coarse.at(x, y); }, 1e-2f);

  // A table needs two entries to span an interval. With one or none the image comes back
  // unchanged, whereas missing calibration data gives null.
  EXPECT_EQ(corrected(image, calibration({0.5f}), false), image);
  EXPECT_EQ(corrected(image, calibration({}), false), image);
  EXPECT_FALSE(image->imageByApplyingFilter("VLCameraCalibrationLensCorrection"));
}

TEST(LensCorrection, TakesTheCalibrationFromDepthDataIfItHasNone) {
  const auto photoWith = [](const Ref<RQCameraCalibrationData>& data) {
    uint8_t* bytes = nullptr;
    return VLImage::imageWithBitmapData(
        BWData::withLength(16, &bytes), 8, {2, 2}, ::kVLFormatRGBA8,
        BWDictionary::of({{kVLImageRQDepthData, make<RQDepthData>(nullptr, nullptr, data)}}));
  };
  // One filter serves both photos on purpose: the second photo has another calibration, which must
  // not replace the one already taken from the first.
  const auto filter = VLFilter::filterWithName("VLCameraCalibrationLensCorrection");
  const auto first = calibration();
  for (const auto& data : {first, calibration({0, 1})}) {
    filter->setValue(photoWith(data), kVLInputImageKey);
    EXPECT_EQ(filter->valueForKey("inputRQCameraCalibrationData").get(), first.get());
  }
}

TEST(Stretch, MovesRowsAndColumnsInAWave) {
  const auto image = places()->imageByApplyingFilter("VLStretch", {{"inputPoint", vec(40, 80)}});
  // No pixel moves by more than 18, so the extent grows by that much on each side.
  EXPECT_EQ(image->extent(), LXRectInset(kExtent, -18, -18));
  // The wave has its full strength at the centre and fades smoothly to nothing at a distance of
  // 84, beyond which rows and columns stay in place. Its phase is counted from 80 on both axes,
  // although the centre of x is 40.
  const auto wave = [](double d, double center) {
    const double t = std::min(std::fabs(d - center) / 84, 1.0);
    return d - 18 * (1 - t * t * (3 - 2 * t)) * std::sin((d - 80) / 23.4);
  };
  expectToRead(image, image->extent(), [&](LXPoint p) { return LXPoint{wave(p.x, 40), wave(p.y, 80)}; });
}

TEST(StretchCrop, FillsItsSize) {
  // Maps a position on the target's long axis to the image. Both run from -1 to 1.
  const auto eased = [](double t, double factor, double amount) {
    const double slope = factor / (1 + amount * (factor - 1));  // in the middle
    return slope * t / (1 + (slope - 1) * std::fabs(t));
  };
  // `kept` is the part of the image left after cropping. For 240 by 90 the full crop would leave
  // 160 by 60, so an amount of 0.5 leaves a height of 90, and 7 acts like 1.
  const struct {
    double width, height, crop, amount;
    LXSize kept;
  } cases[] = {{240, 90, 0, 0, {160, 120}},       {240, 90, 0.5, 0.25, {160, 90}}, {240, 90, 7, 0, {160, 60}},
               {100, 150, 0.25, 0.5, {140, 120}}, {100, 150, 0, 1, {160, 120}},    {160, 120, 0.5, 0.5, {160, 120}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(bwFormat("%g x %g, %g, %g", c.width, c.height, c.crop, c.amount));
    const auto image = places()->imageByApplyingFilter(
        "VLStretchCrop",
        {{"inputSize", vec(c.width, c.height)}, {"inputCropAmount", c.crop}, {"inputCenterStretchAmount", c.amount}});
    const LXRect target{0, 0, c.width, c.height};
    EXPECT_EQ(image->extent(), target);
    // Above 1 the target is relatively wider than the kept part and x is eased, below 1 it is y.
    // The other axis gets the factor 1, for which `eased` changes nothing.
    const double wider = (c.width / c.height) / (c.kept.width / c.kept.height);
    expectToRead(
        image, target,
        [&](LXPoint p) {
          return kCenter +
                 LXPoint{eased(2 * p.x / c.width - 1, std::max(wider, 1.0), c.amount) * c.kept.width / 2,
                         eased(2 * p.y / c.height - 1, std::max(1 / wider, 1.0), c.amount) * c.kept.height / 2};
        },
        kExtent, 0.5);
    // expectToRead skips edge pixels, so the corner is checked apart, to be sure that the image
    // fills its target.
    EXPECT_NEAR(rendered(image, {0, 0, 1, 1}).at(0, 0).w, 1, 1e-3);
  }
  // A size that is zero, negative or not a number gives the empty image.
  for (const auto& size : {vec(0, 10), vec(10, -1), vec(NAN, 10)})
    EXPECT_EQ(places()->imageByApplyingFilter("VLStretchCrop", {{"inputSize", size}}), VLImage::emptyImage());
}

TEST(NinePart, KeepsTheCornersAndFillsTheMiddle) {
  using Middle = double (*)(double from, double length, double growth);  // `from` is the distance from the low end
  const Middle stretched = [](double d, double length, double growth) { return d * length / (length + growth); };
  const Middle tiled = [](double d, double length, double) { return std::fmod(d, length); };
  // Counts the tiles down from the high end, so the cut tile is at the low end. With a length of
  // 60 and a growth of 75, d = 10 gives 60 - fmod(125, 60) = 55, while `tiled` gives 10.
  const Middle flipped = [](double d, double length, double growth) {
    return length - std::fmod(length + growth - d, length);
  };
  const struct {
    const char* name;
    LXPoint growth;
    Middle x, y;
  } cases[] = {{"VLNinePartStretched", {130, 75}, stretched, stretched},
               {"VLNinePartStretched", {-5, 75}, stretched, stretched},
               {"VLNinePartTiled", {130, 75}, tiled, tiled},
               {"VLNinePartTiled", {130, 75}, tiled, flipped},
               // The enlarged part ends exactly with a tile, counted down from the top.
               {"VLNinePartTiled", {0, 134}, tiled, flipped}};
  for (const auto& c : cases) {
    SCOPED_TRACE(bwFormat("%s by %g, %g", c.name, c.growth.x, c.growth.y));
    // The breakpoints are opposite corners in mixed order: x runs from 110 to 10 and y from 40 to
    // 100. The filter must sort each axis by itself.
    Ref<BWDictionary> inputs{
        {"inputBreakpoint0", vec(110, 40)}, {"inputBreakpoint1", vec(10, 100)}, {"inputGrowAmount", vec(c.growth)}};
    // Only the tiled filter gets this input.
    if (c.x == tiled) inputs->set("inputFlipYTiles", c.y == flipped);
    const auto image = places()->imageByApplyingFilter(c.name, inputs);
    // A negative growth counts as none, so the case with -5 keeps its width.
    const LXPoint growth{std::max(c.growth.x, 0.0), c.growth.y};
    EXPECT_EQ(image->extent(), (LXRect{kExtent.x, kExtent.y, kExtent.width + growth.x, kExtent.height + growth.y}));
    // Below the low breakpoint nothing moves, above the enlarged middle everything is shifted by
    // the growth, and in between `middle` decides, working with distances from the low breakpoint.
    const auto read = [](double d, double low, double high, double by, Middle middle) {
      return d < low ? d : d > high + by ? d - by : low + middle(d - low, high - low, by);
    };
    expectToRead(image, image->extent(), [&](LXPoint p) {
      return LXPoint{read(p.x, 10, 110, growth.x, c.x), read(p.y, 40, 100, growth.y, c.y)};
    });
  }
  // Equal breakpoints repeat one column.
  for (const char* name : {"VLNinePartStretched", "VLNinePartTiled"}) {
    const auto image = places()->imageByApplyingFilter(
        name, {{"inputBreakpoint0", vec(30, 50)}, {"inputBreakpoint1", vec(30, 50)}, {"inputGrowAmount", vec(100, 0)}});
    // Up to x = 30 the image stays, the next 100 pixels read the column at 30, and the rest is
    // shifted: x = 80 reads 30 and x = 150 reads 50. The middle has no length here, so a filter
    // must not divide by it.
    expectToRead(image, {-20, 10, 260, 120},
                 [](LXPoint p) { return LXPoint{std::max(std::min(p.x, 30.0), p.x - 100), p.y}; });
  }
}

}  // namespace
}  // namespace VL
