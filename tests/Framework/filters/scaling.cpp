// Scaled images, compared with the weighted sums that define them.
#include <numbers>

#include "Velorin/VLContext.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "support/pictures.h"

namespace VL {
namespace {

constexpr int kWidth = 60, kHeight = 40;
// Transparent outside the source, whereas clampedAt repeats the nearest edge pixel.
vec4 colorAt(int x, int y) { return x < 0 || y < 0 || x >= kWidth || y >= kHeight ? vec4{} : testColor(x, y); }
vec4 clampedAt(int x, int y) { return colorAt(std::clamp(x, 0, kWidth - 1), std::clamp(y, 0, kHeight - 1)); }
Ref<VLImage> source() { return picture(kWidth, kHeight, colorAt); }

using Window = std::function<double(double)>;
// The product of sinc(x) and sinc(x / lobes), cut off at `lobes`. Zero needs its own case, because
// the formula would divide 0 by 0 there.
Window lanczos(int lobes) {
  return [=](double x) {
    const double a = std::numbers::pi * x;
    return std::fabs(x) >= lobes ? 0 : x == 0 ? 1 : lobes * std::sin(a) * std::sin(a / lobes) / (a * a);
  };
}
// cubic(0, 0.75) is 1 at the centre and 0 at distance 1, so it leaves an image alone at scale 1.
// cubic(1, 0) has 2/3 and 1/6 there, so it blurs even at that scale.
Window cubic(double b, double c) {
  return [=](double x) {
    x = std::fabs(x);
    if (x >= 2) return 0.0;
    return (x < 1 ? (12 - 9 * b - 6 * c) * x * x * x + (-18 + 12 * b + 6 * c) * x * x + 6 - 2 * b
                  : (-b - 6 * c) * x * x * x + (6 * b + 30 * c) * x * x + (-12 * b - 48 * c) * x + 8 * b + 24 * c) /
           6;
  };
}
// The weights of the source's pixels for one pixel of the result. They begin with pixel `first`.
struct Weights {
  int first;
  std::vector<double> of;
};
Weights weights(double pixel, double factor, const Window& window) {
  // A reduced image needs a window widened by 1 / factor, so that no source pixels are skipped; an
  // enlarged one keeps the window's own width. Pixel 0 at factor 0.5 has its centre at 1 and a
  // stretch of 2, so pixels -6 to 8 are weighed.
  const double stretch = std::max(1 / factor, 1.0), center = (pixel + 0.5) / factor;
  // Three stretches are enough for the widest window here; a window with two lobes only adds
  // zeros.
  Weights w{int(std::floor(center - 3 * stretch)) - 1, {}};
  double sum = 0;
  for (int i = w.first; i <= center + 3 * stretch + 1; i++)
    sum += w.of.emplace_back(window((i + 0.5 - center) / stretch));
  // Samples of a window don't add up to exactly 1 in general. Without this division, flat areas
  // would change their brightness.
  for (double& v : w.of) v /= sum;
  return w;
}
vec4 weightedMean(const Weights& across, const Weights& down, const Colors& colors) {
  vec4 sum{};
  for (size_t j = 0; j < down.of.size(); j++)
    for (size_t i = 0; i < across.of.size(); i++)
      sum = sum + colors(across.first + int(i), down.first + int(j)) * float(across.of[i] * down.of[j]);
  return sum;
}

TEST(Scaling, IsAWeightedAverage) {
  const struct {
    const char* name;
    Ref<BWDictionary> inputs;
    // The aspect ratio applies to the width only: scale 0.5 and ratio 1.25 give sx = 0.625 and sy
    // = 0.5.
    double sx, sy;
    Window window;
    float tolerance = 4e-3f;
  } cases[] = {
      {"VLLanczosScaleTransform", {{"inputScale", 0.5}}, 0.5, 0.5, lanczos(3)},
      {"VLLanczosScaleTransform", {{"inputScale", 0.7}}, 0.7, 0.7, lanczos(3)},
      {"VLLanczosScaleTransform", {{"inputScale", 0.5}, {"inputAspectRatio", 1.25}}, 0.625, 0.5, lanczos(3)},
      // Enlarged images only approximate the window.
      {"VLLanczosScaleTransform", {{"inputScale", 2.5}}, 2.5, 2.5, lanczos(2), 0.04f},
      {"VLLanczosScaleTransform", {{"inputScale", 1}, {"inputAspectRatio", 3}}, 3, 1, lanczos(2), 0.04f},
      {"VLBicubicScaleTransform", {{"inputScale", 0.5}}, 0.5, 0.5, cubic(0, 0.75)},
      {"VLBicubicScaleTransform", {{"inputScale", 0.7}}, 0.7, 0.7, cubic(0, 0.75)},
      {"VLBicubicScaleTransform", {{"inputScale", 0.5}, {"inputAspectRatio", 2}}, 1, 0.5, cubic(0, 0.75)},
      {"VLBicubicScaleTransform", {{"inputScale", 0.8}, {"inputAspectRatio", 2}}, 1.6, 0.8, cubic(0, 0.75)},
      {"VLBicubicScaleTransform", {{"inputScale", 2.5}}, 2.5, 2.5, cubic(0, 0.75)},
      {"VLBicubicScaleTransform", {{"inputScale", 3}, {"inputB", 0.5}, {"inputC", 0}}, 3, 3, cubic(0.5, 0)},
      {"VLBicubicScaleTransform", {{"inputB", 1}, {"inputC", 0}}, 1, 1, cubic(1, 0)},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.name) + " by " + std::to_string(c.sx) + ", " + std::to_string(c.sy));
    const int w = int(kWidth * c.sx), h = int(kHeight * c.sy);
    expectPicture(
        source()->imageByApplyingFilter(c.name, c.inputs), {0, 0, double(w), double(h)},
        [&](int x, int y) {
          const vec4 mean = weightedMean(weights(x, c.sx, c.window), weights(y, c.sy, c.window), clampedAt);
          // Negative weights can raise alpha above 1. Colour and alpha are then divided by the
          // same number, which keeps the colour: red 0.6 with alpha 1.2 becomes 0.5 with alpha 1.
          return mean.w > 1 ? mean * (1 / mean.w) : mean;
        },
        c.tolerance);
  }
}

