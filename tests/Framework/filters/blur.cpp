// Blurs and convolutions, compared with plain sums over the neighbouring pixels.
#include <array>
#include <cmath>
#include <vector>

#include "Velorin/VLColor.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "Velorin/VLVector.h"
#include "blur-picture.h"
#include "core/host.h"
#include "support/software-context.h"

namespace VL {
namespace {

using namespace blurs;

// The neighbours as a filter that keeps alpha weights them. They get the alpha of the pixel at (x, y); what a more
// transparent neighbour lacks is filled with that pixel's colour.
Colors seenFrom(int x, int y) {
  // Either way the result has alpha own.w, so the weights act on colour alone. Seen from a pixel
  // of alpha 0.5, an opaque neighbour is halved; seen from an opaque pixel, a neighbour of alpha
  // 0.5 gets half of own added. own.w is never 0, because endlessColorAt reads only pixels within
  // the image, whose alpha is 0.5 or 1.
  return [own = endlessColorAt(x, y)](int i, int j) {
    const vec4 other = endlessColorAt(i, j);
    return other.w > own.w ? other * (own.w / other.w) : other + own * (1 - other.w / own.w);
  };
}

TEST(Convolutions, AddUpWeightedPixels) {
  // The weight for an offset in a square kernel, stored row by row from the top while dy points
  // up. For 3x3, dx = -1 and dy = 1 give index (1 - 1) * 3 - 1 + 1 = 0, the upper left. Offsets
  // outside a small kernel weigh 0, so a reach of 3 serves all sizes up to 7x7.
  const auto square = [](const std::vector<double>& w, int dx, int dy) {
    const int n = int(std::lround(std::sqrt(double(w.size())))), h = n / 2;
    return std::abs(dx) > h || std::abs(dy) > h ? 0 : w[size_t((h - dy) * n + dx + h)];
  };
  std::vector<double> uneven5(25), uneven7(49), binomial, oneRow(25);
  oneRow[10] = oneRow[14] = 0.25, oneRow[12] = -0.5;  // a product of a row and a column, but for its sign
  // Subtracting 3.0 turns the unsigned remainder into a double, so that some weights can be
  // negative. These kernels have no symmetry, which exposes a result that is mirrored or
  // transposed.
  for (size_t i = 0; i < 25; i++) uneven5[i] = double((i * 7) % 11 - 3.0) / 60;
  for (size_t i = 0; i < 49; i++) uneven7[i] = double((i * 5) % 13 - 4.0) / 120;
  for (const double a : {1, 4, 6, 4, 1})
    for (const double b : {1, 4, 6, 4, 1}) binomial.push_back(a * b / 256);
  const struct {
    const char* name;
    std::vector<double> weights;
  } cases[] = {
      {"VLConvolution3X3", std::vector<double>(9, 1 / 9.0)},
      {"VLConvolution3X3", {0.0625, 0.125, 0.0625, 0.125, 0.25, 0.125, 0.0625, 0.125, 0.0625}},
      {"VLConvolution3X3", {0, -1, 0, -1, 4.5, -1, 0, -1, 0}},
      {"VLConvolution3X3", {0.1, 0.2, 0, 0, 0.3, 0.1, 0.05, 0.25, 0}},
      {"VLConvolution5X5", binomial},
      {"VLConvolution5X5", uneven5},
      {"VLConvolution5X5", oneRow},
      {"VLConvolution7X7", uneven7},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(bwFormat("%s with %g first", c.name, c.weights[0]));
    const auto weights = VLVector::vectorWithValues(c.weights.data(), c.weights.size());
    const auto image = picture(kWidth, kHeight, colorAt);
    const auto at = [&](int x, int y, const Colors& colors) {
      return sum(x, y, 3, [&](int dx, int dy) { return square(c.weights, dx, dy); }, colors);
    };
    expectPicture(
        image->imageByApplyingFilter(c.name, {{"inputWeights", weights}}), kRect,
        [&](int x, int y) { return at(x, y, colorAt); }, 4e-3f);
    // These filters keep alpha, so the image doesn't grow, and the bias is premultiplied.
    const std::string keepsAlpha = std::string("VLConvolutionRGB") + (c.name + 13);
    expectPicture(
        image->imageByApplyingFilter(keepsAlpha, {{"inputWeights", weights}, {"inputBias", 0.25}}), kRect,
        [&](int x, int y) {
          const float alpha = colorAt(x, y).w;
          // The sum is made of colours scaled to this pixel's alpha, so the bias is scaled as
          // well: 0.125 where alpha is 0.5. Alpha is set afterwards, because the weights need not
          // add up to 1.
          vec4 v = at(x, y, seenFrom(x, y)) + 0.25f * alpha;
          v.w = alpha;
          // Outside the image seenFrom still sees the repeated edge pixels, so without this test
          // colour would be expected where alpha is 0.
          return v.w > 0 ? v : vec4{};
        },
        4e-3f);
    // Opaque images have a faster path.
    const Colors opaqueAt = [](int x, int y) {
      const vec4 v = endlessColorAt(x, y);
      return vec4{v.x, v.y, v.z, 1};
    };
    expectPicture(
        image->imageBySettingAlphaOneInExtent(image->extent())
            ->imageByApplyingFilter(keepsAlpha, {{"inputWeights", weights}}),
        image->extent(),
        [&](int x, int y) {
          const vec4 v = at(x, y, opaqueAt);
          return vec4{v.x, v.y, v.z, 1};
        },
        4e-3f);
  }
}

// Weights that sum to more than 1 make a photo brighter. Its alpha stays 1, whether colours are stored premultiplied or
// not.
TEST(Convolutions, BrightenPremultipliedAndStraightImagesAlike) {
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const auto card =
      VLImage::imageWithColor(VLColor::colorWithRed(0.8, 0.5, 0.2))->imageByCroppingToRect({-20, -20, 50, 50});
  // Only the middle weight counts, so each pixel is multiplied by 1.5. If alpha became 1.5 too,
  // dividing by it would undo the gain, and the unpremultiplied bitmap would show 204 for red
  // instead of 244.
  const auto brighter = card->imageByApplyingFilter(
      "VLConvolution3X3", {{"inputWeights", VLVector::vectorWithValues({0, 0, 0, 0, 1.5, 0, 0, 0, 0})}});
  const auto chosen = VLImage::imageWithArrayOfImages({card, brighter}, [](const BWDictionary*) { return 1; });
  const auto filtered = brighter->imageByApplyingFilter("VLMedianFilter");
  const auto smaller = brighter->imageByApplyingFilter("VLLanczosScaleTransform", {{"inputScale", 0.7}});
  const auto larger = brighter->imageByApplyingFilter("VLBicubicScaleTransform", {{"inputScale", 1.6}});
  const auto multiplied =
      brighter->imageByApplyingFilter("VLMultiplyBlendMode", {{kVLInputBackgroundImageKey, VLImage::whiteImage()}});
  const auto cutOut =
      brighter->imageByApplyingFilter("VLSourceInCompositing", {{kVLInputBackgroundImageKey, brighter}});
  for (const auto& [name, image] : {std::pair{"itself", brighter},
                                    {"chosen", chosen},
                                    {"filtered", filtered},
                                    {"clamped", brighter->imageByApplyingFilter("VLColorClamp")},
                                    {"smaller", smaller},
                                    {"larger", larger},
                                    {"laid on green", brighter->imageByCompositingOverImage(VLImage::greenImage())},
                                    {"multiplied", multiplied},
                                    {"cut out", cutOut}})
    for (const bool software : {false, true})
      for (const auto mode : {VLRenderDestination::Premultiplied, VLRenderDestination::Unpremultiplied}) {
        std::array<uint8_t, 4> pixel{};
        const auto destination = VLRenderDestination::withBitmapData(pixel.data(), 1, 1, 4, kVLFormatRGBA8);
        destination->setColorSpace(sRGB);
        destination->setAlphaMode(mode);
        const auto task = softwareOrDefault(software)->startTaskToRender(image, {4, 4, 1, 1}, destination, {});
        EXPECT_TRUE(task->waitUntilCompleted());
        // The factor acts on linear light: 0.8 in sRGB is about 0.604, times 1.5 is 0.906, and
        // that encodes to 0.957, or 244 of 255.
        EXPECT_EQ(pixel, (std::array<uint8_t, 4>{244, 154, 63, 255})) << name << software << mode;
      }
}

// In separable kernels such as 1 2 1, often only the second pass divides by the sum of the weights.
TEST(Convolutions, MayExceed1BetweenTwoPasses) {
  const auto photo = picture(16, 16, colorAt);
  const auto times = [](double weight) -> Ref<BWDictionary> {
    return {{"inputWeights", VLVector::vectorWithValues({0, 0, 0, 0, weight, 0, 0, 0, 0})}};
  };
  // An opaque pixel has alpha 4 after the first filter and 1 after the second. Held at 1 in
  // between, it would end at 0.25.
  const auto twice = photo->imageByApplyingFilter("VLConvolution9Horizontal", times(4))
                         ->imageByApplyingFilter("VLConvolution9Vertical", times(0.25));
  expectPicture(twice, photo->extent(), colorAt, 4e-3f);
}

TEST(Convolutions, DrawNoOutlineIfAlphaIsKept) {
  // A square from 6 to 17 whose outermost ring has alpha 0.25. Its colour before premultiplication
  // is the same everywhere, so a change at the ring can only come from how neighbours of another
  // alpha are counted.
  const Colors cutOut = [](int x, int y) {
    const int inside = std::min({x - 6, y - 6, 17 - x, 17 - y});
    return vec4{0.25f, 0.5f, 1, 1} * (inside < 0 ? 0 : inside == 0 ? 0.25f : 1);
  };
  for (const auto& [name, count] : {std::pair{"VLConvolutionRGB3X3", 9u},
                                    {"VLConvolutionRGB5X5", 25u},
                                    {"VLConvolutionRGB7X7", 49u},
                                    {"VLConvolutionRGB9Horizontal", 9u},
                                    {"VLConvolutionRGB9Vertical", 9u}})
    for (const double middle : {1.0 / count, 2.0, 1.0}) {  // an average, a sharpener, and an edge detector
      const double sum = middle == 1 ? 0 : 1;
      SCOPED_TRACE(bwFormat("%s with %g in the middle", name, middle));
      // The other weights share what the middle leaves of the sum. With 9 weights and 2 in the
      // middle, each is (1 - 2) / 8 = -0.125; with 1 / 9 in the middle, each is 1 / 9 as well.
      std::vector<double> weights(count, (sum - middle) / (count - 1));
      weights[count / 2] = middle;
      expectPicture(
          picture(24, 24, cutOut)
              ->imageByApplyingFilter(name,
                                      {{"inputWeights", VLVector::vectorWithValues(weights.data(), weights.size())}}),
          {0, 0, 24, 24},
          [&](int x, int y) {
            // Each neighbour counts as if it had the pixel's own colour, so the result is that
            // colour times the sum of the weights: unchanged for the first two kernels, black for
            // the edge detector.
            const vec4 c = cutOut(x, y);
            return vec4{c.x * float(sum), c.y * float(sum), c.z * float(sum), c.w};
          },
          2e-3f);
    }
}

TEST(Convolutions, AlongRowsAndColumns) {
  const auto image = picture(kWidth, kHeight, colorAt);
  // A single 1 at the front shows which end of the list is which. The first weight reads the pixel
  // 4 above in a column and 4 to the left in a row, so the picture moves down or right.
  const auto first = VLVector::vectorWithValues({1, 0, 0, 0, 0, 0, 0, 0, 0});
  expectPicture(image->imageByApplyingFilter("VLConvolution9Vertical", {{"inputWeights", first}}), kRect,
                [](int x, int y) { return colorAt(x, y + 4); });
  expectPicture(image->imageByApplyingFilter("VLConvolution9Horizontal", {{"inputWeights", first}}), kRect,
                [](int x, int y) { return colorAt(x - 4, y); });
  expectPicture(image->imageByApplyingFilter("VLConvolutionRGB9Vertical", {{"inputWeights", first}}), kRect,
                [](int x, int y) { return colorAt(x, y).w > 0 ? seenFrom(x, y)(x, y + 4) : vec4{}; });
  const auto few = VLVector::vectorWithX(1, 2);
  EXPECT_FALSE(image->imageByApplyingFilter("VLConvolution9Vertical", {{"inputWeights", few}}));
  EXPECT_THROW(image->imageByApplyingFilter("VLConvolution5X5", {{"inputWeights", few}}), BWException);
  EXPECT_EQ(image->imageByApplyingFilter("VLConvolution7X7"), image);
}

TEST(Convolutions, OverArbitraryOffsets) {
  const auto points = make<BWArray>(), weights = make<BWArray>();
  const auto convolved = [&] {
    return filtered("VLConvolution", {{"inputPoints", points}, {"inputWeights", weights}});
  };
  EXPECT_FALSE(convolved());
  // The offsets run from -10.5 to 2 across and from 0 to 6 up, often with fractions. Reads thus
  // fall between pixels, and the moved copies stay within the margin of kRect.
  const auto offset = [](int i) { return LXPoint{2 - (i * 7 % 11) * 1.25, (i * 5 % 13) * 0.5}; };
  const auto weight = [](int i) { return float(5 - i * 3 % 7) / 16; };
  for (int count = 1; count <= 17; count++) {
    SCOPED_TRACE(count);
    points->push_back(VLVector::vectorWithX(offset(count - 1).x, offset(count - 1).y));
    EXPECT_FALSE(convolved());
    weights->push_back(weight(count - 1));
    // A positive offset reads from the right, so the image itself moves left: offset(0) is (2, 0)
    // and the extent starts at -2.
    if (count == 1) EXPECT_EQ(convolved()->extent(), LXRectMake(-2, 0, kWidth, kHeight));
    expectPicture(
        convolved(), kRect,
        [&](int x, int y) {
          vec4 sum{};
          for (int i = 0; i < count; i++)
            sum = sum + between(colorAt, x + 0.5 + offset(i).x, y + 0.5 + offset(i).y) * weight(i);
          return sum;
        },
        4e-3f);
  }
}

TEST(Blurs, BoxesAreAverages) {
  const auto image = picture(kWidth, kHeight, colorAt);
  for (const int radius : {3, 6, 10, 16, 18, 24, 30}) {
    // inputRadius is roughly the whole width of the box: 3 gives floor(1.25) = 1 and a box of 3
    // pixels, 30 gives floor(14.75) = 14 and a box of 29. A reach of 14 still fits the margin of
    // kRect.
    const int reach = int(std::floor(radius * 0.5 - 0.25)), n = 2 * reach + 1;
    SCOPED_TRACE(n);
    expectPicture(
        image->imageByApplyingFilter("VLBoxBlur", {{"inputRadius", radius}}), kRect,
        [&](int x, int y) { return sum(x, y, reach, [&](int, int) { return 1.0 / (n * n); }); }, 4e-3f);
  }
  // Here floor(0.95) is 0, so the box is a single pixel.
  EXPECT_EQ(image->imageByApplyingFilter("VLBoxBlur", {{"inputRadius", 2.4}}), image);
}

// Far from the image, such a box still covers part of it.
TEST(Blurs, BoxesMayBeWiderThanTheImage) {
  constexpr int kReach = 2500, kSize = 2 * kReach + 1;
  const auto blurred = [](const Ref<VLImage>& i) {
    return i->imageByApplyingFilter("VLBoxBlur", {{"inputRadius", kSize + 1}});
  };
  const auto endless = blurred(picture(kWidth, kHeight, colorAt)->imageByClampingToExtent());
  // For a line of `count` pixels, returns how much each pixel weighs in a box around `at`. Edge pixels repeat.
  const auto shares = [](int at, int count) {
    // Positions outside the line add to its first or last pixel. For at = 0 and count = 70, pixel
    // 0 gets 2501 / 5001, the last gets 2432 / 5001 and the 68 between get 1 / 5001 each, together
    // 1.
    std::vector<double> found(count);
    for (int i = at - kReach; i <= at + kReach; i++) found[std::clamp(i, 0, count - 1)] += 1.0 / kSize;
    return found;
  };
  for (const auto& [x, y] : {std::pair{0, 0}, {kReach, -4}, {-kReach, kReach}, {3, -kReach - 3}, {9000, 9000}})
    expectPicture(
        endless, LXRectMake(x, y, 8, 6),
        [&](int px, int py) {
          const auto across = shares(px, kWidth), up = shares(py, kHeight);
          vec4 sum{};
          for (int j = 0; j < kHeight; j++)
            for (int i = 0; i < kWidth; i++) sum = sum + colorAt(i, j) * float(across[i] * up[j]);
          return sum;
        },
        4e-3f);

  const int width = 3000, height = 2000;
  const auto sheet = blurred(VLImage::whiteImage()->imageByCroppingToRect(LXRectMake(0, 0, width, height)));
  // The part of the box that overlaps the line from 0 to count. For at = -1000 the box ends before
  // 1501, so the share is 1501 / 5001. The outer max keeps it at 0 when the two don't meet.
  const auto covered = [](int at, int count) {
    return float(std::max(0, std::min(at + kReach + 1, count) - std::max(at - kReach, 0))) / kSize;
  };
  for (const auto& [x, y] : {std::pair{0, 0}, {-1000, 1000}, {width + 1000, height + 1500}})
    expectPicture(
        sheet, LXRectMake(x, y, 8, 6),
        [&](int px, int py) {
          const float v = covered(px, width) * covered(py, height);
          return vec4{v, v, v, v};
        },
        4e-3f);
}

// Wide blurs read a reduced copy of the image, so they differ a little from the exact sum.
TEST(Blurs, GaussiansMatchTheirSigma) {
  const auto image = picture(kWidth, kHeight, colorAt);
  const struct {
    double sigma;
    float tolerance;
  } cases[] = {{0.3, 0.01f}, {0.6, 0.01f}, {1, 0.01f}, {1.5, 0.01f}, {2.8, 0.01f}, {4, 0.02f}, {9, 0.02f}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.sigma);
    const int reach = int(4 * c.sigma) + 1;
    std::vector<double> mass;
    // Each weight is the integral of the bell curve over a pixel's width, not its height at the
    // centre. For narrow curves the two differ much: at sigma 0.3 the middle pixel gets 0.904,
    // while the height there is 1.33.
    for (int i = -reach; i <= reach; i++)
      mass.push_back(0.5 *
                     (std::erf((i + 0.5) / c.sigma / std::sqrt(2)) - std::erf((i - 0.5) / c.sigma / std::sqrt(2))));
    expectPicture(
        image->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", c.sigma}}), {0, 0, kWidth, kHeight},
        [&](int x, int y) {
          return sum(x, y, reach, [&](int dx, int dy) { return mass[size_t(dx + reach)] * mass[size_t(dy + reach)]; });
        },
        c.tolerance);
  }
  EXPECT_EQ(image->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", 0.1}}), image);
}

TEST(Blurs, GaussiansKeepWhiteWhiteAndOpaque) {
  const auto white = VLImage::whiteImage();
  // On endless white the result equals the sum of the weights, so an error in that sum shows as
  // grey or transparency. The tolerance of 0.0002 is about a twentieth of an 8-bit step.
  for (const double sigma : {0.2, 1.13, 2.6, 2.99, 3.0, 4.65, 10.35, 18.85, 500.0}) {
    SCOPED_TRACE(sigma);
    expectPicture(
        white->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", sigma}}), {0, 0, 4, 4},
        [](int, int) { return vec4{1, 1, 1, 1}; }, 2e-4f);
  }
}

TEST(Blurs, GaussiansHaveASigmaForEachAxis) {
  const auto mass = [](int i, double sigma) {
    return 0.5 * (std::erf((i + 0.5) / sigma * M_SQRT1_2) - std::erf((i - 0.5) / sigma * M_SQRT1_2));
  };
  for (const LXSize sigma : {LXSize{0.1, 4}, {4, 1.5}})
    expectPicture(
        filtered("VLGaussianBlurXY", {{"inputSigmaX", sigma.width}, {"inputSigmaY", sigma.height}}), {-4, -4, 24, 24},
        [&](int x, int y) {
          return sum(x, y, 14, [&](int dx, int dy) { return mass(dx, sigma.width) * mass(dy, sigma.height); });
        },
        0.02f);
}

TEST(Blurs, GaussiansArentCroppedForOldApplications) {
  for (const double sigma : {1.5, 4.0, 14.0}) {
    SCOPED_TRACE(sigma);
    // The reference is built and rendered before the HostOverride below exists, so the changed
    // host state can't affect it.
    const auto current = filtered("VLGaussianBlur", {{"inputRadius", sigma}});
    const Picture expected = rendered(current, {0, 0, kWidth, kHeight});
    HostOverride old;
    old->current = false;
    const auto image = filtered("VLGaussianBlur", {{"inputRadius", sigma}});
    if (sigma > 3) EXPECT_LT(image->extent().x, current->extent().x);
    expectPicture(image, expected.rect, [&](int x, int y) { return expected.at(x, y); }, 4e-3f);
  }
}

TEST(Sharpening, AddsTheDifferenceFromTheBlur) {
  const auto flat =
      picture(40, 40, [](int x, int) { return x < 20 ? vec4{0.25f, 0.25f, 0.25f, 1} : vec4{0.5f, 0.5f, 0.5f, 1}; });
  const Picture blurred =
      rendered(flat->imageByClampingToExtent()->imageByApplyingGaussianBlurWithSigma(2), {5, 5, 30, 30});
  for (const auto& [name, strength] :
       {std::pair("VLUnsharpMask", "inputIntensity"), {"VLSharpenLuminance", "inputSharpness"}})
    expectPicture(
        flat->imageByApplyingFilter(name, {{"inputRadius", 2}, {strength, 0.5}}), {12, 12, 16, 16},
        [&](int x, int y) {
          const vec4 s = x < 20 ? vec4{0.25f, 0.25f, 0.25f, 1} : vec4{0.5f, 0.5f, 0.5f, 1};
          // Right of the step, at x = 20, the blur is about 0.40, so the result is 0.5 + 0.1 * 0.5
          // = 0.55; left of it, 0.25 becomes about 0.20. Alpha is 1 in both and its difference is
          // 0.
          return s + (s - blurred.at(x, y)) * 0.5f;
        },
        4e-3f);
}

TEST(Sharpening, LeavesNoHaloAroundACutOut) {
  // The disc has one colour before premultiplication and a hard edge. A filter that took the
  // transparent surroundings for black would find a contrast at the rim and brighten it.
  const auto disc = picture(40, 40, [](int x, int y) {
    const float a = std::hypot(float(x) - 20, float(y) - 20) < 9 ? 1.f : 0.f;
    return vec4{a, a / 2, a / 4, a};
  });
  for (const char* name : {"VLUnsharpMask", "VLSharpenLuminance", "VLNoiseReduction"}) {
    SCOPED_TRACE(name);
    const auto sharp = disc->imageByApplyingFilter(name);
    expectPicture(sharp, {5, 5, 30, 30}, [&](int x, int y) {
      const float a = std::hypot(float(x) - 20, float(y) - 20) < 9 ? 1.f : 0.f;
      return vec4{a, a / 2, a / 4, a};
    });
  }
}

TEST(Sharpening, SmoothsNoiseAndSteepensEdges) {
  // Faint noise on both sides of a step.
  const Colors noisy = [](int x, int y) {
    x = std::clamp(x, 0, 29), y = std::clamp(y, 0, 19);
    const float v = (x < 15 ? 0.25f : 0.5f) + float((x * x + 3 * y) % 5) / 128;
    return vec4{v, v / 2, 0.25f, 1};
  };
  for (const auto [level, sharpness] : {std::pair(0.02f, 0.4f), {0.005f, 1}, {-1, 0.5f}, {0, 0}}) {
    SCOPED_TRACE(level);
    const auto image =
        picture(30, 20, noisy)
            ->imageByApplyingFilter("VLNoiseReduction", {{"inputNoiseLevel", level}, {"inputSharpness", sharpness}});
    EXPECT_EQ(image->extent(), LXRectMake(0, 0, 30, 20));
    expectPicture(image, image->extent(), [&, level = level, sharpness = sharpness](int x, int y) {
      vec4 mean{};
      for (int j = -1; j <= 1; j++)
        for (int i = -1; i <= 1; i++) {
          const double d = i && j ? 1.2921 : 1.2912;
          mean = mean + between(noisy, x + 0.5 + i * d, y + 0.5 + j * d) * (i && j   ? 0.114935f
                                                                            : i || j ? 0.109089f
                                                                                     : 0.103905f);
        }
      const vec4 d = mean - noisy(x, y);
      const float excess = (std::fabs(d.x) + std::fabs(d.y) + std::fabs(d.z)) / 3 - level;
      // Differences well below the level move the pixel towards the mean, those at or above it
      // move it away. With level 0.02, sharpness 0.4 and a difference of 0.01, the clamp gives 0.5
      // and the lerp 0.3, so the pixel goes 30 percent of the way to the mean. A level of 0 or
      // less turns the smoothing off.
      return noisy(x, y) +
             d * (level > 0 ? std::lerp(-sharpness, 1.f, std::clamp(-excess / 0.02f, 0.f, 1.f)) : -sharpness);
    });
  }
}

TEST(Sharpening, OfEdgesChangesOnlyTheirLuma) {
  // Steps of different heights, so that some count only partly as edges.
  const auto color = [](int x) {
    // Bands of four pixels with the factors 1, 2, 5, 3, 3, 5, 2 in eighths, over and over. The
    // base has alpha 0, so scaling it leaves alpha to the last term.
    return vec4{0.5f, 0.25f, 0.125f, 0} * float(1 + x / 4 * (x / 4) % 7) / 8.f + vec4{0, 0, 0, 1};
  };
  const auto luma = [&](int x) { return 0.299 * color(x).x + 0.587 * color(x).y + 0.114 * color(x).z; };
  // Each level blurs the one before with weights 1 2 1 at twice the spacing: blurred(x, 4) is made
  // from d = 2, then 1, and finally 0, the square root of the luma. The function calls itself by
  // name, which a lambda declared with auto could not do.
  const std::function<double(int, int)> blurred = [&](int x, int d) {
    return d ? (blurred(x - d, d / 2) + 2 * blurred(x, d / 2) + blurred(x + d, d / 2)) / 4 : std::sqrt(luma(x));
  };
  const auto image = picture(60, 20, [&](int x, int) { return color(x); });
  // The reach limits the doubling d: 7 allows 1, 2 and 4, which together read 7 pixels to each
  // side. The compared columns 8 to 51 therefore stay clear of the borders.
  for (const auto [falloff, reach] : {std::pair(0.69, 7), {0.2, 3}, {0, 1}}) {
    SCOPED_TRACE(falloff);
    const auto sharpened = image->imageByApplyingFilter("VLProSharpenEdges", {{"inputFalloff", falloff}});
    EXPECT_EQ(sharpened->extent(), image->extent());
    expectPicture(sharpened, {8, 0, 44, 20}, [&, f = falloff, reach = reach](int x, int) {
      double root = blurred(x, 0), weight = 1.13 / (1 + f + f * f);
      for (int d = 1; d <= reach; d *= 2, weight *= f) root += weight * (blurred(x, 0) - blurred(x, d));
      // How much the difference from the right neighbour counts as an edge. Between factors 1 and
      // 2 the roots of red are 0.25 and 0.354, which gives 0.34; between 2 and 5 the product
      // exceeds 1 and is held there. Inside a band it is 0, so only the last column of a band can
      // change.
      const double step = std::sqrt(color(x + 1).x) - std::sqrt(color(x).x);
      const auto more = float((root * root - luma(x)) * std::min(2 * step * step * std::pow(10, 1.2), 1.0));
      return color(x) + vec4{more, more, more, 0};
    });
  }
  EXPECT_EQ(image->imageByApplyingFilter("VLProSharpenEdges", {{"inputSharpness", 0.2}}), image);
  // Black next to white can't become darker.
  const auto page = picture(20, 20, [](int x, int) { return x < 10 ? vec4{0, 0, 0, 1} : vec4{1, 1, 1, 1}; });
  const auto black = page->imageByApplyingFilter("VLProSharpenEdges", {{"inputSharpness", 2}});
  // Next to white, the blurred root is larger than the root of black, which is 0, so the sharpened
  // root would be negative and its square would turn the pixel grey. It has to stop at 0 before it
  // is squared.
  expectPicture(black, {0, 0, 10, 20}, [](int, int) { return vec4{0, 0, 0, 1}; });
}

}  // namespace
}  // namespace VL
