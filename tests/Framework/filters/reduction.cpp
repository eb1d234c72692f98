// Filters that reduce a region to one pixel, or to one for each column or row, compared with plain loops.
#include <algorithm>

#include "filters/filter-kit.h"
#include "support/pixel-rows.h"

namespace VL {
namespace {

// Some colours are negative; pixels with the same alpha have the same colour.
vec4 colorAt(int x, int y) {
  // Since 101 is prime, multiplying by 37, 59 or 83 modulo 101 gives a different result for each k
  // from 0 to 100. Pixel (1, 0) has k = 31 and 31 * 37 % 101 = 36, so its red is 36 / 101 - 0.5,
  // about -0.14.
  const int k = (x * 31 + y * 17) % 101;
  return {float(k * 37 % 101) / 101 - 0.5f, float(k * 59 % 101) / 202 - 0.6f, float(k * 83 % 101) / 101,
          0.3f + 0.005f * float(k)};
}

using Reduce = vec4 (*)(const std::vector<vec4>&);
vec4 mean(const std::vector<vec4>& pixels) {
  double sum[4] = {};
  for (const vec4& p : pixels) sum[0] += p.x, sum[1] += p.y, sum[2] += p.z, sum[3] += p.w;
  const double n = double(pixels.size());
  return {float(sum[0] / n), float(sum[1] / n), float(sum[2] / n), float(sum[3] / n)};
}
template <const float& (*pick)(const float&, const float&)>
vec4 eachChannel(const std::vector<vec4>& pixels) {
  // Starts from a pixel, so the list must not be empty. A maximum that started from zero would be
  // wrong, since green is negative in every colour of colorAt.
  vec4 out = pixels[0];
  for (const vec4& p : pixels) out = {pick(out.x, p.x), pick(out.y, p.y), pick(out.z, p.z), pick(out.w, p.w)};
  return out;
}
vec4 redRange(const std::vector<vec4>& pixels) {
  return {eachChannel<std::min<float>>(pixels).x, eachChannel<std::max<float>>(pixels).x, 0, 1};
}
// Ties don't matter, although max_element and min_element take the first one: equal alpha means
// equal colours here.
bool lessAlpha(const vec4& a, const vec4& b) { return a.w < b.w; }

Ref<VLImage> reduced(const Ref<VLImage>& image, const char* name, const LXRect& region) {
  return image->imageByApplyingFilter(name, {{"inputExtent", VLVector::vectorWithLXRect(region)}});
}

constexpr int kWidth = 600, kHeight = 330;
constexpr LXRect kRegions[] = {{0, 0, 1, 1},       {7, 9, 2, 2},           {0, 0, 5, 5},   {30, 40, 8, 8},
                               {0, 0, 100, 37},    {11, 3, 1, 300},        {5, 7, 300, 1}, {0.5, 0.5, 2, 2},
                               {590, 320, 50, 50}, {0, 0, kWidth, kHeight}};
// Returns the whole pixels of a region: all of them as one line, or a line for each column or row.
enum class Lines { One, Columns, Rows };
std::vector<std::vector<vec4>> linesOf(const LXRect& r, Lines kind) {
  std::vector<std::vector<vec4>> lines;
  const int left = int(std::ceil(r.x)), bottom = int(std::ceil(r.y));
  // A pixel counts if both its edges lie inside the region and the image. In {0.5, 0.5, 2, 2} the
  // loops start at 1 and the limit is 2.5, so x = 1 passes with 2 <= 2.5 and x = 2 fails with 3.
  for (int y = bottom; y + 1 <= std::min<double>(r.y + r.height, kHeight); y++)
    for (int x = left; x + 1 <= std::min<double>(r.x + r.width, kWidth); x++) {
      const size_t line = kind == Lines::One ? 0 : kind == Lines::Columns ? x - left : y - bottom;
      // With Columns the index starts again at 0 in each row, so the size may only grow. Without
      // max, resize would drop columns collected before.
      lines.resize(std::max(lines.size(), line + 1));
      lines[line].push_back(colorAt(x, y));
    }
  return lines;
}

TEST(Reductions, EqualPlainLoops) {
  const auto image = picture(kWidth, kHeight, colorAt);
  const Reduce least = eachChannel<std::min<float>>, most = eachChannel<std::max<float>>;
  const struct {
    const char* name;
    // Each line gives one pixel for each of these, in this order, such as the minimum and then the
    // maximum.
    std::vector<Reduce> pixels;
    Lines lines = Lines::One;
  } filters[] = {
      {"VLAreaAverage", {mean}},
      {"VLColumnAverage", {mean}, Lines::Columns},
      {"VLRowAverage", {mean}, Lines::Rows},
      {"VLAreaMaximum", {most}},
      {"VLAreaMinimum", {least}},
      {"VLAreaMinMax", {least, most}},
      {"VLAreaMinMaxRed", {redRange}},
      {"VLAreaMaximumAlpha", {[](const std::vector<vec4>& p) { return *std::ranges::max_element(p, lessAlpha); }}},
      {"VLAreaMinimumAlpha", {[](const std::vector<vec4>& p) { return *std::ranges::min_element(p, lessAlpha); }}},
  };
  for (const auto& filter : filters)
    for (const LXRect& r : kRegions) {
      SCOPED_TRACE(bwFormat("%s of %g x %g", filter.name, r.width, r.height));
      std::vector<vec4> expected;
      for (const auto& line : linesOf(r, filter.lines))
        for (const Reduce reduce : filter.pixels) expected.push_back(reduce(line));
      expectRow(reduced(image, filter.name, r), expected);
    }
}

TEST(Reductions, OfEmptyAndInfiniteRegionsAreEmpty) {
  const auto image = picture(40, 30, colorAt);
  for (const std::string name :
       {"VLAreaAverage", "VLColumnAverage", "VLRowAverage", "VLAreaMaximum", "VLAreaMinMax", "VLAreaBoundsRed",
        "VLAreaRedCentroid", "VLAreaMinMaxNormalize", "VLAreaMinMaxRedNormalize"}) {
    SCOPED_TRACE(name);
    // The first region lies beside the image, which is 40 wide. The second one spans only 0.2 to
    // 0.8 of a column, so it contains no whole pixel.
    EXPECT_EQ(reduced(image, name.c_str(), {50, 0, 5, 5}), VLImage::emptyImage());
    EXPECT_EQ(reduced(image, name.c_str(), {0.2, 0, 0.6, 5}), VLImage::emptyImage());
    // The clamped image has no end, so only the region limits the work. Even the finite square of
    // 1e12 pixels must give the empty image.
    for (const LXRect& endless :
         {LXRectInfinite, LXRect{0, 0, 5, INFINITY}, LXRect{0, 0, 1e30, 5}, LXRect{0, 0, 1e6, 1e6}})
      EXPECT_EQ(reduced(image->imageByClampingToExtent(), name.c_str(), endless), VLImage::emptyImage());
    EXPECT_EQ(reduced(image, name.c_str(), LXRectInfinite)->extent(),
              reduced(image, name.c_str(), image->extent())->extent());
  }
}

// Stretches a single pixel without end and then cuts out r, so a patch of millions of pixels needs
// no bitmap of that size.
Ref<VLImage> patch(const vec4& color, const LXRect& r) {
  return picture(1, 1, [=](int, int) { return color; })->imageByClampingToExtent()->imageByCroppingToRect(r);
}
// Other filters read the result from an intermediate image, as here.
Ref<VLImage> stored(const Ref<VLImage>& image) { return image->imageByInsertingIntermediate(); }

TEST(Reductions, AveragesKeepOnePixelAmongMillions) {
  const LXRect all{0, 0, 2500, 1700};
  const auto one = patch({1, 0.5, 0, 1}, {2100, 900, 1, 1})->imageByCompositingOverImage(patch({}, all));
  for (const Renderer renderer : kRenderers) {
    // The average is about 1 / 4,250,000 = 2.35e-7, and the multiplication turns it back into the
    // sum. Half floats would be too coarse: their step there is 2^-24, and the nearest value, 4
    // steps, would give 1.013.
    const vec4 sum = rendered(renderer, reduced(one, "VLAreaAverage", all), {0, 0, 1, 1}).at(0, 0) * (2500 * 1700);
    EXPECT_NEAR(sum.x, 1, 1e-4) << nameOf(renderer);
    EXPECT_NEAR(sum.y, 0.5, 1e-4) << nameOf(renderer);
    EXPECT_NEAR(sum.w, 1, 1e-4) << nameOf(renderer);
  }
}

// Such a long image is read in many parts, and one rectangle may contain several of them.
TEST(Reductions, OfLongImagesCountEveryPart) {
  constexpr int kLength = 90'000;
  std::vector<float> values(kLength);
  // The integer division makes 90 runs of 1,000 equal values, from -40 to 49, with a mean of 4.5.
  // The extremes stand at the two ends, so a part lost there would show.
  for (size_t i = 0; i < values.size(); i++) values[i] = float(i / 1000) - 40;
  const auto data = BWData::withBytes(values.data(), values.size() * sizeof(float));
  for (const bool gray : {false, true}) {
    const auto picture = VLImage::imageWithBitmapData(data, sizeof(float) * kLength, {kLength, 1},
                                                      gray ? ::kVLFormatLf : ::kVLFormatRf, nullptr);
    const auto colored = [=](float v) { return vec4{v, gray ? v : 0, gray ? v : 0, 1}; };
    for (const auto& image : {picture, picture->imageByApplyingTransform({0, 1, 1, 0, 0, 0})}) {
      SCOPED_TRACE(bwFormat("%s, %g wide", gray ? "gray" : "red", image->extent().width));
      expectRow(reduced(image, "VLAreaAverage", image->extent()), {colored(4.5)});
      expectRow(reduced(image, "VLAreaMinMax", image->extent()), {colored(-40), colored(49)});
      // Here each part also needs some pixels of its neighbours.
      const auto filtered = image->imageByClampingToExtent()->imageByApplyingFilter("VLMedianFilter");
      // Clamping before the filter keeps transparent pixels out of the medians at the edges, and
      // the runs are long, so -40 and 49 survive.
      expectRow(reduced(filtered->imageByCroppingToRect(image->extent()), "VLAreaMinMax", image->extent()),
                {colored(-40), colored(49)});
    }
  }
}

TEST(Reductions, AnInfiniteMaximumLeavesTheMinimumBesideIt) {
  const auto image = picture(8, 5, [](int x, int y) {
    const float v = x == 3 && y == 2 ? INFINITY : 0.25f + float(x);
    return vec4{v, v, v, 1};
  });
  expectRow(reduced(image, "VLAreaMinMax", {0, 0, 8, 5}), {{0.25, 0.25, 0.25, 1}, {INFINITY, INFINITY, INFINITY, 1}});
}

TEST(Reductions, FindTheBoundsOfTheRed) {
  const struct {
    LXRect region;
    std::vector<LXRect> red;
    // It is relative to the region's corner, and red outside the region is ignored. The second
    // region ends at x = 111 and y = 17, so {110, 16, 5, 5} counts as one pixel, and the strip
    // below y = -20 doesn't count.
    LXRect pixels;  // the region in whole pixels
  } cases[] = {
      {{0, 0, 8, 4}, {{2, 1, 1, 1}}, {2, 1, 1, 1}},
      {{10, -20, 101, 37}, {{10, -3, 2, 2}, {110, 16, 5, 5}, {0, -30, 300, 10}}, {0, 17, 101, 20}},
      {{0, 0, 1001, 3}, {{997, 2, 1, 1}}, {997, 2, 1, 1}},
      {{0, 0, 2048, 64}, {{1501, 7, 1, 1}, {1800, 30, 4, 1}}, {1501, 7, 303, 24}},
      {{-3, 5, 3307, 2339}, {{714, 1203, 1, 1}, {3022, 2341, 1, 2}}, {717, 1198, 2309, 1140}},
      {{0, 0, 30, 30}, {}, LXRectNull},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.region.width);
    // The background's red of 0.000009 must not count as red, while the 0.001 of the patches must.
    auto image = patch({0.000009f, 1, 1, 1}, LXRectInset(c.region, -20, -20));
    for (const LXRect& r : c.red) image = patch({0.001f, 0, 0, 1}, r)->imageByCompositingOverImage(image);
    // The filter's box is an eighth of a pixel larger on each side and is given in fractions of
    // the region. In the first case x = 2 and width 1 become 1.875 and 1.25, and dividing by 8
    // gives 0.234375 and 0.15625.
    const LXRect r = LXRectInset(c.pixels, -0.125, -0.125);
    const auto w = float(c.region.width), h = float(c.region.height);
    const vec4 box =
        c.red.empty() ? vec4{} : vec4{float(r.x) / w, float(r.y) / h, float(r.width) / w, float(r.height) / h};
    expectRow(stored(reduced(image, "VLAreaBoundsRed", c.region)), {box}, 1e-6f);
  }
}

TEST(Normalizing, StretchesColorsThatArentPremultiplied) {
  // In the region red runs from 0.2 to 0.6, green from 0.5 to 0.25, and blue is flat.
  const auto straight = [](int x, int y) { return vec4{0.1f * float(x), 0.625f - 0.125f * float(y), 0.7f, 1}; };
  // Alternates like a chessboard, so extremes of premultiplied colours would be wrong: red 0.2
  // would count as 0.05 where alpha is 0.25.
  const auto alpha = [](int x, int y) { return (x + y) % 2 ? 1 : 0.25f; };
  const auto image = picture(9, 5, [=](int x, int y) { return straight(x, y) * alpha(x, y); });
  const auto all = reduced(image, "VLAreaMinMaxNormalize", {2, 1, 5, 3});
  EXPECT_EQ(all->extent(), image->extent());
  // The extremes come from the region, but the whole image is stretched, without clamping: red is
  // -0.5 at x = 0 and 1.5 at x = 8. Blue has no range and becomes 0.
  expectPicture(all, image->extent(),
                [=](int x, int y) { return vec4{float(x - 2) / 4, float(3 - y) / 2, 0, 1} * alpha(x, y); });
  expectPicture(reduced(image, "VLAreaMinMaxRedNormalize", {2, 1, 5, 3}), image->extent(),
                [=](int x, int y) { return vec4{float(x - 2) / 4, straight(x, y).y, 0.7f, 1} * alpha(x, y); });
}

// Rounding errors of the extremes would be multiplied by 100,000.
TEST(Normalizing, TurnsAFlatImageBlack) {
  const LXRect all{0, 0, 30, 20};
  const auto source = picture(30, 20, [](int, int) { return vec4{0.7f, 0.7f, 0.7f, 1}; });
  for (const auto& flat : {source, source->imageByApplyingFilter("VLGammaAdjust", {{"inputPower", 2}})}) {
    expectPicture(reduced(flat, "VLAreaMinMaxNormalize", all), all, [](int, int) { return vec4{0, 0, 0, 1}; });
    EXPECT_EQ(rendered(reduced(flat, "VLAreaMinMaxRedNormalize", all), all).at(3, 3).x, 0);
  }
}

TEST(Centroids, AreTheCenterOfTheRedPixels) {
  const auto black = patch({0, 1, 0, 1}, {-50, -50, 5000, 300});
  const auto with = [&](float red, const LXRect& r, const Ref<VLImage>& below) {
    return patch({red, 0, 0, 1}, r)->imageByCompositingOverImage(below);
  };
  const auto far = with(0.01f, {3001, 207, 1, 1}, black);
  const struct {
    Ref<VLImage> image;
    LXRect region;
    // Red is the weight. In the second case the centres 0.5 and 3.5 weigh 1 and 0.5, which gives
    // (0.5 + 1.75) / 1.5 = 1.5. Without any red, the result is the corner of the region.
    vec2 point;
  } cases[] = {
      {with(1, {30, 40, 1, 1}, black), {10, 20, 100, 50}, {30.5, 40.5}},
      {with(1, {0, -3, 1, 1}, with(0.5, {3, -3, 1, 1}, black)), {-7.5, -60, 600, 99}, {1.5, -2.5}},
      {black, {10, 20, 100, 50}, {10, 20}},
      {far, {0, 0, 4000, 250}, {3001.5, 207.5}},
      {far, LXRectInfinite, {3001.5, 207.5}},  // too wide for the kernel bank
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.region.width);
    // The coordinates come out as a colour, x in red and y in green. Near 3001.5 half floats are 2
    // apart, so the intermediate image must be more precise.
    expectRow(stored(reduced(c.image, "VLAreaRedCentroid", c.region)), {{c.point.x, c.point.y, 0, 1}});
  }
}

