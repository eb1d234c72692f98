// Histograms and their display, percentiles, and the Hough transform.
#include <algorithm>
#include <numbers>

#include "filters/filter-kit.h"
#include "support/log-capture.h"
#include "support/pixel-rows.h"

namespace VL {
namespace {

// Counts pixel values with the histogram filters and compares the bins with counts made in plain
// loops or known beforehand, then checks a histogram chart, percentiles and a Hough transform.
// Test pictures are chosen so that the right bin of a pixel can be calculated. Histograms come in
// two forms: outputImage is a row of pixels with scaled shares, and outputData holds whole 32-bit
// counts, four to a bin. moved() shifts pictures off the origin, so that mixed-up coordinates
// show.
Ref<VLImage> moved(const Ref<VLImage>& image, double x, double y) {
  return image->imageByApplyingTransform({1, 0, 0, 1, x, y});
}

TEST(Histograms, OfLargeAreasAreCountedInBands) {
  // The upper 150 of 1000 rows are red. Floats need so much memory that a band has 512 rows.
  const auto image =
      picture(1, 1000, [](int, int y) { return vec4{float(y >= 850), 0, 0, 1}; })->imageByClampingToExtent();
  // 512 rows of 2048 pixels with 16 bytes each are 16 MiB. The red rows begin at 850, in the
  // second band, so bin 0 is right only if 512 rows from one band and 338 from the other are
  // added.
  const auto filter = VLFilter::filterWithName(
      "VLAreaHistogram", {{"inputImage", image}, {"inputExtent", vec(-9, 0, 2048, 1000)}, {"inputCount", 300}});
  const auto data = as<BWData>(filter->valueForKey("outputData"));
  ASSERT_EQ(data->length(), 300u * 16);
  const auto* counts = reinterpret_cast<const uint32_t*>(data->bytes());
  EXPECT_EQ(counts[0], 850u * 2048);
  EXPECT_EQ(counts[4 * 299], 150u * 2048);
}

TEST(Histograms, CountMorePixelsThanHalfFloatsCan) {
  const auto image = VLImage::whiteImage()->imageByCroppingToRect({0, 0, 400, 300});
  // Far above 65504, the largest half float. As the scale it turns a share of 1 into the count.
  constexpr float kAll = 400 * 300;
  for (const char* name : {"VLAreaHistogram", "VLAreaLogarithmicHistogram"})
    for (const int bins : {1, 300}) {
      const auto row = image->imageByApplyingFilter(
          name, {{"inputExtent", image->extent()}, {"inputCount", bins}, {"inputScale", kAll}});
      expectRow(row->imageByApplyingFilter("VLAreaMaximum", {{"inputExtent", row->extent()}}),
                {{kAll, kAll, kAll, kAll}}, 1);
    }
}

// With fewer than 256 bins, values are counted as for bytes, so that white lies within the last bin.
TEST(Histograms, HaveBinsOfEqualWidth) {
  constexpr int kSteps = 4096;  // more than half floats tell apart
  const auto value = [](int x) { return (float(x) + 0.5f) / kSteps; };
  // Green lies below 0 and blue above 1, so they must end up in the first and the last bin.
  const auto image = picture(kSteps, 1, [=](int x, int) { return vec4{value(x), value(x) - 1, value(x) + 1, 1}; });
  for (const int bins : {1, 5, 16, 64, 255, 300, 1000, 2048}) {
    SCOPED_TRACE(bins);
    std::vector<vec4> want(bins);
    // With 16 bins this is 15.9375, so 1 falls into bin 15; a factor of 16 would give 16, past the
    // end.
    const double steps = bins < 256 ? bins * 255 / 256.0 : bins;
    for (int x = 0; x < kSteps; x++) want[int(value(x) * steps)].x += 1.f / kSteps;
    want[0].y = want[bins - 1].z = want[bins - 1].w = 1;
    const auto filter = VLFilter::filterWithName(
        "VLAreaHistogram", {{"inputImage", image}, {"inputExtent", vec(0, 0, kSteps, 1)}, {"inputCount", bins}});
    expectRow(filter->outputImage(), want, 1e-4f);
    const auto data = as<BWData>(filter->valueForKey("outputData"));
    for (int i = 0; i < bins; i++)
      EXPECT_EQ(reinterpret_cast<const uint32_t*>(data->bytes())[4 * i], want[i].x * kSteps) << i;
  }
}

TEST(Histograms, WeightPixelsByAlpha) {
  // Green runs from -0.5 to 1.5, which tests the clamping to the end bins, and alpha is 0, 0.5 or
  // 1.
  const auto straight = [](int x, int y) {
    return vec4{float(x % 17) / 16, float(y % 5) / 2 - 0.5f, float((x + y) % 32) / 32, float(x * y % 3) / 2};
  };
  const auto image = moved(picture(4300, 40,
                                   [=](int x, int y) {
                                     const vec4 c = straight(x, y);
                                     return vec4{c.x, c.y, c.z, 1} * c.w;
                                   }),
                           -20, 100);
  const struct {
    LXRect area;
    int bins;
  } cases[] = {{{3, 105, 300, 33}, 64}, {{0, 100, 10, 10}, 2048}, {{-15, 101, 4200, 3}, 7}, {{0, 0, 5, 5}, 3}};
  for (const auto& [area, bins] : cases) {
    SCOPED_TRACE(bins);
    std::vector<vec4> want(bins, {0, 0, 0, 1});
    // The last area starts at row 0, below the picture, which begins at 100. The loop then ends at
    // once, and the expected colour counts stay 0.
    for (int y = int(area.y); y >= 100 && y < area.y + area.height; y++)
      for (int x = int(area.x); x < area.x + area.width; x++) {
        const vec4 c = straight(x + 20, y - 100);
        // The 2 is inputScale. The divisor is the whole area, not the sum of the alphas, so
        // transparent pixels lower the total.
        for (float vec4::* channel : {&vec4::x, &vec4::y, &vec4::z})
          want[std::clamp(int(c.*channel * float(bins)), 0, bins - 1)].*channel +=
              2 * c.w / float(area.width * area.height);
      }
    const auto filter =
        VLFilter::filterWithName("VLAreaAlphaWeightedHistogram", {{"inputImage", image},
                                                                  {"inputExtent", VLVector::vectorWithLXRect(area)},
                                                                  {"inputCount", bins},
                                                                  {"inputScale", 2}});
    expectRow(filter->outputImage(), want, 1e-4f);
    EXPECT_FALSE(filter->valueForKey("outputData"));
  }
}

TEST(Histograms, CountInStops) {
  // Red in the middle of each of eight stops; green below them all, blue above.
  const auto image = picture(8, 2, [](int x, int y) { return vec4{std::exp2(float(x) - 4.5f), float(-y), 100, 1}; });
  const auto between = [&](double low, double high) {
    return VLFilter::filterWithName(
        "VLAreaLogarithmicHistogram",
        {{"inputImage", image}, {"inputCount", 8}, {"inputMinimumStop", low}, {"inputMaximumStop", high}});
  };
  std::vector<vec4> want(8, {0.125, 0, 0, 0});
  // An alpha of 1 would be stop 0 and thus bin 5, but it is expected in the last bin.
  want[0].y = want[7].z = want[7].w = 1;
  expectRow(between(-5, 3)->outputImage(), want);
  // outputData counts linear values, half of which lie in the first of these bins.
  const auto data = as<BWData>(between(-5, 3)->valueForKey("outputData"));
  ASSERT_EQ(data->length(), 8u * 16);
  // The reds are about 0.04, 0.09, 0.18, 0.35, 0.71, 1.4, 2.8 and 5.7. Multiplied by 8 * 255 / 256
  // they give bins 0, 0, 1, 2, 5, 7, 7 and 7, each counted twice for the two rows.
  const uint32_t reds[] = {4, 2, 2, 0, 0, 2, 0, 6};
  for (int i = 0; i < 8; i++) EXPECT_EQ(reinterpret_cast<const uint32_t*>(data->bytes())[4 * i], reds[i]) << i;
  const LogCapture log;
  EXPECT_FALSE(between(3, 3)->outputImage());
  EXPECT_TRUE(log.has("VLAreaLogarithmicHistogram"));
}

TEST(HistogramDisplay, DrawsBarsAndLimits) {
  // Bin i has a bar of half the height for each bit that is set in i: red for the highest, then green and blue. The
  // bins come from a processor, like those of a histogram.
  const auto pixels =
      picture(8, 1, [](int x, int) { return vec4{float(x >> 2), float(x >> 1 & 1), float(x & 1), 0} / 2; });
  // Indexed by the bars that reach a pixel: 4 for red, 2 for green, 1 for blue, and 0 for the
  // background.
  const vec3 colors[] = {{0.25, 0.25, 0.25}, {0.05, 0.05, 0.5}, {0.05, 0.5, 0.05}, {0.05, 0.2, 0.4},
                         {0.5, 0.05, 0.05},  {0.2, 0.05, 0.4},  {0.2, 0.4, 0.05},  {0.05, 0.1, 0.3}};
  const auto bins =
      pixels->imageByClampingToExtent()->imageByApplyingFilter("VLColumnAverage", {{"inputExtent", vec(0, 0, 8, 4)}});
  const auto chart = bins->imageByApplyingFilter(
      "VLHistogramDisplayFilter", {{"inputHeight", 10}, {"inputLowLimit", 0.25}, {"inputHighLimit", 0.75}});
  EXPECT_EQ(chart->extent(), LXRectMake(0, 0, 8, 10));
  expectPicture(chart->imageByCompositingOverImage(VLImage::blackImage()), {-2, -2, 12, 14}, [&](int x, int y) {
    if (x < 0 || x >= 8 || y < 0 || y >= 10) return vec4{0, 0, 0, 1};
    // Bars are 5 of 10 pixels high. The limits lie at 0.25 * 8 = 2 and 0.75 * 8 = 6: bins below 2
    // are darkened, and those from 6 on are lightened.
    const vec3 plain = colors[y < 5 ? x : 0], c = x < 2 ? plain * 0.4f : x >= 6 ? plain * 0.6f + 0.4f : plain;
    return vec4{c.x, c.y, c.z, 1};
  });
  EXPECT_EQ(bins->imageByApplyingFilter("VLHistogramDisplayFilter", {{"inputHeight", 500}})->extent().height, 200);

  // Bin x has a share of x / 28, so its bar is x pixels high.
  const auto shares = picture(8, 1, [](int x, int) { return vec4{float(x) / 28, 0, 0, 0}; });
  expectPicture(shares->imageByApplyingFilter("VLHistogramDisplayFilter", {{"inputHeight", 28}}), {0, 0, 8, 28},
                [&](int x, int y) {
                  const vec3 c = colors[y < x ? 4 : 0];
                  return vec4{c.x, c.y, c.z, 1};
                });
}

TEST(Percentile, OfUniformValues) {
  // The 1000 values rise evenly from 0.2 to 0.4, so percentile p is 0.2 + 0.2 * p.
  const auto red = [](int x, int y) { return 0.2f + 0.2f * float(x + 50 * y) / 999; };
  const auto image = moved(picture(50, 20, [=](int x, int y) { return vec4{red(x, y), 0.5, 0.25, 1}; }), 7, -3);
  const auto of = [](const Ref<VLImage>& i, double part, bool normalize, bool clip = false, bool hard = false) {
    return i->imageByApplyingFilter(
        "VLPercentileRed",
        {{"inputPercentile", part}, {"inputNormalize", normalize}, {"inputClip", clip}, {"inputHard", hard}});
  };
  const auto valueOf = [](const Ref<VLImage>& i) { return rendered(i, {20, 5, 1, 1}).at(20, 5).x; };
  // Normalizing spreads the bins over the picture's own range of 0.2, which allows a smaller
  // tolerance than 1 / 256 of the full range.
  for (const double part : {0.1, 0.5, 0.85}) {
    EXPECT_NEAR(valueOf(of(image, part, true)), 0.2 + 0.2 * part, 1e-3);
    EXPECT_NEAR(valueOf(of(image, part, false)), 0.2 + 0.2 * part, 1.0 / 256);
  }
  EXPECT_NEAR(valueOf(of(image, 0, true)), 0.2, 1e-3);
  EXPECT_NEAR(valueOf(of(image, 1.5, true)), 0.4, 1e-3);
  // A single value leaves no range to normalize by, and must still come out as itself.
  EXPECT_NEAR(valueOf(of(picture(30, 9, [](int, int) { return vec4{0.7f, 0, 0, 1}; }), 0.5, true)), 0.7, 1e-3);
  EXPECT_EQ(of(image, 0.5, true)->extent(), image->extent());
  EXPECT_FALSE(of(VLImage::redImage(), 0.5, true));

  // The percentile lies within row 10, so only the rows below and above are compared.
  for (const bool hard : {false, true})
    for (const LXRect& rows : {LXRect{7, -3, 50, 10}, LXRect{7, 8, 50, 9}})
      expectPicture(of(image, 0.525, true, true, hard), rows, [&](int x, int y) {
        // 0.525 of 1000 pixels is within row 10, which moved() puts at y = 7. Reds below become 0;
        // those above stay as they are, or become 1 if hard.
        return vec4{y < 7 ? 0 : hard ? 1 : red(x - 7, y + 3), 0.5, 0.25, 1};
      });
}

TEST(Hough, HasItsPeakAtTheLine) {
  const LXRect area{10, 20, 160, 120};  // with a diagonal of 200
  const struct {
    double degrees, distance;  // the angle of the line's normal, and the line's distance from the area's corner
  } lines[] = {{90, 40}, {0, 80}, {30, 102}, {150, -51}};
  for (const auto& line : lines) {
    SCOPED_TRACE(line.degrees);
    const double c = std::cos(line.degrees * std::numbers::pi / 180),
                 s = std::sin(line.degrees * std::numbers::pi / 180);
    const auto image = picture(200, 150, [=](int x, int y) {
      const auto v =
          float(0.5 + 0.5 * std::tanh(((x + 0.5 - area.x) * c + (y + 0.5 - area.y) * s - line.distance) / 1.5));
      return vec4{v, v, v, 1};
    });
    const auto table =
        image->imageByApplyingFilter("VLAreaHoughTransform", {{"inputExtent", VLVector::vectorWithLXRect(area)}});
    ASSERT_EQ(table->extent(), LXRectMake(0, 0, 256, 180));
    for (const Renderer renderer : kRenderers) {
      const Picture p = rendered(renderer, table, table->extent());
      double all = 0, near = 0;
      for (int y = 0; y < 180; y++)
        for (int x = 0; x < 256; x++) {
          all += p.at(x, y).x;
          // Rows are degrees and columns are distances without their sign, with 200 at column 255:
          // 102 gives column 130.
          if (std::fabs(y - line.degrees) <= 1 && std::fabs(x - std::fabs(line.distance) / 200 * 255) < 5)
            near += p.at(x, y).x;
        }
      EXPECT_GT(all, 50) << nameOf(renderer);
      EXPECT_GT(near, 0.9 * all) << nameOf(renderer);
    }
  }
}

TEST(Hough, SumsAreExactAndAreasLimited) {
  // Both rows beside the step vote for the same line, more often than half floats can count.
  const auto step = picture(1, 8, [](int, int y) { return vec4{float(y >= 4), 0, 0, 1}; })->imageByClampingToExtent();
  const auto over = [&](const Ref<VLImage>& image, const Ref<VLVector>& area) {
    return image->imageByApplyingFilter("VLAreaHoughTransform",
                                        {{"inputExtent", area}, {"inputGradientMin", 0.5}, {"inputGradientMax", 0.2}});
  };
  // Two rows of 4095 votes make 8190; half floats stop counting by ones at 2048. The line is at
  // distance 4 of a diagonal of about 4095, which is still column 0, and its normal has 90
  // degrees.
  expectPicture(over(step, vec(0, 0, 4095, 8)), {0, 0, 256, 180},
                [](int x, int y) { return vec4{x == 0 && y == 90 ? 8190.f : 0, 0, 0, 1}; });
  EXPECT_FALSE(over(step, vec(0, 0, 5000, 8)));
  // The area lies beside the picture. That gives a table of zeros in the usual size, unlike the
  // area that is too large, which gives no image.
  const auto nothing = over(testPicture(), vec(100, 0, 5, 5));
  EXPECT_EQ(nothing->extent(), LXRectMake(0, 0, 256, 180));
  expectPicture(nothing, {0, 0, 9, 9}, [](int, int) { return vec4{}; });
}

}  // namespace
}  // namespace VL
