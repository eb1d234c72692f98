// The bilateral filter, compared with its two passes in plain loops.
#include "blur-picture.h"

namespace VL {
namespace {
using namespace blurs;

constexpr double kSpace = 1.5, kRange = 0.3;  // five pixels to each side

// Colours without premultiplication; beyond the edges the outermost pixels repeat.
Colors straight(const Colors& colors, int width, int height) {
  return [=](int x, int y) {
    // Clamping comes before the division, so a position beyond the edges never reads the empty
    // surroundings, where colorAt has alpha 0 and the quotients would be NaN.
    const vec4 c = colors(std::clamp(x, 0, width - 1), std::clamp(y, 0, height - 1));
    return vec4{c.x / c.w, c.y / c.w, c.z / c.w, c.w};
  };
}

// With a separate guide image, transparent pixels of the source count less as well.
enum class Guide { Own, Other };
// One pass along (dx, dy). It returns a function that works out a pixel only when asked, so passes
// nest by taking another pass as guide or values. Their order matters, since the colour weights
// make the filter only roughly separable.
Colors pass(Guide kind, const Colors& guide, const Colors& values, int dx, int dy) {
  return [=](int x, int y) {
    vec4 sum{};
    float weights = 0;
    for (int i = -5; i <= 5; i++) {
      const vec4 g = guide(x + i * dx, y + i * dy), d = g - guide(x, y);
      const vec4 value = values(x + i * dx, y + i * dy);
      // At i = 5 the distance factor is exp(-25 / 2.25), about 0.000015, so the loop may stop
      // there. With Guide::Own, g.w already is the alpha of the value, and a second factor would
      // count it twice.
      const auto w = float(std::exp(-i * i / (kSpace * kSpace)) * g.w * (kind == Guide::Other ? value.w : 1) *
                           std::exp(-(d.x * d.x + d.y * d.y + d.z * d.z) / (kRange * kRange)));
      sum = sum + value * w, weights += w;
    }
    // Only colour is averaged; alpha is that of the pixel in the middle.
    return vec4{sum.x / weights, sum.y / weights, sum.z / weights, values(x, y).w};
  };
}

TEST(Bilateral, WeightsByDistanceAndColorUpToTheEdges) {
  const Colors own = straight(colorAt, kWidth, kHeight), across = pass(Guide::Own, own, own, 1, 0);
  const auto guided = [&](int width, int height) {
    const Colors guide = straight(testColor, width, height);
    return std::pair(testPicture(width, height), pass(Guide::Other, guide, pass(Guide::Other, guide, own, 1, 0), 0, 1));
  };
  // Without a guide image, the second pass compares colours that the first has already smoothed. A
  // guide image stays the same for both passes; one here is smaller than the source and one
  // larger.
  const std::pair<Ref<VLImage>, Colors> cases[] = {
      {nullptr, pass(Guide::Own, across, across, 0, 1)}, guided(30, 20), guided(90, 70)};
  for (const auto& [guide, expected] : cases) {
    SCOPED_TRACE(guide->extent().width);
    const auto image = filtered("VLCheapBilateral",
                                {{"inputSource", guide}, {"inputSigmaSpace", kSpace}, {"inputSigmaRange", kRange}});
    EXPECT_EQ(image->extent(), LXRectMake(0, 0, kWidth, kHeight));
    expectPicture(
        image, image->extent(),
        [&](int x, int y) {
          const vec4 c = expected(x, y);
          return vec4{c.x, c.y, c.z, 1} * c.w;
        },
        3e-3f);
  }
}

TEST(Bilateral, ReturnsTheInputForUselessSigmasAndNilForInfiniteImages) {
  const auto image = testPicture();
  for (const auto [key, value] : {std::pair("inputSigmaSpace", 0.1),
                                  {"inputSigmaSpace", -5},
                                  {"inputSigmaSpace", NAN},
                                  {"inputSigmaRange", 0},
                                  {"inputSigmaRange", NAN}})
    EXPECT_EQ(image->imageByApplyingFilter("VLCheapBilateral", {{key, value}}), image) << key << " " << value;
  EXPECT_FALSE(VLImage::redImage()->imageByApplyingFilter("VLCheapBilateral"));
}

}  // namespace
}  // namespace VL