// The tables of the fixed ratios are samples of the window that VLTavrinPellwrightScale computes. Their first pixel is
// aligned with the first one of the source, and not centred on those that it covers.
TEST(Scaling, ByFixedRatiosIsAWeightedAverageOfTheClampedImage) {
  const Window window = [](double x) {
    const double a = std::numbers::pi * x;
    return std::fabs(x) >= 3 ? 0 : x == 0 ? 1 : std::sin(a) / a * std::pow(std::cos(a / 8), 4);
  };
  const struct {
    const char* name;
    double scale;
    bool fixed = true;
  } cases[] = {{"VLTPW50Percent", 0.5},
               {"VLTPW60Percent", 0.6},
               {"VLTPW66Percent", 2.0 / 3},
               {"VLTPW75Percent", 0.75},
               {"VLTPW80Percent", 0.8},
               {"VLTavrinPellwrightScale", 0.5, false},
               {"VLTavrinPellwrightScale", 0.85, false}};
  // Both positions are multiples of every table's period. Far from the origin, floats can't hold thousandths.
  for (const int left : {-60, 60000})
    for (const auto& c : cases) {
      if (!c.fixed && left > 0) continue;
      SCOPED_TRACE(std::string(c.name) + " from " + std::to_string(left));
      const Ref<BWDictionary> inputs = c.fixed ? nullptr : BWDictionary::of({{"inputScale", c.scale}});
      const auto moved = [&](const Ref<VLImage>& image) {
        return image->imageByApplyingTransform({1, 0, 0, 1, double(left), 0})->imageByApplyingFilter(c.name, inputs);
      };
      // For two thirds and left = -60 this is {-40, 0, 40, 27}: position and width come out whole,
      // while 26.67 rows are rounded up.
      const LXRect extent{std::round(left * c.scale), 0, std::round(kWidth * c.scale), std::ceil(kHeight * c.scale)};
      // Turns the centre (x + 0.5) / scale that weights uses into x / scale + 0.5, so that pixel 0
      // lies on the centre of the source's first pixel. At scale 0.5 the shift is -0.25, and (0 -
      // 0.25 + 0.5) / 0.5 = 0.5.
      const double shift = c.fixed ? (c.scale - 1) / 2 : 0;
      EXPECT_EQ(moved(source())->extent(), extent);
      expectPicture(
          moved(source()), extent,
          [&](int x, int y) {
            return weightedMean(weights(x - extent.x + shift, c.scale, window), weights(y + shift, c.scale, window),
                                clampedAt);
          },
          4e-3f);
      // A flat image shows whether the weights add up to 1 at every position, hence the smaller
      // tolerance.
      const Colors flat = [](int, int) { return vec4{0.25f, 0.5f, 1, 1}; };
      expectPicture(moved(picture(kWidth, kHeight, flat)), extent, flat, 6e-4f);
    }
  // At these scales the recipe must be the same as that of the Lanczos filter. Comparing digests
  // needs no rendering.
  for (const double other : {0.3, 2.0})
    EXPECT_EQ(source()->imageByApplyingFilter("VLTavrinPellwrightScale", {{"inputScale", other}})->recipeDigest(),
              source()->imageByApplyingFilter("VLLanczosScaleTransform", {{"inputScale", other}})->recipeDigest());
}