TEST(Centroids, AreRefinedAroundAPoint) {
  // Two red pixels, 3 and 10 to the right of the point; far from the origin, where half floats have no fractions.
  const auto image = picture(60, 40, [](int x, int y) {
                       return vec4{y == 20 && (x == 23 || x == 30) ? 0.5f : 0, 0, 0, 1};
                     })->imageByApplyingTransform({1, 0, 0, 1, 3000, 0});
  const auto refined = [&](const Any& center, int mode, double radius, double minWeight) {
    return image->imageByApplyingFilter("VLAreaRedRadialCentroid", {{"inputExtent", vec(3000, 0, 60, 40)},
                                                                    {"inputCenter", center},
                                                                    {"inputRadialMode", mode},
                                                                    {"inputRadius", radius},
                                                                    {"inputMinWeight", minWeight}});
  };
  // Mode 1 weighs a pixel at distance d with exp(-9 * d * d / (radius * radius)). For radius 20
  // the weights are about 0.817 and 0.105, which moves the point by about 3.8.
  const double near = std::exp(-9.0 * 9 / 400), far = std::exp(-9.0 * 100 / 400);
  const struct {
    int mode;
    // In mode 0 both pixels count alike, which moves the point by 6.5, but a distance equal to the
    // radius is already outside: radius 10 leaves only the near pixel. The point stays if
    // inputMinWeight isn't reached, if no red is in range, or in mode 2.
    double radius, minWeight, moved;
  } cases[] = {{0, 11, 0, 6.5},   {0, 10, 0, 3},   {1, 20, 0, (3 * near + 10 * far) / (near + far)},
               {0, 11, 0.4, 6.5}, {0, 11, 0.6, 0}, {0, 2, 0.01, 0},
               {2, 11, 0, 0}};
  for (const auto& c : cases) {
    SCOPED_TRACE(bwFormat("mode %d, radius %g, at least %g", c.mode, c.radius, c.minWeight));
    expectRow(refined(vec(3020.5, 20.5), c.mode, c.radius, c.minWeight), {{float(3020.5 + c.moved), 20.5, 0, 1}},
              5e-3f);
  }
  // The filter can refine its own result: each pass starts from the point that the previous one found.
  const auto first = refined(vec(3020.5, 20.5), 0, 11, 0.01)->imageByClampingToExtent();
  // The first pass ends at 3027, 3.5 away from both red pixels. Radius 3.75 finds both and 3.25
  // finds neither, so the point stays. An error of more than 0.25 would leave just one pixel in
  // range and pull the point to it.
  expectRow(refined(refined(first, 0, 3.75, 0.01), 0, 3.25, 0.01), {{3027, 20.5, 0, 1}}, 5e-3f);

  const auto mask = VLFilter::filterWithName(
      "VLCircularMaskFromPointImage", {{"inputCoordinate", refined(first, 0, 2, 0.01)}, {"inputInnerRadius", 2.6}});
  const auto disk = [](int x, int y) { return vec4{1, 1, 1, 1} * (std::hypot(x - 3026.5, y - 20) <= 2.6); };
  expectPicture(mask->outputImage(), {3020, 12, 16, 16}, disk);
  mask->setValue(6, "inputOuterRadius");
  const Picture soft = rendered(mask->outputImage(), {3020, 12, 16, 16});
  // This is the share of a Gaussian with standard deviation 2 that lies within 2.6 of its centre:
  // 1 - exp(-0.845), about 0.57. The pixel's centre is half a pixel off, which the tolerance
  // allows.
  EXPECT_NEAR(soft.at(3026, 20).w, 1 - std::exp(-2.6 * 2.6 / (2 * 2 * 2)), 0.05);
}

}  // namespace
}  // namespace VL
