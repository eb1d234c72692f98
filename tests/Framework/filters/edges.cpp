// Gradients and edge detectors, compared with their formulas in doubles, and on images whose edges are known.
#include <algorithm>
#include <array>

#include "filters/filter-kit.h"
#include "support/pictures.h"

namespace VL {
namespace {

// Compares gradient and edge filters with direct sums over neighbouring pixels, and the Canny
// detector with shapes whose outline is known. The formulas read a noise picture through clamped
// coordinates, so that its border makes no edge of its own. The Canny tests use soft and hard
// steps and count or locate the white pixels, including how far weak edges are followed.
constexpr int kWidth = 40, kHeight = 30;
// The margin of 3 pixels shows whether a filter writes outside the picture.
constexpr LXRect kAll{0, 0, kWidth, kHeight}, kAround{-3, -3, kWidth + 6, kHeight + 6};
bool inside(int x, int y) { return x >= 0 && y >= 0 && x < kWidth && y < kHeight; }

// Every channel is the strongest somewhere. Half floats hold all of these values exactly.
vec4 noiseAt(int x, int y) {
  const auto value = [&](int k) {
    return float((x * x * (7 + k) + y * y * (31 - k) + x * y * k + 13 * k) % 251) / 256;
  };
  return {value(1), value(2), value(4), value(9)};
}
vec4 gray(float v) { return {v, v, v, 1}; }

TEST(Gradients, AreThoseOfTheStrongestChannel) {
  // The weights to the right of a pixel, one and two columns away, by their distance from its row.
  const struct {
    const char* name;
    // Entries that aren't given are 0, so the Sobel stencil has no second column.
    double weights[2][3];
  } stencils[] = {{"VLSobelGradients", {{2, 1}}}, {"VLGaborGradients", {{0.5447, 0.1764, 0.009}, {0.0445, 0.018}}}};
  for (const auto& stencil : stencils) {
    SCOPED_TRACE(stencil.name);
    const auto expected = [&](int x, int y) {
      if (!inside(x, y)) return vec4{};
      // A pixel without a gradient is opaque, unlike one outside the picture.
      vec4 best{0, 0, 0, 1};
      for (float vec4::* channel : {&vec4::x, &vec4::y, &vec4::z, &vec4::w}) {
        const auto at = [&](int dx, int dy) -> double {
          return noiseAt(std::clamp(x + dx, 0, kWidth - 1), std::clamp(y + dy, 0, kHeight - 1)).*channel;
        };
        double gx = 0, gy = 0;
        for (int along = 1; along <= 2; along++)
          for (int aside = -2; aside <= 2; aside++) {
            // The same weights serve both directions: along runs across the edge and aside
            // parallel to it, and swapping them turns the x gradient into the y gradient.
            const double weight = stencil.weights[along - 1][std::abs(aside)];
            gx += weight * (at(along, aside) - at(-along, aside)),
                gy += weight * (at(aside, along) - at(aside, -along));
          }
        // Compares squared lengths, and gx and gy stay together from one channel. If two are
        // equally strong, the earlier one wins.
        if (gx * gx + gy * gy > best.x * best.x + best.y * best.y) best = {float(gx), float(gy), 0, 1};
      }
      return best;
    };
    expectPicture(picture(kWidth, kHeight, noiseAt)->imageByApplyingFilter(stencil.name), kAround, expected);
  }
}

TEST(Edges, AreSquaredDiagonalDifferences) {
  const auto at = [](int x, int y) { return noiseAt(std::clamp(x, 0, kWidth - 1), std::clamp(y, 0, kHeight - 1)); };
  const auto edges = picture(kWidth, kHeight, noiseAt)->imageByApplyingFilter("VLEdges", {{"inputIntensity", 1.5}});
  expectPicture(
      edges, kAround,
      [&](int x, int y) {
        // The two diagonals of a square of 2 x 2 pixels, with this pixel at its upper left.
        const vec4 a = at(x, y) - at(x + 1, y - 1), b = at(x, y - 1) - at(x + 1, y);
        const vec4 sum = (a * a + b * b) * 1.5f;
        // The noise has pixels with an alpha of 0, which must become fully transparent, whatever
        // their neighbours are.
        return inside(x, y) && at(x, y).w > 0 ? vec4{sum.x, sum.y, sum.z, at(x, y).w} : vec4{};
      },
      8.f / 2048);  // the rounding error of half floats at the largest differences
}

TEST(EdgeWork, IsWhiteOnTheBrightSideOfAnEdge) {
  const auto step = picture(120, 80, [](int x, int) { return gray(x < 60 ? 0.2f : 0.7f); });
  // The step lies between columns 59 and 60. The areas checked leave out the columns next to it
  // and those where the white ends, so the exact width of the line stays open.
  const auto work = [&](double radius) { return step->imageByApplyingFilter("VLEdgeWork", {{"inputRadius", radius}}); };
  expectPicture(work(3), {61, 30, 4, 20}, [](int, int) { return gray(1); });
  expectPicture(work(3), {25, 30, 34, 20}, [](int, int) { return vec4{}; });
  expectPicture(work(3), {80, 30, 20, 20}, [](int, int) { return vec4{}; });
  // A negative radius gives even half-transparent gray, on the edge as well.
  expectPicture(work(-1), {50, 30, 20, 20}, [](int, int) { return vec4{0.5, 0.5, 0.5, 0.5}; });
}

TEST(Canny, DrawsOneThinLineAlongAnEdge) {
  // The brightness falls from 0.5 to 0 between distances of 9.5 and 10.5, so the steepest place is
  // at 10.
  const auto disk = picture(kWidth, kHeight, [](int x, int y) {
    return gray(std::clamp(10.5f - std::hypot(float(x - 20), float(y - 15)), 0.f, 1.f) * 0.5f);
  });
  const auto edges = disk->imageByApplyingFilter("VLCannyEdgeDetector");
  EXPECT_EQ(edges->extent(), kAll);
  for (const Renderer renderer : kRenderers) {
    const Picture p = rendered(renderer, edges, kAll);
    int count = 0;
    for (int y = 0; y < kHeight; y++)
      for (int x = 0; x < kWidth; x++) {
        if (p.at(x, y) == gray(0)) continue;
        // Pixels are either black or fully white, with nothing between.
        EXPECT_EQ(p.at(x, y), gray(1));
        EXPECT_NEAR(std::hypot(x - 20, y - 15), 10, 1);
        count++;
      }
    EXPECT_NEAR(count, 66, 12) << nameOf(renderer);  // between the lengths of an 8-connected and a 4-connected circle
  }
}

// In soft images, neighbouring gradients are equal in half floats.
TEST(Canny, DrawsEachEdgeOnceInAnyWorkingFormat) {
  constexpr LXRect kWaves{0, 0, 150, 110};
  const auto waves = picture(150, 110, [](int x, int y) {
    return gray(0.25f + 0.12f * std::sin(x * 0.05f + y * 0.03f) + 0.1f * std::cos(y * 0.08f - x * 0.02f));
  });
  for (const double sigma : {0.0, 1.6, 5.0})
    for (const bool perceptual : {false, true}) {
      const auto edges = waves->imageByApplyingFilter("VLCannyEdgeDetector",
                                                      {{"inputGaussianSigma", sigma}, {"inputPerceptual", perceptual}});
      // Counts the pixels that aren't exactly black, which is the length of the lines if they are
      // thin.
      const auto length = [&](Renderer renderer, PixelFormat working) {
        return double(
            differences(rendered(renderer, edges, kWaves, working), [](int, int) { return gray(0); }, 0).count);
      };
      const double expected = length(Renderer::Software, kVLFormatRGBAf);
      // Ensures that there are lines at all, as a relative tolerance means nothing for an empty
      // picture.
      EXPECT_GT(expected, 200);
      for (const Renderer renderer : kRenderers)
        EXPECT_NEAR(length(renderer, kVLFormatRGBAh), expected, expected * 0.04)
            << nameOf(renderer) << " sigma " << sigma << (perceptual ? " perceptual" : "");
    }
}

// Both pixels beside the step have the same gradient, but only one may be drawn.
TEST(Canny, DrawsAPerfectStepOnce) {
  const auto step = picture(kWidth, kHeight, [](int x, int) { return gray(x >= 20); });
  // Without smoothing the tie remains. The brighter side is drawn.
  const auto edges = step->imageByApplyingFilter("VLCannyEdgeDetector", {{"inputGaussianSigma", 0}});
  expectPicture(edges, kAll, [](int x, int) { return gray(x == 20); });
  // Halving the size averages column 20, which is white, with the black column 21. A line two
  // pixels wide would stay white here.
  expectPicture(edges->imageByApplyingTransform({0.5, 0, 0, 0.5, 0, 0}), {2, 2, 16, 10},
                [](int x, int) { return gray(x == 10 ? 0.5f : 0); });
}

TEST(Canny, ContinuesStrongEdgesIntoWeakOnes) {
  // A step in column 20. Its gradient falls from 2 in row 0 by 1 / 32 a row.
  const auto step = picture(kWidth, kHeight, [](int x, int y) {
    return gray(0.5f + float(std::clamp(x - 20, -1, 1)) * (0.25f - float(y) / 256));
  });
  // Rows from 0 to 4 reach the high threshold of 1.86, since 2 - 4 / 32 = 1.875. A pass adds one
  // row, so 3 passes give 8, until the low threshold of 1.36 stops at row 20. For 0.5 every row
  // qualifies, but 100 passes count as 20 and give 25. Negative passes count as 0, and a low
  // threshold above the high one removes nothing.
  const struct {
    double low;
    int passes, rows;
  } cases[] = {{1.36, 0, 5}, {1.36, -1, 5}, {1.36, 3, 8}, {1.36, 19, 21}, {0.5, 100, 25}, {1.9, 5, 5}};
  for (const auto& c : cases) {
    SCOPED_TRACE(bwFormat("%d passes from %g", c.passes, c.low));
    const auto edges = step->imageByApplyingFilter("VLCannyEdgeDetector", {{"inputGaussianSigma", 0},
                                                                           {"inputThresholdHigh", 1.86},
                                                                           {"inputThresholdLow", c.low},
                                                                           {"inputHysteresisPasses", c.passes}});
    // Column 20 has the full step of both sides in its gradient, while columns 19 and 21 see half
    // of it and are thinned away.
    expectPicture(edges, kAll, [&](int x, int y) { return gray(x == 20 && y < c.rows); });
  }
}

}  // namespace
}  // namespace VL