TEST(Scaling, ByMaximumTakesTheLargestOfItsPixels) {
  // Returns the range of source pixels for a pixel of the result. The image is halved as often as the factor allows.
  // Then the two nearest pixels count.
  const auto footprint = [](int pixel, double factor) {
    int block = 1;
    // Factor 0.125 is doubled three times up to 1, so pixel p takes the 8 source pixels from 8 *
    // p. Factor 0.3 becomes 0.6 with blocks of 2: pixel 0 lies at 0.5 / 0.6 - 0.5 = 0.33, between
    // blocks 0 and 1, and takes source pixels 0 to 3. The end of the range is exclusive.
    for (; factor <= 0.5; factor *= 2) block *= 2;
    const int first = factor == 1 ? pixel : int(std::floor((pixel + 0.5) / factor - 0.5));
    return std::pair(first * block, (first + (factor == 1 ? 1 : 2)) * block);
  };
  for (const auto [sx, sy] : {std::pair{0.5, 0.5}, {0.5, 0.125}, {0.1, 1}, {0.3, 0.7}, {2, 2}, {1.25, 0.3}}) {
    SCOPED_TRACE(std::to_string(sx) + ", " + std::to_string(sy));
    const auto image =
        source()->imageByApplyingFilter("VLMaximumScaleTransform", {{"inputScale", sy}, {"inputAspectRatio", sx / sy}});
    // Two pixels beyond the extent are checked too: where a footprint misses the source, `most`
    // stays transparent.
    expectPicture(image, LXRectInset(image->extent(), -2, -2), [&](int x, int y) {
      vec4 most{};
      const auto [left, right] = footprint(x, sx);
      const auto [bottom, top] = footprint(y, sy);
      for (int j = bottom; j < top; j++)
        for (int i = left; i < right; i++) {
          const vec4 c = colorAt(i, j);
          most = {std::max(most.x, c.x), std::max(most.y, c.y), std::max(most.z, c.z), std::max(most.w, c.w)};
        }
      return most;
    });
  }
}

// However often an image is halved, it keeps its position and its brightness.
TEST(Scaling, KeepsSmoothImages) {
  // A symmetric average of a linear gradient gives its value at the centre, so a shifted position
  // shows as a wrong brightness: one source pixel to the right adds 0.001 to red.
  const auto smooth = [](double x, double y) { return vec4{float(x / 1000), float(y / 900), 0.5f, 1}; };
  const auto image = picture(1000, 900, [=](int x, int y) { return smooth(x + 0.5, y + 0.5); });
  // Only the part that comes from columns 150 to 550 and rows 150 to 350 is compared. At 0.04 a
  // window of three lobes reaches 75 source pixels, so it stays clear of the edges, where clamping
  // bends the gradient.
  for (const char* name : {"VLLanczosScaleTransform", "VLBicubicScaleTransform"})
    for (const double s : {0.3, 0.1, 0.04})
      expectPicture(
          image->imageByClampingToExtent()->imageByApplyingFilter(name, {{"inputScale", s}}),
          {std::ceil(150 * s), std::ceil(150 * s), std::floor(400 * s), std::floor(200 * s)},
          [&](int x, int y) { return smooth((x + 0.5) / s, (y + 0.5) / s); }, 6e-3f);
}

