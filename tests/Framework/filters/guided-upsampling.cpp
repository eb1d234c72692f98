// Small images that are enlarged with the edges of a large one.
#include "Basework/Null.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLFilter.h"
#include "support/pictures.h"
#include "support/software-context.h"

namespace VL {
namespace {

// Enlarges small images with three filters that take their edges from a larger guide, and measures
// how well the edges come back. guide() and mask() are drawn from the same slanted edge, inside(),
// so an ideal result for the mask's red is inside() itself, and meanError() gives the average
// distance from it. enlarged() evens out the filters' different input names. The remaining tests
// compare with formulas, or check placement, tiles, low precision and unusable images.
constexpr int kWidth = 96, kHeight = 48, kAcross = 4,
              kDown = 3;  // the guide's size, and how many of its pixels a pixel of the small image covers

// A slanted edge, which cuts through the small pixels.
bool inside(int x, int y) { return 2 * x + y > 115; }
// The share of a small pixel's 12 guide pixels that lie inside. For (14, 0) these are columns
// 56...59 and rows 0...2, of which 2 + 2 + 3 are inside, so the answer is 7 / 12.
float coverage(int x, int y) {
  float sum = 0;
  for (int j = 0; j < kDown; j++)
    for (int i = 0; i < kAcross; i++) sum += inside(x * kAcross + i, y * kDown + j);
  return sum / (kAcross * kDown);
}
Ref<VLImage> guide() {
  return picture(kWidth, kHeight,
                 [](int x, int y) { return inside(x, y) ? vec4{0.05f, 0.1f, 0.2f, 1} : vec4{0.9f, 0.7f, 0.6f, 1}; });
}
Ref<VLImage> small(const Colors& colors) { return picture(kWidth / kAcross, kHeight / kDown, colors); }
Ref<VLImage> mask() {
  return small([](int x, int y) { return vec4{coverage(x, y), 1 - coverage(x, y), 0.25f, 1}; });
}
Ref<VLImage> moved(const Ref<VLImage>& image, double x, double y) {
  return image->imageByApplyingTransform({1, 0, 0, 1, x, y});
}

constexpr const char* kNames[] = {"VLEdgePreserveUpsampleFilter", "VLEdgePreserveUpsampleRGFilter", "VLGuidedFilter"};
Ref<VLImage> enlarged(std::string_view name, const Ref<VLImage>& image, const Ref<VLImage>& by,
                      const Ref<BWDictionary>& inputs = nullptr) {
  const auto filter = VLFilter::filterWithName(name, inputs);
  // VLGuidedFilter calls the small image inputImage, which is the name of the large one in the
  // other two filters.
  const bool guided = name == "VLGuidedFilter";
  filter->setValue(image, guided ? "inputImage" : "inputSmallImage");
  filter->setValue(by, guided ? "inputGuideImage" : "inputImage");
  return filter->outputImage();
}

// The average difference between red and the mask at full size.
double meanError(const std::function<float(int, int)>& red) {
  double sum = 0;
  for (int y = 0; y < kHeight; y++)
    for (int x = 0; x < kWidth; x++) sum += std::fabs(red(x, y) - float(inside(x, y)));
  return sum / (kWidth * kHeight);
}
double meanError(const Ref<VLImage>& image) {
  const Picture p = rendered(image, {0, 0, kWidth, kHeight});
  return meanError([&](int x, int y) { return p.at(x, y).x; });
}

TEST(GuidedUpsampling, FindsTheEdgeWithinSmallPixels) {
  // The baseline is ordinary stretching. Clamping first keeps transparent pixels from mixing in at
  // the border.
  const double plain =
      meanError(mask()->imageByClampingToExtent()->imageByApplyingTransform({kAcross, 0, 0, kDown, 0, 0}));
  for (const char* name : {kNames[0], kNames[1]})
    EXPECT_LT(meanError(enlarged(name, mask(), guide(), {{"inputLumaSigma", 0.05}})), plain / 3) << name;
  for (const double radius : {0, 1})
    EXPECT_LT(meanError(enlarged(kNames[2], mask(), guide(), {{"inputRadius", radius}})), plain / 10) << radius;
}

TEST(GuidedUpsampling, KeepsAFlatImageFlatUpToItsBorder) {
  const auto flat = small([](int, int) { return vec4{0.5f, 0.25f, 0.125f, 0.75f}; });
  // In the order of kNames: the first filter keeps four channels, the second only red and green
  // with an alpha of 1, and the third spreads red over a gray, opaque result.
  const vec4 expected[] = {{0.5f, 0.25f, 0.125f, 0.75f}, {0.5f, 0.25f, 0, 1}, {0.5f, 0.5f, 0.5f, 1}};
  for (int i = 0; i < 3; i++) {
    SCOPED_TRACE(kNames[i]);
    expectPicture(enlarged(kNames[i], flat, guide()), {-2, -2, kWidth + 4, kHeight + 4},
                  [&](int x, int y) { return x < 0 || y < 0 || x >= kWidth || y >= kHeight ? vec4{} : expected[i]; });
  }
}

TEST(GuidedUpsampling, StretchesTheImageOverTheGuideAtAnyOrigin) {
  for (const char* name : kNames) {
    SCOPED_TRACE(name);
    const Picture atOrigin = rendered(enlarged(name, mask(), guide()), {0, 0, kWidth, kHeight});
    // The two images needn't overlap: the small one is stretched over the guide's rectangle
    // wherever it lies. The tiles meet 48 pixels from its left side, which the edge crosses near
    // row 20.
    const auto image = enlarged(name, moved(mask(), -7, 5), moved(guide(), 200, -96));
    EXPECT_EQ(image->extent(), (LXRect{200, -96, kWidth, kHeight}));
    // In two tiles, which meet at the edge.
    for (const double left : {200, 248})
      expectPicture(image, {left, -96, 48, kHeight}, [&](int x, int y) { return atOrigin.at(x - 200, y + 96); }, 4e-3f);
  }
}

// With a guide that has no edges only the distance counts.
TEST(EdgePreserveUpsample, WeightsNeighborsByAGaussian) {
  const auto parabola = [](double x) { return (x - 12) * (x - 12) / 150; };
  const auto image = small([&](int x, int) { return vec4{float(parabola(x + 0.5)), 0, 0, 1}; });
  const auto linear = [&](double x) {  // between the small pixels
    const double i = std::floor(x - 0.5) + 0.5;
    return std::lerp(parabola(i), parabola(i + 1), x - i);
  };
  const auto grey = picture(kWidth, kHeight, [](int, int) { return vec4{0.5f, 0.5f, 0.5f, 1}; });
  for (const char* name : {kNames[0], kNames[1]})
    for (const double sigma : {0.0, 1.0, 5.0}) {
      SCOPED_TRACE(std::string(name) + " " + std::to_string(sigma));
      const auto expected = [&](int x, int) {
        double sum = 0, weights = 0;
        for (int i = -2; i <= 2; i++) {
          // With a sigma of 0 the division gives minus infinity and so a weight of 0 beside the
          // centre. The centre itself would be 0 / 0, hence the fixed 1.
          const double w = i ? std::exp(-i * i / (2 * sigma * sigma)) : 1;
          sum += w * linear((x + 0.5) / kAcross + i * 2.0 / 3);
          weights += w;
        }
        return vec4{float(sum / weights), 0, 0, 1};
      };
      // The samples lie between 1.79 and 22.21 small pixels here, clear of the left and right
      // borders, beyond which the image doesn't follow the parabola.
      expectPicture(enlarged(name, image, grey, {{"inputSpatialSigma", sigma}}), {12, 0, 72, 4}, expected, 8e-4f);
    }
}

// The filter finds the linear function that made the small image. The colours vary hardly more than the rounding of
// half floats.
TEST(GuidedFilter, RecoversALinearFunctionOfTheGuide) {
  // Halving the coordinates makes blocks of 2 by 2 equal pixels, so the small image, taken at even
  // places, loses nothing. wave() stays within 1 / 32 of 0.5.
  const auto colors = [](int x, int y) {
    const auto wave = [](int n) { return 0.5f + float(n * n % 7 - 2) / 64; };
    return vec4{wave(x / 2 + 3 * (y / 2)), wave(2 * (x / 2) + y / 2 + 1), wave(x / 2 * (y / 2) + x / 2), 1};
  };
  // Alpha is 1, so -0.25 acts as the constant term of the function: gray 0.5 gives 1 - 0.75 + 0.5
  // - 0.25 = 0.5.
  const auto function = [](vec4 c) { return dot(c, vec4{2, -1.5f, 1, -0.25f}); };
  const auto image = picture(24, 16, [&](int x, int y) { return vec4{function(colors(2 * x, 2 * y)), 0, 0, 1}; });
  for (const double radius : {1, 4})
    expectPicture(
        enlarged("VLGuidedFilter", image, picture(48, 32, colors), {{"inputEpsilon", 1e-6}, {"inputRadius", radius}}),
        {6, 6, 36, 20},  // windows on the border have too few colours
        [&](int x, int y) {
          const float v = function(colors(x, y));
          return vec4{v, v, v, 1};
        },
        6e-3f);
}

// In gray or nearly flat areas, the variances are tiny compared with the colours.
TEST(GuidedFilter, StaysBoundedAtTheLeastEpsilon) {
  const auto image = small([](int x, int y) { return vec4{float((x * 5 + y * 3) % 8) / 8, 0, 0, 1}; });
  // One guide is flat. The other is a gray ramp, whose three channels are equal and so can't be
  // told apart by their covariances. Only epsilon then keeps the linear system solvable.
  const Colors guides[] = {[](int, int) { return vec4{0.9f, 0.7f, 0.3f, 1}; },
                           [](int x, int) { return vec4{1, 1, 1, 0} * (0.1f + float(x) / 120) + vec4{0, 0, 0, 1}; }};
  for (const auto& colors : guides) {
    SCOPED_TRACE(&colors - guides);
    const Picture p =
        rendered(enlarged("VLGuidedFilter", image, picture(kWidth, kHeight, colors), {{"inputEpsilon", 1e-9}}),
                 {0, 0, kWidth, kHeight});
    for (int y = 0; y < kHeight; y++)
      for (int x = 0; x < kWidth; x++) ASSERT_NEAR(p.at(x, y).x, 0.5, 1) << x << ", " << y;
  }
}

// The intermediate coefficients aren't colours: some are negative, some far above 1.
TEST(GuidedFilter, WorksInContextsOfEightBits) {
  for (const bool software : {false, true})
    for (const double radius : {1, 3}) {
      std::vector<vec4> pixels(kWidth * kHeight);
      softwareOrDefault(software,
                        {{kVLContextWorkingFormat, ::kVLFormatRGBA8}, {kVLContextWorkingColorSpace, BWNull::null()}})
          ->render(enlarged("VLGuidedFilter", mask(), guide(), {{"inputRadius", radius}}), pixels.data(),
                   kWidth * sizeof(vec4), {0, 0, kWidth, kHeight}, ::kVLFormatRGBAf, nullptr);
      // The rendered buffer starts with the top row, so y = 0 is found in row 47.
      EXPECT_NEAR(meanError([&](int x, int y) { return pixels[size_t((kHeight - 1 - y) * kWidth + x)].x; }),
                  meanError(enlarged("VLGuidedFilter", mask(), guide(), {{"inputRadius", radius}})), 0.002)
          << radius << (software ? " in software" : "");
    }
}

TEST(GuidedUpsampling, NeedsTwoImagesWithASize) {
  // No image, an infinite one and an empty one. The upsampling filters answer with no image, the
  // guided filter with the empty one.
  for (const Ref<VLImage>& bad : {Ref<VLImage>(), VLImage::whiteImage(), VLImage::emptyImage()}) {
    EXPECT_FALSE(enlarged(kNames[0], bad, guide()));
    EXPECT_FALSE(enlarged(kNames[1], bad, guide()));
    EXPECT_EQ(enlarged(kNames[2], bad, guide()), VLImage::emptyImage());
    EXPECT_EQ(enlarged(kNames[2], mask(), bad), VLImage::emptyImage());
  }
  EXPECT_FALSE(enlarged(kNames[0], mask(), VLImage::whiteImage()));
  const auto image = mask();
  // With a guide as large as the image there is nothing to enlarge, and the image itself comes
  // back.
  EXPECT_EQ(enlarged(kNames[2], image, mask()), image);
}

}  // namespace
}  // namespace VL
