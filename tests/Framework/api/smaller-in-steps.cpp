// Images that are reduced in several steps, with everyday edits in between. Each pixel must be the average of all that
// it covers, as if each step were stored as an intermediate.
#include <gtest/gtest.h>

#include <random>

#include "Velorin/Velorin.h"
#include "support/pixels.h"
#include "support/renderers.h"

namespace {

using Image = Ref<VLImage>;

struct Step {
  const char* name;
  Image (*of)(const Image&);
};

Image without(const Image& i, double share) {
  const LXRect e = i->extent();
  return i->imageByCroppingToRect(LXRectIntegral(LXRectInset(e, share * e.width, share * e.height)));
}
// Reduces an image as in docs/filters.md, so that each pixel is the average of those that it covers.
Image fitted(const Image& i, double by) {
  const LXRect e = i->extent();
  return i->imageByClampingToExtent()
      ->imageByApplyingTransform({by, 0, 0, by, -by * e.x, -by * e.y})
      ->imageByCroppingToRect({0, 0, std::floor(by * e.width), std::floor(by * e.height)});
}
Image resized(const Image& i, double by) { return i->imageByApplyingTransform(LXAffineTransformMakeScale(by, by)); }
Image corrected(const Image& i) {
  const LXRect e = i->extent();
  const auto corner = [&](double x, double y) { return VLVector::vectorWithX(e.x + x * e.width, e.y + y * e.height); };
  return i->imageByApplyingFilter("VLPerspectiveCorrection", {{"inputTopLeft", corner(0.03, 0.97)},
                                                              {"inputTopRight", corner(0.98, 0.99)},
                                                              {"inputBottomRight", corner(0.96, 0.03)},
                                                              {"inputBottomLeft", corner(0.01, 0.02)}});
}
Image stretched(const Image& i) {
  const LXRect e = i->extent();
  const auto size = VLVector::vectorWithX(std::floor(e.width / 2), std::floor(e.height / 2.4));
  return i->imageByApplyingFilter("VLStretchCrop", {{"inputSize", size}});
}

Image noise() {
  Pixels p(300, 240, kVLFormatL8);
  std::mt19937 dice(1);
  for (uint8_t& byte : p.bytes) byte = uint8_t(dice());
  return p.image();
}

constexpr Step kFirst[] = {
    {"fit to 0.5", [](const Image& i) { return fitted(i, 0.5); }},
    {"fit to 0.6", [](const Image& i) { return fitted(i, 0.6); }},
    {"fit to 0.2", [](const Image& i) { return fitted(i, 0.2); }},
    {"resize by 0.5", [](const Image& i) { return resized(i, 0.5); }},
    {"turn",
     [](const Image& i) { return without(i->imageByApplyingTransform(LXAffineTransformMakeRotation(0.07)), 0.12); }},
    {"straighten",
     [](const Image& i) { return i->imageByApplyingFilter("VLStraightenFilter", {{"inputAngle", 0.06}}); }},
    {"correct the perspective", corrected},
    {"stretch", stretched},
};
constexpr Step kBetween[] = {
    {"crop", [](const Image& i) { return without(i, 0.05); }},
    {"clamp", [](const Image& i) { return i->imageByClampingToExtent()->imageByCroppingToRect(i->extent()); }},
    {"turn by a quarter", [](const Image& i) { return i->imageByApplyingOrientation(6); }},
    {"expose", [](const Image& i) { return i->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", 0.}}); }},
    {"lay on white",
     [](const Image& i) {
       return i->imageByCompositingOverImage(VLImage::whiteImage()->imageByCroppingToRect(i->extent()));
     }},
};
constexpr Step kLast[] = {
    {"fit to 0.5", [](const Image& i) { return fitted(i, 0.5); }},
    {"fit to 0.3", [](const Image& i) { return fitted(i, 0.3); }},
    {"resize by 0.5", [](const Image& i) { return resized(i, 0.5); }},
    {"stretch", stretched},
};

struct SmallerInSteps : OnBothRenderers {
  const Ref<VLContext> plain = newContext({{kVLContextWorkingColorSpace, BWNull::null()}});

  // Returns the standard deviation of the pixels, without those near the edges.
  double spread(const Image& image) const {
    const LXRect r = LXRectIntegral(LXRectInset(image->extent(), 4, 4));
    Pixels p(size_t(r.width), size_t(r.height), kVLFormatRGBAf);
    p.render(plain, image, {r.x, r.y});
    double sum = 0, squares = 0;
    for (size_t y = 0; y < p.height; ++y)
      for (size_t x = 0; x < p.width; ++x) {
        const double v = p.at<float>(x, y)[0];
        sum += v;
        squares += v * v;
      }
    const double count = double(p.width * p.height), mean = sum / count;
    return std::sqrt(squares / count - mean * mean);
  }
};
VL_ON_BOTH_RENDERERS(SmallerInSteps);

TEST_P(SmallerInSteps, NoiseIsAveragedAsWithIntermediates) {
  const Image picture = noise();
  const auto stored = [](const Image& i) { return i->imageByInsertingIntermediate(); };
  for (const Step& first : kFirst)
    for (const Step& between : kBetween)
      for (const Step& last : kLast) {
        const double want = spread(last.of(stored(between.of(stored(first.of(picture))))));
        EXPECT_NEAR(spread(last.of(between.of(first.of(picture)))), want, 0.1 * want)
            << first.name << ", " << between.name << ", " << last.name;
      }
}

// A filter of an enlarged image finds details as fine as the enlarged pixels. They must be averaged at that size.
TEST_P(SmallerInSteps, DetailsOfEnlargedImagesAreAveraged) {
  const Image large = resized(noise(), 2);
  const Image edges = large->imageByClampingToExtent()
                          ->imageByApplyingFilter("VLEdges", {{"inputIntensity", 3.}})
                          ->imageByCroppingToRect(large->extent());
  const auto shown = [](const Image& i) {
    return without(resized(i->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -0.01}}), 0.5), 0.2);
  };
  const Image turned = edges->imageByApplyingTransform(LXAffineTransformMakeRotation(0.1));
  const double want = spread(shown(turned->imageByInsertingIntermediate()));
  EXPECT_NEAR(spread(shown(turned)), want, 0.05 * want);
}