// Edge pixels are opaque, even if the image covers them only in part. In files without alpha they would be a dark line.
TEST(Scaling, KeepsEdgesOpaque) {
  const Colors white = [](int, int) { return vec4{1, 1, 1, 1}; };
  const auto image = picture(kWidth, kHeight, white);
  // Scale 0.03, for example, makes the image 1.8 x 1.2 pixels, so its last column and row are
  // covered only in part.
  for (const auto [scale, aspect] : {std::pair{0.03, 1.0}, {0.333, 1}, {0.5, 1.7}, {0.77, 1}, {0.6, 2.3}, {1.31, 1}}) {
    SCOPED_TRACE(std::to_string(scale) + ", " + std::to_string(aspect));
    for (const char* name : {"VLLanczosScaleTransform", "VLBicubicScaleTransform"}) {
      const auto result = image->imageByApplyingFilter(name, {{"inputScale", scale}, {"inputAspectRatio", aspect}});
      expectPicture(result, result->extent(), white, 1e-3f);
    }
  }
  const auto soft = image->imageByApplyingFilter("VLSoftCubicUpsample", {{"inputScale", 2.3}});
  EXPECT_EQ(soft->extent(), (LXRect{0, 0, 138, 92}));
  expectPicture(soft, soft->extent(), white, 1e-3f);
}

// Negative weights make colours and alpha overshoot beside an edge.
TEST(Scaling, ByLanczosKeepsTheColorOfACutout) {
  const auto image = picture(kWidth, kHeight, [](int x, int y) {
    return x > 15 && x < 45 && y > 10 && y < 30 ? vec4{0.25f, 0.5f, 0.125f, 1} : vec4{};
  });
  for (const double scale : {0.3, 0.5, 0.8, 1.7}) {
    const auto small = image->imageByApplyingFilter("VLLanczosScaleTransform", {{"inputScale", scale}});
    // Over an opaque background of the same colour c, c * a + c * (1 - a) gives c for any alpha a.
    // Limiting alpha or one channel by itself would break this.
    expectPicture(
        small->imageByCompositingOverImage(VLImage::withColorR(0.25, 0.5, 0.125, 1)), small->extent(),
        [](int, int) { return vec4{0.25f, 0.5f, 0.125f, 1}; }, 2e-3f);
  }
}

TEST(Scaling, HasTheExpectedExtent) {
  const auto image = picture(100, 100, [](int, int) { return vec4{1, 1, 1, 1}; });
  const double nan = std::numeric_limits<double>::quiet_NaN();
  const struct {
    const char* name;
    // Lanczos mirrors the image at a negative scale, while the bicubic filter gives the null
    // rectangle for zero and negative scales and for NaN in either input. With a NaN aspect ratio
    // the maximum filter keeps the width, so scale 0.5 gives 100 x 50.
    double scale, aspect;
    LXRect extent;
  } cases[] = {
      {"VLLanczosScaleTransform", 0.3, 1, {0, 0, 30, 30}},
      {"VLLanczosScaleTransform", 1000, 1, {0, 0, 100000, 100000}},
      {"VLLanczosScaleTransform", -1, 1, {-100, -100, 100, 100}},
      {"VLBicubicScaleTransform", 0.25, 1, {0, 0, 25, 25}},
      {"VLBicubicScaleTransform", 0.3, 1, {0, 0, 30, 30}},
      {"VLBicubicScaleTransform", 0.1, 1, {0, 0, 10, 10}},
      {"VLBicubicScaleTransform", 0.5, 2, {0, 0, 100, 50}},
      {"VLBicubicScaleTransform", 0.5, 4, {0, 0, 200, 50}},
      {"VLBicubicScaleTransform", 0, 1, LXRectNull},
      {"VLBicubicScaleTransform", -1, 1, LXRectNull},
      {"VLBicubicScaleTransform", nan, 1, LXRectNull},
      {"VLBicubicScaleTransform", 1, nan, LXRectNull},
      {"VLMaximumScaleTransform", 0.3, 1, {0, 0, 30, 30}},
      {"VLMaximumScaleTransform", 0.125, 1, {0, 0, 13, 13}},
      {"VLMaximumScaleTransform", 2, 1, {-2, -2, 204, 204}},
      {"VLMaximumScaleTransform", 0, 1, LXRectNull},
      {"VLMaximumScaleTransform", 1, -1, LXRectNull},
      {"VLMaximumScaleTransform", 0.5, nan, {0, 0, 100, 50}},
  };
  for (const auto& c : cases) {
    const LXRect e =
        image->imageByApplyingFilter(c.name, {{"inputScale", c.scale}, {"inputAspectRatio", c.aspect}})->extent();
    EXPECT_EQ(e, c.extent) << c.name << " by " << c.scale << ": " << e.x << " " << e.y << " " << e.width << " "
                           << e.height;
  }
  for (const char* name : {"VLLanczosScaleTransform", "VLBicubicScaleTransform", "VLMaximumScaleTransform"}) {
    EXPECT_EQ(image->imageByApplyingFilter(name), image);
    EXPECT_TRUE(image->imageByApplyingFilter(name, {{"inputScale", nan}})) << "must not hang";
    EXPECT_TRUE(LXRectIsInfinite(
        image->imageByClampingToExtent()->imageByApplyingFilter(name, {{"inputScale", 0.3}})->extent()));
  }
}

