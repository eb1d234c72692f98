// Statistics and the adjustments that follow from them, compared with numbers worked out by hand.
#include "Lattix/Image.h"
#include "Velorin/VLEnhancementCalculator.h"
#include "adjusted.h"
#include "core/metadata-property.h"
#include "support/pictures.h"

namespace VL::Enhance {
namespace {

using Bins = std::map<size_t, double>;

// Parts are stored as given and not scaled to a sum of 1. Levels that aren't named keep the value
// they have in a new histogram.
VLEnhancementHistogram histogramOf(const Bins& bins) {
  VLEnhancementHistogram histogram;
  for (const auto& [level, part] : bins) histogram.values[level] = part;
  return histogram;
}
// Each of the 256 levels holds 1 / 256, so any n levels together hold n / 256. The temporary
// vector lives until the call has returned.
VLEnhancementHistogram even() {
  return VLEnhancementHistogram::histogramFromFloatData(std::vector(256, 1.f / 256).data());
}

// One row of R, G, B, A bytes.
Ref<VLImage> rowImage(const std::vector<uint8_t>& bytes) { return Photo{int(bytes.size() / 4), 1, bytes}.image(); }
Ref<VLImageRowReader> rowOf(const std::vector<uint8_t>& bytes) {
  return VLImageRowReader::forImage(rowImage(bytes), VLContext::_singletonContext());
}
VLEnhancementCalculator measured(const Ref<VLImageRowReader>& rows) {
  VLEnhancementCalculator calculator;
  // The numbers are the places of red, green and blue within a pixel; alpha is at 3.
  calculator.setupHistogramsUsing(*rows, 0, 1, 2);
  return calculator;
}

TEST(EnhancementHistograms, CountAllButTheLastColumnAndTransparentPixels) {
  // The third pixel is transparent and the fifth is the last column, which leaves blue, red and
  // gray 90 to be counted.
  const auto rows = rowOf({0, 0, 200, 255, 200, 0, 0, 255, 0, 0, 0, 0, 90, 90, 90, 255, 93, 93, 93, 255});
  const VLEnhancementCalculator c = measured(rows);
  constexpr double kThird = 1.0 / 3;
  // Three pixels give nine channel values: four are 0, two are 200 and three are 90.
  EXPECT_EQ(c.rgbSumHist()->values, histogramOf({{0, 4.0 / 9}, {200, 2.0 / 9}, {90, kThird}}).values);
  // Blue 200 counts as 20 and red 200 as 40, as weights of 0.1 and 0.2 give.
  EXPECT_EQ(c.lumHist()->values, histogramOf({{20, kThird}, {40, kThird}, {90, kThird}}).values);
  // Blue and red both have a spread of 200 between their channels, yet blue lands at 255 and red
  // at 200.
  EXPECT_EQ(c.satHist()->values, histogramOf({{255, kThird}, {200, kThird}, {0, kThird}}).values);
  // Holds the levels strictly between the luminances of neighbours. The step from 20 to 40 crosses
  // 21 to 39, which is 19 levels, and the step from 90 to 93 crosses 91 and 92, so each gets 1 /
  // 21. The last column does count here, as a neighbour, while steps to or from the transparent
  // pixel add nothing.
  Bins crossed{{91, 1.0 / 21}, {92, 1.0 / 21}};
  for (size_t level = 21; level < 40; level++) crossed[level] = 1.0 / 21;
  EXPECT_EQ(c.borderHist()->values, histogramOf(crossed).values);
  // Unlike the histograms above, this one counts all five pixels, and one of them has an alpha of
  // 0.
  EXPECT_EQ(c.histogramFromRows(*rows, 3)->values, histogramOf({{0, 0.2}, {255, 0.8}}).values);
  // Three bins are 85 levels wide, so 84 and 85 are parted. Level 255 would fall in a fourth bin,
  // as 255 / 85 is 3, and has to go to the last one instead.
  EXPECT_EQ(c.downSampleHistogram(histogramOf({{84, 1}, {85, 2}, {255, 4}}), 3), (std::vector<double>{1, 2, 4}));

  // A blue sky, and mist with a touch of blue.
  const VLEnhancementCalculator sky = measured(rowOf({90, 100, 125, 255, 190, 197, 200, 255, 0, 0, 0, 255}));
  EXPECT_EQ(sky.satHist()->values, histogramOf({{160, 0.5}, {21, 0.5}}).values);

  // A single column is also the last one, so nothing is counted, and the results are missing
  // rather than 0.
  const VLEnhancementCalculator column = measured(rowOf({9, 9, 9, 255}));
  EXPECT_FALSE(column.vibrance() || column.shadow() || column.curveCount());
  // Images without alpha have no transparent pixels.
  const auto drawn =
      VLContext::_singletonContext()->createLXImage(rowImage({9, 9, 9, 255, 9, 9, 9, 255}), {0, 0, 2, 1});
  EXPECT_EQ(measured(VLImageRowReader::fromImage(drawn)).curveCount(), 5);
}

TEST(EnhancementCalculation, CurveStretchesTheLevelsAndBendsByItsPercent) {
  // The values don't add up to 1; with a width of 30 their sum is about 53.
  const auto bell = [](double middle, double width) {
    VLEnhancementHistogram histogram;
    for (int i = 0; i < 256; i++) histogram.values[size_t(i)] = std::exp(-std::pow((i - middle) / width, 2));
    return histogram;
  };
  const struct {
    const char* name;
    VLEnhancementHistogram histogram;
    // The third x is the median. In "on white" 0.3 lies at level 60, so half is reached 0.2 / 0.7
    // of the way through level 250, and 250.286 / 256 is 0.97768.
    LXPoint points[5];
    double straight[2];  // the curve's second and fourth point without contrast
  } cases[] = {{"two tones",
                histogramOf({{64, 0.5}, {191, 0.5}}),
                {{0.2, 0}, {0.235, 0.0385}, {0.25391, 0.077}, {0.61681, 0.59545}, {0.9, 1}},
                {0.04999, 0.59545}},
               {"dark",
                bell(60, 30),
                {{0.01, 0}, {0.13995, 0.13522}, {0.23655, 0.27043}, {0.48299, 0.63522}, {0.84773, 1}},
                {0.15512, 0.5646}},
               {"flat",
                bell(128, 12),
                {{0.2718, 0}, {0.41367, 0.19406}, {0.50195, 0.38811}, {0.64069, 0.69406}, {0.86481, 1}},
                {0.23923, 0.62206}},
               {"on white",
                histogramOf({{60, 0.3}, {250, 0.7}}),
                {{0.19044, 0}, {0.50833, 0.39739}, {0.97768, 0.98412}, {0.98239, 0.99206}, {0.99038, 1}},
                {0.39739, 0.99001}}};
  for (const auto& [name, histogram, points, straight] : cases) {
    SCOPED_TRACE(name);
    VLEnhancementCalculation c;
    c.setRGBSumHistogram(histogram);
    // Indexes past the fifth point start over, so 5 gives the same point as 0.
    for (size_t i = 0; i < 10; i++) {
      EXPECT_NEAR(c.curvePointAtIndex(i).x, points[i % 5].x, 2e-5) << i;
      EXPECT_NEAR(c.curvePointAtIndex(i).y, points[i % 5].y, 2e-5) << i;
    }
    // The curve has been read by now, so the new percent must still take effect. It leaves the
    // fourth point of "two tones" and the second of "on white" where they were.
    c.setCurvePercent(-3);
    EXPECT_NEAR(c.curvePointAtIndex(1).y, straight[0], 2e-5);
    EXPECT_NEAR(c.curvePointAtIndex(3).y, straight[1], 2e-5);
  }
}

TEST(EnhancementCalculation, VibranceFollowsTheMostSaturated2PercentAndSparesFacesWithACast) {
  VLEnhancementCalculation c;
  // With no saturation at all the vibrance is a real 0, not a missing value.
  c.setSaturationHistogram(histogramOf({{0, 1}}));
  EXPECT_EQ(c.vibrance(), 0);
  // Counted from the top, level 250 gives 1.5 percent, so the 2 percent mark falls within level
  // 103. The 0.4 in the expected amount is 102 / 255, and 0.6 is the rest up to 1.
  c.setSaturationHistogram(histogramOf({{10, 0.97}, {103, 0.015}, {250, 0.015}}));
  const double amount = 3.2 * 0.6 * 0.6 * 0.6 * std::pow(0.4, 1.6);
  EXPECT_NEAR(*c.vibrance(), amount, 1e-9);
  // Setting a face color after vibrance was read must change the next answer, here to three
  // quarters.
  c.setFaceColorFromChroma({0.07451, 0.02745});
  EXPECT_NEAR(*c.vibrance(), 0.75 * amount, 1e-9);
}

TEST(EnhancementCalculation, ShadowsFollowTheAnalysisWithinTheirLimits) {
  VLEnhancementCalculation c;
  c.setLuminanceHistogram(even());
  c.setBorderHistogram(histogramOf({{18, 0.1}, {19, 0.2}, {20, 0.4}, {21, 0.1}, {70, 0.2}}));
  std::array<double, 252> analysis;
  // Stops the test if the count is wrong, since the checks below index into the array.
  ASSERT_EQ(c.putShadowsAnalysisInto(analysis), 252u);
  // Maps an index of the analysis to its value, for a selection of the 252. Fractions of 256 come
  // from the even histogram: 20 levels hold 20 / 256, and entry 3 is what remains beside them.
  const Bins expected{
      {3, 1 - 20. / 256}, {15, 20. / 256}, {28, 21. / 256}, {39, 18. / 256},  {48, 4.3 / 13},
      {55, 0.25},         {60, 0.5},       {63, 0.4},       {91, 0.25},       {111, 1},
      {126, 1. / 256},    {174, 0.1},      {189, 1},        {204, 21. / 256}, {251, std::pow(129. / 256, 2)}};
  for (const auto& [index, value] : expected) EXPECT_NEAR(analysis[index], value, 1e-9) << index;
  // The sum is about 0.9643. As tanh stays between -1 and 1, the shadow can't pass 0.6 either way;
  // here it is about 0.448.
  const double raw = 2 * 0.09515408 + 8.226 / 4 - 5.437 / 2 + 1.447 - 0.434 + 0.423;
  EXPECT_NEAR(*c.shadow(), 0.6 * std::tanh(raw), 1e-9);

  testing::internal::CaptureStdout();
  c.printHistogram(even(), 2);
  c.printHistogramsDownsampledTo(4);
  VLEnhancementCalculation().printAnalysis();
  const std::string printed = testing::internal::GetCapturedStdout();
  // The first two numbers are the halves of the even histogram. The sixth is entry 3 of the
  // analysis above, 1 - 20 / 256 = 0.921875.
  EXPECT_TRUE(printed.starts_with("0.50000\t0.50000\t1.000000\t0.000000\t1.000000\t0.921875\t")) << printed;
  // A tab follows each number: two for the histogram and 252 from the other two calls.
  EXPECT_EQ(std::ranges::count(printed, '\t'), 2 + 252);
  EXPECT_EQ(printed.back(), '\n');

  c.setBorderHistogram(VLEnhancementHistogram{});
  // A raw shadow that is set directly comes back unchanged, until the exposure value drops from 8
  // to 6.
  c.setShadows(0.3, 2, 8);
  EXPECT_EQ(c.rawShadow(), 2);
  c.setExposureValue(6);
  EXPECT_EQ(c.rawShadow(), 0.5);
}

TEST(EnhancementCalculation, ShadowsDontJumpWhenAnotherPeakBecomesTheHighest) {
  VLEnhancementCalculation c;
  c.setLuminanceHistogram(even());
  double raw[2];
  for (const int i : {0, 1}) {
    // At first level 115 is highest, with 0.4005 against 0.4. In the second turn level 21 is, with
    // 0.401 against 0.3995. So the peak moves by 94 levels while the parts change by only 0.001.
    c.setBorderHistogram(histogramOf({{21, 0.4 + 0.001 * i}, {60, 0.2}, {115, 0.4 - 0.001 * i + 0.0005}}));
    raw[i] = *c.rawShadow();
  }
  EXPECT_NEAR(raw[0], raw[1], 0.01);
}

TEST(FaceColor, IsTheAverageOfSkinInTheMiddleOfFaces) {
  // Stretches a single pixel without end and cuts a 200 by 200 square from it, starting at x.
  const auto patch = [](double x, std::vector<uint8_t> color) {
    return rowImage(color)->imageByClampingToExtent()->imageByCroppingToRect({x, 0, 200, 200});
  };
  // Skin fills x from 0 to 200 and pure blue from 200 to 400.
  const auto image = patch(0, {200, 150, 130, 255})->imageByCompositingOverImage(patch(200, {0, 0, 255, 255}));
  const auto context = VLContext::_singletonContext();
  const VLAutoEnhanceFace face({100, 100, 100, 100}, image, context);
  // The rectangle grows to twice the size of 68 around the same center. It reaches x = 218 and so
  // into the blue, but the color must still be that of skin.
  EXPECT_EQ(face.faceRect(), (LXRect{82, 82, 136, 136}));
  EXPECT_TRUE(face.description().starts_with("size = 68, center = 150, 150, I = 0.094")) << face.description();

  const auto at = [](const LXRect& r) { return BWDictionary::of({{"bounds", r}}); };
  VLEnhancementCalculator c;
  // None of these gives a face color: the first lies on blue, the second outside the image, the
  // third has no width, and 7 isn't a dictionary.
  c.analyzeFeatures(BWArray::of(at({250, 50, 100, 100}), at({900, 0, 50, 50}), at({50, 50, 0, 9}), 7), context, image);
  EXPECT_FALSE(c.faceBalanceWarmth());
  // The second face covers the image only from x = 0 to 100, which is skin. The blue face must not
  // pull the average away from it.
  c.analyzeFeatures(BWArray::of(at({250, 50, 100, 100}), at({-400, 50, 500, 100})), context, image);
  EXPECT_NEAR(c.originalFaceColor().i, face.I(), 0.003);
  EXPECT_NEAR(c.originalFaceColor().q, face.Q(), 0.003);
  EXPECT_EQ(c.faceBalanceStrength(), 1);

  // Black has no chroma, so averaging it with skin halves the result. The last column counts here,
  // unlike in the histograms, and the null reader adds nothing.
  c.setupFaceColor({rowOf({200, 150, 130, 255, 0, 0, 0, 255}), nullptr}, 0, 1, 2);
  EXPECT_NEAR(c.originalFaceColor().i, face.I() / 2, 0.001);

  // A scan of a black-and-white photo, whose red is one level too high.
  VLEnhancementCalculator gray;
  gray.setupFaceColor({rowOf({121, 120, 120, 255, 0, 0, 0, 255})}, 0, 1, 2);
  EXPECT_FALSE(gray.faceBalanceStrength());
}

TEST(FaceBalance, ShiftsChromaAndIsKeptInMetadata) {
  const auto filter = VLFilter::filterWithName("VLFaceBalance", {{kVLInputImageKey, testPicture()}});
  // With only an image set the filter changes nothing, and such a filter writes no metadata. The
  // values have to be set before anything can be stored.
  EXPECT_TRUE(filter->isIdentity());
  EXPECT_FALSE(VLFilter::serializedXMPFromFilters({filter}, {0, 0, 64, 48}));
  for (const auto& [key, value] :
       {std::pair{"inputOrigI", 0.07451}, {"inputOrigQ", 0.02745}, {"inputWarmth", 1}, {"inputStrength", 1}})
    filter->setValue(value, key);

  const auto properties = VLFilter::_propertyArrayFromFilters({filter}, {0, 0, 64, 48});
  EXPECT_EQ(properties->count(), 9u);
  EXPECT_NEAR(*metadataPropertyArrayGetDouble(properties, kCameraRawSpace, "Shadows"), 2.63, 0.01);
  EXPECT_NEAR(*metadataPropertyArrayGetDouble(properties, kCameraRawSpace, "IncrementalTint"), -5.02, 0.01);
  const auto read = VLFilter::filterArrayFromSerializedXMP(VLFilter::serializedXMPFromFilters({filter}, {0, 0, 64, 48}),
                                                           {0, 0, 64, 48});
  // Stops here if no filter came back, since read[0] is used next.
  ASSERT_EQ(read.size(), 1u);

  const auto colors = [](int x, int y) {
    // Color and alpha are scaled together, so even columns are half transparent with premultiplied
    // color. Red and green start at 1 / 16 and never reach 0.
    return vec4{float(x + 1) / 16, float(y + 1) / 16, 0.3f, 1} * (x % 2 ? 1 : 0.5f);
  };
  // The picture goes to the filter that was read back, so the pixels also prove that its values
  // survived the metadata.
  read[0]->setValue(picture(16, 16, colors), kVLInputImageKey);
  expectPicture(read[0]->outputImage(), {0, 0, 16, 16}, [&](int x, int y) {
    const vec4 c = colors(x, y);
    // The shift works on fourth roots of the color without its alpha, so c.w is divided out first
    // and multiplied in again at the end.
    const double r = std::pow(c.x / c.w, 0.25), g = std::pow(c.y / c.w, 0.25), b = std::pow(c.z / c.w, 0.25);
    const double chroma = 4 * (std::pow(0.595716 * r - 0.274453 * g - 0.321263 * b, 2) +
                               std::pow(0.211456 * r - 0.522591 * g + 0.311135 * b, 2));
    // The share is 0 for gray and again at a chroma of 1, so neither is shifted. At x = 15, y = 0
    // the chroma is about 0.325, which gives a share of 0.714 and an i of 0.042.
    const double share = std::pow(chroma, 0.2) * (1 - chroma * chroma), i = 0.05879 * share, q = -0.019607 * share;
    const auto light = [](double root) { return float(std::pow(root, 4)); };
    return vec4{light(r + 0.956296 * i + 0.621024 * q), light(g - 0.272122 * i - 0.647381 * q),
                light(b - 1.10699 * i + 1.70461 * q), 1} *
           c.w;
  });
}

}  // namespace
}  // namespace VL::Enhance
