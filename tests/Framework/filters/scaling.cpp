// Scaled pictures against the sums that define them, over all pixels and in doubles.
#include <numbers>

#include "Velorin/VLFilter.h"
#include "support/pictures.h"

namespace VL {
namespace {

constexpr int kWidth = 60, kHeight = 40;
vec4 colorAt(int x, int y) { return x < 0 || y < 0 || x >= kWidth || y >= kHeight ? vec4{} : testColor(x, y); }
Ref<VLImage> source() { return picture(kWidth, kHeight, colorAt); }

using Window = std::function<double(double)>;
Window lanczos(int lobes) {
  return [=](double x) {
    const double a = std::numbers::pi * x;
    return std::fabs(x) >= lobes ? 0 : x == 0 ? 1 : lobes * std::sin(a) * std::sin(a / lobes) / (a * a);
  };
}
Window cubic(double b, double c) {
  return [=](double x) {
    x = std::fabs(x);
    if (x >= 2) return 0.0;
    return (x < 1 ? (12 - 9 * b - 6 * c) * x * x * x + (-18 + 12 * b + 6 * c) * x * x + 6 - 2 * b
                  : (-b - 6 * c) * x * x * x + (6 * b + 30 * c) * x * x + (-12 * b - 48 * c) * x + 8 * b + 24 * c) /
           6;
  };
}
// The weights of the source's pixels from `first` on for one pixel of the result.
struct Weights {
  int first;
  std::vector<double> of;
};
Weights weights(int pixel, double factor, const Window& window) {
  const double stretch = std::max(1 / factor, 1.0), center = (pixel + 0.5) / factor;
  Weights w{int(std::floor(center - 3 * stretch)) - 1, {}};
  double sum = 0;
  for (int i = w.first; i <= center + 3 * stretch + 1; i++)
    sum += w.of.emplace_back(window((i + 0.5 - center) / stretch));
  for (double& v : w.of) v /= sum;
  return w;
}

TEST(Scaling, IsAWeightedMean) {
  const struct {
    const char* name;
    Ref<BWDictionary> inputs;
    double sx, sy;
    Window window;
    float tolerance = 4e-3f;
  } cases[] = {
      {"VLLanczosScaleTransform", {{"inputScale", 0.5}}, 0.5, 0.5, lanczos(3)},
      {"VLLanczosScaleTransform", {{"inputScale", 0.7}}, 0.7, 0.7, lanczos(3)},
      {"VLLanczosScaleTransform", {{"inputScale", 0.5}, {"inputAspectRatio", 1.25}}, 0.625, 0.5, lanczos(3)},
      // Going up it comes only near its window.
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
          const Weights across = weights(x, c.sx, c.window), down = weights(y, c.sy, c.window);
          vec4 sum{};
          for (size_t j = 0; j < down.of.size(); j++)
            for (size_t i = 0; i < across.of.size(); i++)
              sum = sum + colorAt(across.first + int(i), down.first + int(j)) * float(across.of[i] * down.of[j]);
          return sum;
        },
        c.tolerance);
  }
}

// However often it is halved, a picture stays where it is and keeps its brightness.
TEST(Scaling, KeepsSmoothPictures) {
  const auto smooth = [](double x, double y) { return vec4{float(x / 700), float(y / 500), 0.5f, 1}; };
  const auto image = picture(700, 500, [=](int x, int y) { return smooth(x + 0.5, y + 0.5); });
  for (const char* name : {"VLLanczosScaleTransform", "VLBicubicScaleTransform"})
    for (const double s : {0.3, 0.1, 0.04})
      expectPicture(
          image->imageByClampingToExtent()->imageByApplyingFilter(name, {{"inputScale", s}}),
          {std::ceil(150 * s), std::ceil(150 * s), std::floor(400 * s), std::floor(200 * s)},
          [&](int x, int y) { return smooth((x + 0.5) / s, (y + 0.5) / s); }, 6e-3f);
}

TEST(Scaling, GivesTheExtent) {
  const auto image = picture(100, 100, [](int, int) { return vec4{1, 1, 1, 1}; });
  const double nan = std::numeric_limits<double>::quiet_NaN();
  const struct {
    const char* name;
    double scale, aspect;
    LXRect extent;
  } cases[] = {
      {"VLLanczosScaleTransform", 0.3, 1, {0, 0, 30, 30}},
      {"VLLanczosScaleTransform", 1000, 1, {0, 0, 100000, 100000}},
      {"VLLanczosScaleTransform", -1, 1, {-100, -100, 100, 100}},
      {"VLBicubicScaleTransform", 0.25, 1, {-3, -3, 31, 31}},
      {"VLBicubicScaleTransform", 0.3, 1, {-4, -4, 38, 38}},
      {"VLBicubicScaleTransform", 0.1, 1, {-6, -6, 21, 21}},
      {"VLBicubicScaleTransform", 0.5, 2, {0, -2, 100, 54}},
      {"VLBicubicScaleTransform", 0.5, 4, {-4, -4, 208, 58}},
      {"VLBicubicScaleTransform", 0, 1, LXRectNull},
      {"VLBicubicScaleTransform", -1, 1, LXRectNull},
      {"VLBicubicScaleTransform", nan, 1, LXRectNull},
      {"VLBicubicScaleTransform", 1, nan, LXRectNull},
  };
  for (const auto& c : cases) {
    const LXRect e =
        image->imageByApplyingFilter(c.name, {{"inputScale", c.scale}, {"inputAspectRatio", c.aspect}})->extent();
    EXPECT_EQ(e, c.extent) << c.name << " by " << c.scale << ": " << e.x << " " << e.y << " " << e.width << " "
                           << e.height;
  }
  for (const char* name : {"VLLanczosScaleTransform", "VLBicubicScaleTransform"}) {
    EXPECT_EQ(image->imageByApplyingFilter(name), image);
    EXPECT_TRUE(image->imageByApplyingFilter(name, {{"inputScale", nan}})) << "comes to an end";
    EXPECT_TRUE(LXRectIsInfinite(
        image->imageByClampingToExtent()->imageByApplyingFilter(name, {{"inputScale", 0.3}})->extent()));
  }
}

}  // namespace
}  // namespace VL
