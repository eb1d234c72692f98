// Finds the main colours of an image, and their positions.
#include <algorithm>

#include "filters/filter-kit.h"
#include "support/log-capture.h"
#include "support/pixel-rows.h"

namespace VL {
namespace {

// Runs VLKMeans and VLPaletteCentroid on small synthetic images and compares their one-row results
// with values known beforehand or computed by a plain loop. Seeds and palettes are rows too, built
// by row() with one pixel per colour. In a k-means result, the colour is a cluster's mean and
// alpha its share of the region. stripes() is the common subject, because its colours, shares and
// centres follow directly from kStripes.
Ref<VLImage> row(const std::vector<vec4>& colors) {
  return picture(int(colors.size()), 1, [=](int x, int) { return colors[x]; });
}
// Unless the caller names a region, the whole image is used. The extent is stored in the caller's
// own dictionary, which therefore must not be null; a test without settings passes a new empty
// one.
Ref<VLImage> kMeans(const Ref<VLImage>& image, const Ref<BWDictionary>& inputs) {
  if (!(*inputs)["inputExtent"]) inputs->set("inputExtent", VLVector::vectorWithLXRect(image->extent()));
  return image->imageByApplyingFilter("VLKMeans", inputs);
}
// The sRGB curve from linear to encoded values; 0.125 becomes about 0.389, for example.
float encoded(float v) { return v < 0.0031308f ? v * 12.92f : 1.055f * std::pow(v, 1 / 2.4f) - 0.055f; }

// Five stripes. Alpha is each one's share of the width.
const std::vector<vec4> kStripes = {{0.875, 0.125, 0.125, 0.4},
                                    {0.125, 0.75, 0.25, 0.25},
                                    {0.125, 0.25, 0.875, 0.2},
                                    {0.875, 0.875, 0.75, 0.1},
                                    {0.0625, 0.0625, 0.0625, 0.05}};
// Moved away from the origin, to x from 3001 to 3101 and y from -9 to 28, so that a filter that
// ignores the extent's position is noticed.
Ref<VLImage> stripes() {
  return picture(100, 37,
                 [](int x, int) {
                   // Each comparison that holds moves on by one stripe. At x = 70 two of them
                   // hold, which picks the third colour. The bounds are the running sums of the
                   // shares: 40, 65, 85 and 95 of 100 columns.
                   const vec4 c = kStripes[(x >= 40) + (x >= 65) + (x >= 85) + (x >= 95)];
                   return vec4{c.x, c.y, c.z, 1};
                 })
      ->imageByApplyingTransform({1, 0, 0, 1, 3001, -9});
}

TEST(KMeans, FindsFiveColorsAndTheirShares) {
  for (const Renderer renderer : kRenderers) {
    const Picture p = rendered(renderer, kMeans(stripes(), make<BWDictionary>()), {0, 0, 8, 1});
    std::vector<vec4> found;
    for (int k = 0; k < 8; k++) found.push_back(p.at(k, 0));
    // The order of the clusters isn't fixed. Sorting by share, largest first, restores the order
    // of kStripes and puts the three unused clusters last, where zeros are expected.
    std::ranges::sort(found, std::greater(), &vec4::w);
    for (int k = 0; k < 8; k++) {
      const vec4 d = found[k] - (k < 5 ? kStripes[k] : vec4{});
      EXPECT_LT(dot(d, d), 1e-10) << k << " " << nameOf(renderer);
    }
  }
}

// Repeats the filter's passes in doubles, with premultiplied pixels of two different alphas, so
// that colours and weights can't be mixed up.
TEST(KMeans, PassesEqualAPlainLoop) {
  const auto colorAt = [](int x, int y) {
    const float alpha = (x + y) % 3 ? 1 : 0.5f;
    return vec4{float(x * 7 % 64) / 64, float(y * 11 % 64) / 64, float((x + 5 * y) % 32) / 32, 1} * alpha;
  };
  // The region extends beyond the image; the second one is rendered in two tiles.
  for (const LXRect& region : {LXRect{-10, 3, 141, 50}, LXRect{-10, 3, 4210, 3}}) {
    // The seeds' alphas differ widely on purpose. Only red, green and blue take part in the
    // distance, and they are used as they are, not divided by alpha.
    std::vector<vec4> means = {{113, 131, 205, 300}, {851, 217, 409, 10}, {318, 890, 615, 1024}};
    for (vec4& seed : means) seed /= 1024;
    const auto found =
        kMeans(picture(4200, 60, colorAt),
               {{"inputExtent", VLVector::vectorWithLXRect(region)}, {"inputMeans", row(means)}, {"inputPasses", 2}});
    // The second pass starts from the means of the first. The number must agree with inputPasses.
    for (int pass = 0; pass < 2; pass++) {
      double sums[3][4] = {};
      for (int y = 3; y < 3 + region.height; y++)
        for (int x = 0; x < region.width - 10; x++) {
          const vec4 c = colorAt(x, y);
          const auto distance = [&](const vec4& m) {
            // Distances are measured between colours without alpha, while the sums below take the
            // premultiplied ones. A pixel of alpha 0.5 thus counts half as much in the mean.
            return std::hypot(c.x / c.w - m.x, c.y / c.w - m.y, c.z / c.w - m.z);
          };
          // If two means are equally near, the first one gets the pixel.
          double* sum = sums[std::ranges::min_element(means, {}, distance) - means.begin()];
          sum[0] += c.x, sum[1] += c.y, sum[2] += c.z, sum[3] += c.w;
        }
      for (int k = 0; k < 3; k++) {
        const double* s = sums[k];
        // The share is relative to the whole region, including the ten empty columns left of the
        // image. In the first region 131 * 50 of 141 * 50 pixels are covered, with an average
        // alpha of about 0.83, so the shares add up to about 0.77. Each mean must have won some
        // pixels, or this would divide by zero.
        means[k] = {float(s[0] / s[3]), float(s[1] / s[3]), float(s[2] / s[3]),
                    float(s[3] / region.width / region.height)};
      }
    }
    expectRow(found, means, 1e-5f);
  }
}

TEST(KMeans, HandlesTiesEmptyClustersAndPerceptualColors) {
  const auto gray = picture(9, 4, [](int, int) { return vec4{0.5, 0.5, 0.5, 1}; });
  const auto seeds = row({{0.25, 0.5, 0.5, 1}, {0.75, 0.5, 0.5, 1}, {1, 1, 1, 1}});
  // The gray is 0.25 away from both of the first two seeds. Both take all the pixels, so each has
  // a share of 1. The third seed gets none and ends as zeros.
  expectRow(kMeans(gray, {{"inputMeans", seeds}, {"inputPasses", 1}}), {{0.5, 0.5, 0.5, 1}, {0.5, 0.5, 0.5, 1}, {}});

  // A palette from an earlier run, with shares in alpha, may serve as seeds.
  std::vector<vec4> curved;
  // With inputPerceptual the resulting colours are encoded, but the shares stay as they are.
  for (const vec4& c : kStripes) curved.push_back({encoded(c.x), encoded(c.y), encoded(c.z), c.w});
  expectRow(kMeans(stripes(), {{"inputMeans", row(kStripes)}, {"inputPasses", 3}, {"inputPerceptual", true}}), curved);
}

// In the first pass, all pixels are nearest to the first seed. Their average is 0.66.
TEST(KMeans, SeedsWithoutPixelsBecomeBlack) {
  const auto grays = picture(10, 4, [](int x, int) {
    const float v = x < 5 ? 0.9f : x < 9 ? 0.5f : 0.1f;
    return vec4{v, v, v, 1};
  });
  // The second seed is far from every pixel and becomes black after the first pass. In the second
  // pass, 0.1 is nearer to 0 than to 0.66 and moves over. The rest average (5 * 0.9 + 4 * 0.5) / 9
  // = 0.7222.
  const auto seeds = BWArray::of(vec(0.6, 0.6, 0.6), vec(5, 5, 5));
  expectRow(kMeans(grays, {{"inputMeans", seeds}, {"inputPasses", 2}}),
            {{0.7222f, 0.7222f, 0.7222f, 0.9f}, {0.1f, 0.1f, 0.1f, 0.1f}});
}

TEST(KMeans, IgnoresNaNAndInfinity) {
  const auto image = picture(20, 5, [](int x, int y) {
    constexpr float kOdd[] = {INFINITY, -INFINITY, NAN};
    // Three of the 100 pixels are odd. They drop out of the sums but not out of the area, so the
    // left half ends with a share of 0.47 and not 0.5.
    if (x == 7 && y < 3) return vec4{kOdd[y], kOdd[y], kOdd[y], 1};
    return x < 10 ? vec4{0.25, 0.5, 0.5, 1} : vec4{0.75, 0.5, 0.5, 1};
  });
  expectRow(kMeans(image, {{"inputMeans", row({{0, 0, 0, 1}, {1, 1, 1, 1}})}}),
            {{0.25, 0.5, 0.5, 0.47f}, {0.75, 0.5, 0.5, 0.5}});
}

TEST(KMeans, AcceptsSeedsOfManyKinds) {
  const auto image = stripes();
  std::vector<vec4> gradient;
  // Without passes the seeds themselves come out. For four of them t is (k + 0.5) / 3, limited to
  // 1. They aren't encoded, although inputPerceptual is set, and a negative number of passes
  // counts as none.
  for (const float t : {1 / 6.f, 3 / 6.f, 5 / 6.f, 1.f}) gradient.push_back({1 - t, t, 1 - t, 1});
  for (const int passes : {0, -1})
    expectRow(kMeans(image, {{"inputCount", 4}, {"inputPasses", passes}, {"inputPerceptual", true}}), gradient);
  // A colour, vectors with and without alpha, and an image of one pixel that isn't at the origin
  // may be mixed. The order of the array is kept.
  const auto given = BWArray::of(VLColor::redColor(), vec(0, 0, 1), vec(0, 1, 0, 1),
                                 row({{1, 1, 0, 1}})->imageByApplyingTransform({1, 0, 0, 1, 40, 7}));
  expectRow(kMeans(image, {{"inputMeans", given}, {"inputPasses", 0}}),
            {{1, 0, 0, 1}, {0, 0, 1, 1}, {0, 1, 0, 1}, {1, 1, 0, 1}});

  // Equal seeds must not count a pixel twice.
  const Picture twins = rendered(
      kMeans(image, {{"inputMeans", BWArray::of(vec(1, 0, 0), vec(1, 0, 0))}, {"inputPasses", 1}}), {0, 0, 2, 1});
  EXPECT_NEAR(twins.at(0, 0).w + twins.at(1, 0).w, 1, 1e-6);

  // The largest count that is accepted; 129 is refused below.
  EXPECT_EQ(kMeans(image, {{"inputCount", 128}})->extent().width, 128);
  // Must exist before the refused calls, whose messages are looked up at the end.
  const LogCapture log;
  const Ref<BWDictionary> refused[] = {{{"inputCount", 0}},
                                       {{"inputCount", 129}},
                                       {{"inputMeans", BWArray::of(vec(1, 0))}},
                                       {{"inputMeans", testPicture(3, 2)}},
                                       {{"inputMeans", VLImage::redImage()}}};
  for (const auto& inputs : refused) EXPECT_EQ(kMeans(image, inputs), VLImage::emptyImage()) << inputs->description();
  // Calls the filter without the helper and takes away the count, so that nothing says how many
  // clusters to make.
  EXPECT_EQ(image->filteredImage("VLKMeans", {{"inputCount", nullptr}}), VLImage::emptyImage());
  for (const char* text : {"received 3.0 x 2.0]", "received infinite]", "Either inputMeans or inputCount"})
    EXPECT_TRUE(log.has(text)) << text;
}

TEST(PaletteCentroid, IsTheCenterOfEachColor) {
  // The second stripe's colour occurs twice in the palette, and both entries must get the same
  // centre.
  std::vector<vec4> colors = kStripes;
  colors.push_back(kStripes[1]);
  colors.push_back({1, 0, 1, 1});  // no pixel is nearest to this one
  const auto palette = row(colors)->imageByApplyingTransform({1, 0, 0, 1, 100, 50});
  std::vector<vec4> want;
  // Centres are half-way between the bounds of each stripe: (40 + 65) / 2 = 52.5 for the second.
  // Vertically it is -9 + 37 / 2 = 9.5. They are positions in the image's coordinates, stored in
  // red and green.
  for (const float x : {20.f, 52.5f, 75.f, 90.f, 97.5f, 52.5f}) want.push_back({3001 + x, 9.5, 0, 1});
  // A colour without pixels gets the corner of the extent.
  want.push_back({3001, -9, 0, 1});
  for (const bool perceptual : {false, true})
    expectRow(stripes()
                  ->imageByApplyingFilter("VLPaletteCentroid",
                                          {{"inputPaletteImage", palette}, {"inputPerceptual", perceptual}})
                  ->imageByInsertingIntermediate(),
              want);
  // Transparent pixels don't count as black.
  const auto cutOut = picture(20, 10, [](int x, int) {
    // Columns 0 to 4 are white at half alpha, 5 to 9 opaque black, and the rest transparent. If
    // the rest counted as black, the black centre would move from 7.5 to 12.5.
    return vec4{0.5f, 0.5f, 0.5f, 0.5f} * float(x < 5) + vec4{0, 0, 0, float(x >= 5 && x < 10)};
  });
  expectRow(
      cutOut->imageByApplyingFilter("VLPaletteCentroid", {{"inputPaletteImage", row({{0, 0, 0, 1}, {1, 1, 1, 1}})}}),
      {{7.5, 5, 0, 1}, {2.5, 5, 0, 1}});
  const LogCapture log;
  EXPECT_EQ(stripes()->imageByApplyingFilter("VLPaletteCentroid", {{"inputPaletteImage", testPicture(4, 2)}}),
            VLImage::emptyImage());
  EXPECT_TRUE(log.has("received 4.0 x 2.0]"));
}

}  // namespace
}  // namespace VL