// Rounding errors of a scale, such as those of floats, must not add a column.
TEST(Scaling, AddsNoColumnByRounding) {
  const auto same = source();
  // This scale would add only 0.0003 of a pixel to the 60 columns, so the filter must leave the
  // image alone.
  EXPECT_EQ(same->imageByApplyingFilter("VLLanczosScaleTransform", {{"inputScale", 1.000005}}), same);
  for (const char* name : {"VLLanczosScaleTransform", "VLBicubicScaleTransform"})
    for (const int width : {641, 9600, 24000})
      for (int percent = 1; percent < 100; percent++) {
        const auto image = VLImage::whiteImage()->imageByCroppingToRect({0, 0, double(width), 2000});
        const LXRect e = image->imageByApplyingFilter(name, {{"inputScale", float(percent) / 100}})->extent();
        // The integer division rounds width * percent / 100 up exactly. For 9600 at 7 percent that
        // is 672, while float(7) / 100 is slightly above 0.07 and gives about 672.000003, which
        // plain rounding up would turn into 673.
        EXPECT_EQ(e, (LXRect{0, 0, double((width * percent + 99) / 100), 20.0 * percent})) << name << " " << width;
      }
}

// Each pass reads some pixels beyond the edge. At a 300th of the size, these could be many times the image.
TEST(Scaling, RendersLittleMoreThanTheImageForOnePixel) {
  const auto image = picture(300, 300, colorAt);
  for (const char* name : {"VLLanczosScaleTransform", "VLBicubicScaleTransform"})
    for (const auto& source : {image, image->imageByClampingToExtent()})
      for (const int backend : {0, 2}) {
        const auto context = VLContext::contextWithOptions({{kVLContextUseSoftwareRenderer, backend}});
        uint32_t color = 0;
        const auto cost = context
                              ->startTaskToRender(source->imageByApplyingFilter(name, {{"inputScale", 1.0 / 300}}),
                                                  VLRenderDestination::withBitmapData(&color, 1, 1, 4, kVLFormatRGBA8))
                              ->waitUntilCompleted();
        // Shows that the work was counted at all: a count of 0 would pass the limit below, which
        // is ten times the image's 90,000 pixels.
        EXPECT_GT(cost->pixelsProcessed(), 300);
        EXPECT_LT(cost->pixelsProcessed(), 10 * 300 * 300) << name << backend;
      }
}

// The source must be rendered in tiles that fit the memory, even if the result fits into one tile.
TEST(Scaling, ReducesHugeImagesInTiles) {
  const auto passes = [](double side) {
    const auto board = VLFilter::filterWithName("VLCheckerboardGenerator")->outputImage();
    const auto small = board->imageByCroppingToRect({0, 0, side, side})
                           ->imageByApplyingFilter("VLLanczosScaleTransform", {{"inputScale", 0.04}});
    // Sides of 5,000 and 10,000 become 200 and 400, so both results fit this bitmap.
    std::vector<uint8_t> pixels(4 * 400 * 400);
    const auto to = VLRenderDestination::withBitmapData(pixels.data(), 400, 400, 4 * 400, kVLFormatRGBA8);
    const auto task = VLContext::context()->startTaskToRender(small, to, nullptr);
    // The task writes into the local vector, so it has to finish before the lambda returns.
    return task->waitUntilCompleted(nullptr)->passCount();
  };
  // The larger source has four times the pixels. The passes must grow with it, although both
  // results are small.
  EXPECT_GE(passes(10'000), 2 * passes(5'000));
}

}  // namespace
}  // namespace VL
