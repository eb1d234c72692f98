// One pixel of many, against plain loops.
#include <algorithm>

#include "Velorin/VLFilter.h"
#include "Velorin/VLVector.h"
#include "support/pictures.h"

namespace VL {
namespace {

// Some colours are negative; pixels with the same alpha have the same colour.
vec4 colorAt(int x, int y) {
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
  vec4 out = pixels[0];
  for (const vec4& p : pixels) out = {pick(out.x, p.x), pick(out.y, p.y), pick(out.z, p.z), pick(out.w, p.w)};
  return out;
}
vec4 redRange(const std::vector<vec4>& pixels) {
  return {eachChannel<std::min<float>>(pixels).x, eachChannel<std::max<float>>(pixels).x, 0, 1};
}
bool lessAlpha(const vec4& a, const vec4& b) { return a.w < b.w; }

TEST(Reductions, LeaveOnePixelOfARegion) {
  const auto image = picture(400, 330, colorAt);
  const std::pair<const char*, Reduce> filters[] = {
      {"VLAreaAverage", mean},
      {"VLAreaMaximum", eachChannel<std::max<float>>},
      {"VLAreaMinimum", eachChannel<std::min<float>>},
      {"VLAreaMinMaxRed", redRange},
      {"VLAreaMaximumAlpha", [](const std::vector<vec4>& p) { return *std::ranges::max_element(p, lessAlpha); }},
      {"VLAreaMinimumAlpha", [](const std::vector<vec4>& p) { return *std::ranges::min_element(p, lessAlpha); }},
  };
  const LXRect regions[] = {{0, 0, 1, 1},    {7, 9, 2, 2},   {0, 0, 5, 5},     {30, 40, 8, 8},     {0, 0, 100, 37},
                            {11, 3, 1, 300}, {5, 7, 300, 1}, {0.5, 0.5, 2, 2}, {390, 320, 50, 50}, {0, 0, 400, 330}};
  for (const auto& [name, reduce] : filters)
    for (const LXRect& r : regions) {
      SCOPED_TRACE(std::string(name) + " of " + std::to_string(r.width) + " x " + std::to_string(r.height));
      std::vector<vec4> pixels;
      for (int y = int(std::ceil(r.y)); y + 1 <= std::min(r.y + r.height, 330.0); y++)
        for (int x = int(std::ceil(r.x)); x + 1 <= std::min(r.x + r.width, 400.0); x++) pixels.push_back(colorAt(x, y));
      const vec4 expected = reduce(pixels);
      const auto one = image->imageByApplyingFilter(name, {{"inputExtent", VLVector::vectorWithLXRect(r)}});
      EXPECT_EQ(one->extent(), LXRectMake(0, 0, 1, 1));
      expectPicture(one, {-1, -1, 3, 3}, [&](int x, int y) { return x == 0 && y == 0 ? expected : vec4{}; });
    }
}

TEST(Reductions, OfNothingAreEmpty) {
  const auto image = picture(40, 30, colorAt);
  for (const char* name : {"VLAreaAverage", "VLAreaMaximum"}) {
    const auto of = [&](const Ref<VLImage>& i, const LXRect& r) {
      return i->imageByApplyingFilter(name, {{"inputExtent", VLVector::vectorWithLXRect(r)}});
    };
    EXPECT_EQ(of(image, {50, 0, 5, 5}), VLImage::emptyImage());
    EXPECT_EQ(of(image, {0.2, 0, 0.6, 5}), VLImage::emptyImage());
    EXPECT_EQ(of(image->imageByClampingToExtent(), LXRectInfinite), VLImage::emptyImage());
    EXPECT_EQ(of(image, LXRectInfinite)->extent(), LXRectMake(0, 0, 1, 1));
  }
}

}  // namespace
}  // namespace VL
