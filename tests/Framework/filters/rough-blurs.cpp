// Blurs that work in short passes or on small copies, compared with the same steps in plain loops.
#include <map>

#include "blur-picture.h"

namespace VL {
namespace {
using namespace blurs;

// Outside this rectangle, the soft edge of an enlarged copy is cut off at the extent.
constexpr LXRect kInside{-2, -2, kWidth + 4, kHeight + 4};

// Remembers the colours, so that each pixel is computed only once.
Colors remembered(const Colors& colors) {
  // Copies of the returned function share one map through the pointer. Without it the cost would
  // multiply with each nested pass, since a pinwheel asks for a pixel and four positions, and each
  // would run the previous pass again.
  return [=, known = std::make_shared<std::map<std::pair<int, int>, vec4>>()](int x, int y) {
    if (const auto found = known->find({x, y}); found != known->end()) return found->second;
    return (*known)[{x, y}] = colors(x, y);
  };
}
Colors mixed(const Colors& a, const Colors& b, float share) {
  return [=](int x, int y) { return a(x, y) * (1 - share) + b(x, y) * share; };
}
// Averages a pixel, whose weight is `own`, and four positions around it. These are quarter turns of (dx, dy).
Colors pinwheel(const Colors& colors, double dx, double dy, float own) {
  // The four positions share what `own` leaves, so the weights add up to 1: 2 / 11 for the pixel
  // leaves 9 / 44 for each of them.
  return remembered([=](int x, int y) {
    vec4 sum = colors(x, y) * own;
    for (const auto [u, v] : {LXPoint{dx, dy}, {-dy, dx}, {-dx, -dy}, {dy, -dx}})
      sum = sum + between(colors, x + 0.5 + u, y + 0.5 + v) * ((1 - own) / 4);
    return sum;
  });
}
Colors blockMeans(const Colors& colors, int size) {
  return remembered([=](int x, int y) {
    vec4 sum{};
    for (int i = 0; i < size * size; i++) sum = sum + colors(x * size + i % size, y * size + i / size);
    return sum / float(size * size);
  });
}
Colors enlarged(const Colors& colors, double factor) {
  return [=](int x, int y) { return between(colors, (x + 0.5) / factor, (y + 0.5) / factor); };
}

// The blur must interpolate between pixels, even if the image is set to nearest sampling.
Ref<VLImage> ofNearest(const char* name, const Ref<BWDictionary>& inputs) {
  return picture(kWidth, kHeight, colorAt)->imageBySamplingNearest()->imageByApplyingFilter(name, inputs);
}

TEST(CheapBlur, RoundsItsPassesToTenths) {
  const auto passes = [](Colors colors, int count) {
    for (int i = 0; i < count; i++) {
      // Each pass reaches about 1.4 times as far as the one before, and every second one turns the
      // other way: (1.33, 0.33), then (1.89, -0.47).
      const double k = std::pow(1.4142, i) / 3;
      colors = pinwheel(colors, 4 * k, i % 2 ? -k : k, 2 / 11.f);
    }
    return colors;
  };
  const struct {
    double passes, sampling;
    // A fraction mixes two results: 1.27 counts as 1.3, so the second pass has a share of 0.3.
    // Zero and negative counts leave the image unchanged.
    Colors expected;
  } cases[] = {{0, 1, colorAt},
               {-2, 0, colorAt},
               {2.04, 1, passes(colorAt, 2)},
               {2.96, 1, passes(colorAt, 3)},
               {1.27, 1, mixed(passes(colorAt, 1), passes(colorAt, 2), 0.3f)},
               {2, 2, enlarged(passes(blockMeans(colorAt, 2), 2), 2)}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.passes);
    expectPicture(ofNearest("VLCheapBlur", {{"inputPasses", c.passes}, {"inputSampling", c.sampling}}), kInside,
                  c.expected, 3e-3f);
  }
}

TEST(CheatBlur, EnlargesASmallCopy) {
  for (const auto [amount, factor] : {std::pair(0, 1), {2, 1}, {4, 2}, {8, 4}, {9, 6}, {20, 12}, {50, 24}, {60, 36}}) {
    SCOPED_TRACE(amount);
    const Colors small = blockMeans(colorAt, factor);
    // The pinwheel's share depends on the amount and the factor: 4 / (3 * 2) = 0.67 for amount 4,
    // and 9 / (3 * 6) = 0.5 for amount 9.
    expectPicture(ofNearest("VLCheatBlur", {{"inputAmount", amount}}), kInside,
                  enlarged(mixed(small, pinwheel(small, 0.5, 1.5, 0.08f), float(amount) / float(3 * factor)), factor),
                  3e-3f);
  }
}

// The image halved `level` times, and enlarged again.
Colors copyAt(int level) {
  Colors small = colorAt;
  // The lambda copies the previous `small` before the assignment replaces it, so each level reads
  // the one before it and not itself.
  for (int i = 0; i < level; i++)
    small = remembered([=](int x, int y) {
      vec4 sum{};
      // Of these 16 pixels the middle four weigh 2, the eight beside them 1 and the corners 0,
      // which makes 16 in total.
      for (int v = -1; v < 3; v++)
        for (int u = -1; u < 3; u++)
          sum = sum + small(2 * x + u, 2 * y + v) * float((u == 0 || u == 1) + (v == 0 || v == 1));
      return sum / 16.f;
    });
  return [=](int x, int y) {
    // This is the cubic B-spline: 2/3 at distance 0, 1/6 at 1 and 0 at 2. It is valid up to 2,
    // which the loops below don't exceed.
    const auto spline = [](double d) { return (std::pow(2 - d, 3) - 4 * std::pow(std::max(1 - d, 0.0), 3)) / 6; };
    const double px = std::ldexp(x + 0.5, -level) - 0.5, py = std::ldexp(y + 0.5, -level) - 0.5;
    vec4 sum{};
    for (int v = int(std::floor(py)) - 1; v <= py + 2; v++)
      for (int u = int(std::floor(px)) - 1; u <= px + 2; u++)
        sum = sum + small(u, v) * float(spline(std::fabs(u - px)) * spline(std::fabs(v - py)));
    return sum;
  };
}

TEST(MaskedVariableBlur, MixesTheTwoCopiesAroundEachRadius) {
  // Copy 0 is the image itself, since copyAt(0) would still smooth it with the spline. The last
  // copy stands twice, so that index level + 1 exists at level 6.
  const Colors copies[] = {colorAt, copyAt(1), copyAt(2), copyAt(3), copyAt(4), copyAt(5), copyAt(6), copyAt(6)};
  const auto green = [](int x) { return float(x - 4) / 64; };  // from below 0 to above 1
  const auto mask = picture(75, 40, [&](int x, int) { return vec4{1, green(x), 0, 1}; });
  for (const double radius : {1, 5, 24, 100}) {
    SCOPED_TRACE(radius);
    expectPicture(
        filtered("VLMaskedVariableBlur", {{"inputMask", mask}, {"inputRadius", radius}}), kRect,
        [&](int x, int y) {
          const double part = x < 75 && y >= 0 && y < 40 ? std::clamp(green(x), 0.f, 1.f) : 0;
          // Where the mask is 0, log2 gives minus infinity, which the clamp turns into level 0. A
          // full mask with radius 24 gives log2(32) = 5.
          const double level = std::clamp(std::log2(part * radius / 0.75), 0.0, 6.0);
          return mixed(copies[int(level)], copies[int(level) + 1], float(level - int(level)))(x, y);
        },
        3e-3f);
  }
  const auto large = VLImage::whiteImage()->imageByCroppingToRect({0, 0, 1000, 1000});
  // These numbers fit a copy with pixels of 64: 1000 needs 16 of them, and 3 more on each side
  // make 22 * 64 = 1408, starting at -3 * 64 = -192.
  EXPECT_EQ(large->imageByApplyingFilter("VLMaskedVariableBlur", {{"inputMask", mask}})->extent(),
            LXRectMake(-192, -192, 1408, 1408));
  EXPECT_EQ(large->imageByApplyingFilter("VLMaskedVariableBlur"), large);
}

}  // namespace
}  // namespace VL
