// Erosions, dilations and the filters that combine them, compared with a search of the neighbouring pixels.
#include "blur-picture.h"

namespace VL {
namespace {
using namespace blurs;

using Shape = std::function<bool(int dx, int dy)>;
// With r = 2 the offset (1, 1) belongs to the disc, since 2 <= 4, but (2, 1) does not, since 5 >
// 4.
Shape disc(int r) {
  return [=](int dx, int dy) { return dx * dx + dy * dy <= r * r; };
}

// Searches the square of the given reach and skips offsets outside the shape, so the reach must
// cover the whole shape. The colours and the shape are copied into the result, which lets calls be
// nested, as an erosion inside a dilation.
Colors extreme(const Colors& colors, bool least, int reach, const Shape& shape) {
  return [=](int x, int y) {
    // The search starts from the pixel itself, which therefore counts even if the shape leaves out
    // its centre.
    vec4 found = colors(x, y);
    for (int dy = -reach; dy <= reach; dy++)
      for (int dx = -reach; dx <= reach; dx++) {
        if (!shape(dx, dy)) continue;
        const vec4 c = colors(x + dx, y + dy);
        // Each channel is compared on its own, alpha included, so the result can combine channels
        // of different pixels.
        for (const auto k : {&vec4::x, &vec4::y, &vec4::z, &vec4::w})
          found.*k = least ? std::min(found.*k, c.*k) : std::max(found.*k, c.*k);
      }
    return found;
  };
}
Colors eroded(const Colors& colors, int r) { return extreme(colors, true, r, disc(r)); }
Colors dilated(const Colors& colors, int r) { return extreme(colors, false, r, disc(r)); }

TEST(Morphology, SearchesSmallDiscs) {
  for (const int r : {1, 2, 4}) {
    SCOPED_TRACE(r);
    // The fraction of a radius is dropped: 1.9 must give the same as a disc of 1.
    expectPicture(filtered("VLMorphologyMinimum", {{"inputRadius", r + 0.9}}), kRect, eroded(colorAt, r));
    expectPicture(filtered("VLMorphologyMaximum", {{"inputRadius", r}}), kRect, dilated(colorAt, r));
    // A negative radius makes this filter dilate.
    expectPicture(filtered("VLCheapMorphology", {{"inputRadius", -r}}), kRect, dilated(colorAt, r));
  }
}

TEST(Morphology, LargeDiscsAreNearlyRoundWithoutGaps) {
  // The inverse of the point of light: one black pixel in a white surrounding, for the erosion to
  // widen.
  const auto hole =
      picture(1, 1, [](int, int) { return vec4{0, 0, 0, 1}; })->imageByCompositingOverImage(VLImage::whiteImage());
  // The second number is the exact count of lit pixels. Large discs are only approximated: a
  // radius of 200 lights 108101 pixels, where a true circle has an area of about 125,664.
  for (const auto& [r, pixels] :
       {std::pair(5, 101), {13, 489}, {25, 1737}, {30, 2557}, {40, 4313}, {50, 7069}, {200, 108101}}) {
    SCOPED_TRACE(r);
    // A negative inset enlarges the rectangle, so r = 5 reaches a square of 11 pixels. The two
    // further pixels on each side reveal light outside that square.
    const LXRect reached = LXRectInset({0, 0, 1, 1}, -r, -r), seen = LXRectInset(reached, -2, -2);
    const auto spot = pointOfLight()->imageByApplyingFilter("VLMorphologyMaximum", {{"inputRadius", r}});
    EXPECT_EQ(spot->extent(), reached);
    const Picture light = rendered(spot, seen),
                  dark = rendered(hole->imageByApplyingFilter("VLMorphologyMinimum", {{"inputRadius", r}}), seen);
    int lit = 0, gaps = 0, different = 0;
    for (int y = -r - 2; y <= r + 2; y++)
      for (int x = -r - 2; x <= r + 2; x++) {
        const float inside = light.at(x, y).x;
        lit += inside == 1;
        // A gap is a pixel closer than 0.8 r to the centre that isn't fully lit. Nearer the rim,
        // dark pixels are accepted, because the shape isn't an exact circle.
        gaps += inside != 1 && std::hypot(x, y) < 0.8 * r;
        // Eroding the hole must give the exact inverse of dilating the point, so both filters have
        // to use the same shape.
        different += dark.at(x, y).x != 1 - inside;
      }
    EXPECT_EQ(lit, pixels);
    EXPECT_EQ(gaps, 0);
    EXPECT_EQ(different, 0);
  }
}

// Only the image's own pixels count, however far the disc reaches beyond them.
TEST(Morphology, DiscsWiderThanTheImageShowItsEdges) {
  constexpr int kLight = 1700;
  const auto line = picture(1800, 2, [](int x, int) { return x == kLight ? vec4{1, 1, 1, 1} : vec4{0, 0, 0, 1}; });
  for (const int r : {700, 1600}) {
    SCOPED_TRACE(r);
    const Picture edges = rendered(
        Renderer::GPU, line->imageByApplyingFilter("VLMorphologyGradient", {{"inputRadius", r}}), {0, 0, 1800, 2});
    // The gradient is half of the maximum minus the minimum, so it is 0.5 where the disc reaches
    // the white column and 0 where it doesn't. With r = 1600 the pixels read are near x = 132,
    // just within reach, and x = 84, just beyond it.
    for (const auto& [distance, level] : {std::pair(0.0, 0.5f), {0.98, 0.5f}, {1.01, 0.f}})
      EXPECT_EQ(edges.at(kLight - static_cast<int>(distance * r), 1).x, level) << distance;
  }
  // Between opposite corners, in the direction in which a disc reaches least.
  const auto corner = picture(100, 41, [](int x, int y) { return x + y == 0 ? vec4{1, 1, 1, 1} : vec4{0, 0, 0, 1}; });
  // Only the pixel at (0, 0) is white. The opposite corner is about 107 pixels away, far less than
  // the radius of 500, so it must still find the light.
  const auto edges = corner->imageByApplyingFilter("VLMorphologyGradient", {{"inputRadius", 500}});
  EXPECT_EQ(rendered(Renderer::GPU, edges, {99, 40, 1, 1}).at(99, 40).x, 0.5f);
}

TEST(Morphology, SearchesRectangles) {
  // The last two numbers are how far the rectangle reaches to either side of a pixel: a width of
  // 13 reaches 6, since 2 × 6 + 1 = 13. The even width 4 reaches 2 and so covers five pixels.
  const struct {
    double width, height;
    int dx, dy;
  } cases[] = {{4, 2, 2, 0}, {3, 9, 1, 4}, {13, 2.5, 6, 1}, {1, 17, 0, 8}, {49, 1, 24, 0}, {23, 15, 11, 7}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.width);
    const Ref<BWDictionary> size{{"inputWidth", c.width}, {"inputHeight", c.height}};
    // Holds a reference to the current case, so it must not be used after this pass of the loop.
    const Shape shape = [&](int dx, int dy) { return std::abs(dx) <= c.dx && std::abs(dy) <= c.dy; };
    for (const bool least : {true, false}) {
      const auto image = filtered(least ? "VLMorphologyRectangleMinimum" : "VLMorphologyRectangleMaximum", size);
      // A minimum shrinks the extent by the reach on each side, because transparent surroundings
      // win there, and a maximum enlarges it by as much.
      EXPECT_EQ(image->extent(), LXRectInset({0, 0, kWidth, kHeight}, least ? c.dx : -c.dx, least ? c.dy : -c.dy));
      expectPicture(image, {-15, -10, 100, 35}, extreme(colorAt, least, std::max(c.dx, c.dy), shape));
    }
  }
}

TEST(Morphology, CombinesErosionAndDilation) {
  // The border of the image doesn't count as an edge.
  const LXRect all{0, 0, kWidth, kHeight};
  // The expected values come from endlessColorAt instead of colorAt, because the discs of pixels
  // near the border read beyond it.
  const Colors least = eroded(endlessColorAt, 2), most = dilated(endlessColorAt, 2);
  // Differences of colours would also cancel alpha. The gradient therefore takes the alpha of the
  // dilation, and the Laplacian that of the source.
  const auto withAlpha = [](vec4 c, float a) { return vec4{c.x, c.y, c.z, a}; };
  // For a radius of 2 the first step uses a disc of 1 and the second a disc of 2, so the two steps
  // don't have equal sizes.
  const Colors opened = dilated(eroded(endlessColorAt, 1), 2), closed = eroded(dilated(endlessColorAt, 1), 2);
  // Where the largest value is 0.9, the least 0.3 and the pixel itself 0.5, the gradient is 0.3
  // and the Laplacian 0.6 - 0.5 = 0.1.
  const struct {
    const char* name;
    Ref<BWDictionary> inputs;
    Colors expected;
  } cases[] = {
      {"VLMorphologyGradient",
       {{"inputRadius", 2}},
       [&](int x, int y) { return withAlpha((most(x, y) - least(x, y)) * 0.5f, most(x, y).w); }},
      {"VLMorphologyLaplacian",
       {{"inputRadius", 2}},
       [&](int x, int y) { return withAlpha((most(x, y) + least(x, y)) * 0.5f - colorAt(x, y), colorAt(x, y).w); }},
      {"VLPseudoMedian",
       {{"inputRadius", 2}, {"inputWeights", 0.25}},
       [&](int x, int y) { return opened(x, y) * 0.75f + closed(x, y) * 0.25f; }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const auto image = filtered(c.name, c.inputs);
    EXPECT_EQ(image->extent(), all);
    expectPicture(image, all, c.expected);
  }
  // The weight blends from the opened picture at 0 to the closed one at 1.
  expectPicture(filtered("VLPseudoMedian", {{"inputRadius", 2}, {"inputWeights", 0}}), all, opened);
  expectPicture(filtered("VLPseudoMedian", {{"inputRadius", 2}, {"inputWeights", 1}}), all, closed);
}

// Wide-gamut colours have components below 0, less than the transparent surroundings. These must stay transparent.
TEST(Morphology, OfWideGamutColorsEndsWithTheImage) {
  const vec4 green{-0.25f, 0.5f, -0.125f, 1};
  // The first eight rows are scaled as a whole, alpha included, so they are a softer version of
  // the same colour.
  const auto softRowsOf = [&](double least) {
    return [=](int x, int y) { return x < 0 || x >= 12 || y < 0 || y >= 20 ? vec4{} : green * (y < 8 ? least : 1); };
  };
  const struct {
    const char* name;
    Ref<BWDictionary> inputs;
  } cases[] = {{"VLMorphologyMinimum", {{"inputRadius", 2}}},
               {"VLMorphologyRectangleMinimum", {{"inputWidth", 5}, {"inputHeight", 5}}}};
  for (const auto& c : cases)
    for (const float least : {0.01f, 0.5f, 1.f}) {
      SCOPED_TRACE(c.name);
      const auto image = picture(12, 20, softRowsOf(least))->imageByApplyingFilter(c.name, c.inputs);
      // Two pixels vanish at each side, and the soft rows spread by two, up to y = 9. Each pixel
      // stays a multiple of the same green: a minimum of each channel alone would bring the red of
      // -0.25 from the full rows into the soft ones, where 0.01 × -0.25 = -0.0025 is expected.
      expectPicture(image, {-4, -4, 20, 28}, [&](int x, int y) {
        return x < 2 || x >= 10 || y < 2 || y >= 18 ? vec4{} : green * (y < 10 ? least : 1);
      });
    }
}

TEST(Morphology, HandlesUselessSizes) {
  const auto image = picture(3, 9, colorAt);
  // A radius that comes to nothing, is negative where only a size makes sense, or is NaN must
  // leave the image as it was.
  for (const auto& [name, radius] : {std::pair("VLCheapMorphology", -0.5),
                                     {"VLCheapMorphology", NAN},
                                     {"VLMorphologyMinimum", -3},
                                     {"VLMorphologyMaximum", -3},
                                     {"VLPseudoMedian", 0}})
    EXPECT_EQ(image->imageByApplyingFilter(name, {{"inputRadius", radius}}), image) << name;
  // Both sides are less than 3 pixels here, and the image comes back unchanged.
  EXPECT_EQ(image->imageByApplyingFilter("VLMorphologyRectangleMinimum", {{"inputWidth", 2.9}, {"inputHeight", 2}}),
            image);
  // Without sizes the result for this 3 × 9 image is empty, whereas the gradient of an empty image
  // is null.
  EXPECT_EQ(image->imageByApplyingFilter("VLMorphologyRectangleMinimum"), VLImage::emptyImage());
  EXPECT_FALSE(VLImage::emptyImage()->imageByApplyingFilter("VLMorphologyGradient"));
  // A huge radius is limited to 2048, which keeps the extent finite.
  EXPECT_EQ(image->imageByApplyingFilter("VLMorphologyMaximum", {{"inputRadius", 1e30}})->extent().x, -2048);
}

}  // namespace
}  // namespace VL