// Also if only one side is reduced much, and after a rotation that has enlarged the image.
TEST_P(SmallerInSteps, EachPixelIsTheAverageOfWholePixels) {
  constexpr Step kFar[] = {
      {"turn far",
       [](const Image& i) { return without(i->imageByApplyingTransform(LXAffineTransformMakeRotation(0.7)), 0.25); }},
      {"straighten far",
       [](const Image& i) { return i->imageByApplyingFilter("VLStraightenFilter", {{"inputAngle", 0.2}}); }},
  };
  for (const Step& first : {kFirst[4], kFirst[5], kFirst[6], kFar[0], kFar[1]}) {
    const Image fine = without(first.of(noise()), 0.05);
    for (const LXAffineTransform& by : {LXAffineTransform{0.25, 0, 0, 0.25, 0, 0},
                                        {0.3, 0, 0, 0.9, 0, 0.5},
                                        {-1, 0, 0, 0.2, 300, 0},
                                        {0, 0.2, 0.4, 0, 0, 0}}) {
      const auto shown = [&](const Image& i) {
        const Image small = i->imageByApplyingTransform(by);
        const LXRect r = LXRectIntegral(LXRectInset(small->extent(), 2, 2));
        return Pixels(size_t(r.width), size_t(r.height), kVLFormatL8).render(plain, small, {r.x, r.y}).bytes;
      };
      const auto got = shown(fine), want = shown(fine->imageByInsertingIntermediate());
      ASSERT_EQ(got.size(), want.size());
      for (size_t i = 0; i < got.size(); ++i) ASSERT_NEAR(got[i], want[i], 1) << first.name << ", " << by.a;
    }
  }
}

// White paper with a black line of one pixel in each eight.
TEST_P(SmallerInSteps, ThinLinesStay) {
  constexpr size_t kSide = 512, kSmall = 64;
  Pixels plan(kSide, kSide, kVLFormatL8);
  for (size_t i = 0; i < plan.bytes.size(); ++i) plan.bytes[i] = i % 8 ? 255 : 0;
  for (const std::vector<double>& factors :
       std::vector<std::vector<double>>{{0.125}, {0.25, 0.5}, {0.5, 0.25}, {0.5, 0.5, 0.5}}) {
    Image small = plan.image();
    for (const double by : factors) small = fitted(small, by);
    Pixels p(kSmall, kSmall, kVLFormatL8);
    p.render(plain, small, {});
    for (const uint8_t gray : p.bytes) ASSERT_NEAR(gray, 223, 1) << factors.size() << " steps from " << factors[0];
  }
}

// Two transforms are merged into one, even if the first alone would need an intermediate.
TEST_P(SmallerInSteps, EnlargingAgainLosesNothing) {
  const Image small = without(fitted(noise(), 0.5), 0.05);
  const auto shown = [&](const Image& i) { return Pixels(60, 60, kVLFormatL8).render(plain, i, {20, 20}).bytes; };
  for (const Image& picture : {small, small->imageByClampingToExtent()})
    for (const double by : {0.5, 0.3})
      EXPECT_EQ(shown(resized(resized(picture, by), 1.5 / by)), shown(resized(picture, 1.5)));
}

}  // namespace
