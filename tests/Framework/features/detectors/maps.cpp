// The person mask and the saliency map.
#include "scenes.h"
#include "support/log-capture.h"
#include "support/renderers.h"

namespace {

// Supplies what the map tests share: reading a map back as floats and converting photo positions
// to fractions of its size. The maps have sizes of their own, so positions can be compared only as
// fractions.
struct Maps : OnBothRenderers {
  // The red channel, bottom row first.
  struct Values {
    std::vector<float> all;
    LXSize size;
    // Both coordinates must stay below 1. An x of 1 would land in the next row, and a y of 1 lies
    // beyond the last row, where all.at throws.
    float at(LXPoint normalized) const {
      return all.at(size_t(normalized.y * size.height) * size_t(size.width) + size_t(normalized.x * size.width));
    }
  };
  Values valuesOf(const Ref<VLImage>& map) const {
    const LXRect extent = map->extent();
    const auto width = static_cast<ptrdiff_t>(extent.width);
    // The values start as NaN, with which every comparison is false, so a pixel that the renderer
    // leaves out fails the checks instead of passing as 0.
    Values values{std::vector<float>(width * size_t(extent.height), NAN), {extent.width, extent.height}};
    // The renderer writes the top row first. Starting at the last row of the buffer with a
    // negative row length stores the picture upside down, so that index 0 is the bottom left
    // pixel. For 64 by 64 values the start is index 4032.
    context->render(map, &values.all.back() + 1 - width, -width * 4, extent, kVLFormatRf, nullptr);
    return values;
  }
  static LXPoint inPhoto(LXPoint p) { return {p.x / 512, p.y / 512}; }
};
VL_ON_BOTH_RENDERERS(Maps);

TEST_P(Maps, MaskShowsThePersonInTheSizeOfEachLevel) {
  // The shift must not show in the result: the mask starts at the origin whatever the extent of
  // its input, so the fractions of the unshifted photo remain valid.
  const auto photo = showcase::photo()->imageByApplyingTransform(LXAffineTransformMakeTranslation(100, 50));
  // Each level has a fixed size, and the square photo is stretched to it, even to an upright
  // format at level 2.
  for (const auto& [level, width, height] : {std::tuple(0, 2016., 1512.), {1, 512, 384}, {2, 192, 256}}) {
    const auto mask = photo->imageByApplyingFilter("VLPersonSegmentation", {{"inputQualityLevel", level}});
    ASSERT_EQ(mask->extent(), (LXRect{0, 0, width, height}));
    const Values values = valuesOf(mask);
    EXPECT_GT(values.at(inPhoto(kMouth)), 0.9) << level;
    EXPECT_LT(values.at(inPhoto(kFlag)), 0.1) << level;
    EXPECT_LT(values.at(inPhoto({330, 450})), 0.1) << level;
  }
  // Levels outside 0 to 2 give the size of level 0; they are neither an error nor clamped to the
  // nearest level, as 7 shows.
  for (const int level : {-1, 7})
    EXPECT_EQ(photo->imageByApplyingFilter("VLPersonSegmentation", {{"inputQualityLevel", level}})->extent().width,
              2016);
}

TEST_P(Maps, MaskContainsEverybodyInAGroup) {
  const LXRect one = showcase::photo()->extent();
  for (const auto& [across, down] : {std::pair(2, 1), {4, 1}, {1, 3}, {3, 2}}) {
    Ref<VLImage> group = VLImage::emptyImage();
    // Places the copies row by row, starting at the bottom left: the remainder is the column and
    // the quotient is the row.
    for (int i = 0; i < across * down; i++)
      group = showcase::photo()
                  ->imageByApplyingTransform(
                      LXAffineTransformMakeTranslation(i % across * one.width, i / across * one.height))
                  ->imageByCompositingOverImage(group);
    const Values mask = valuesOf(group->imageByApplyingFilter("VLPersonSegmentation"));
    for (int i = 0; i < across * down; i++) {
      // Converts a position in copy i to a fraction of the whole group. In a group of 2 × 1, the
      // middle of copy 1 is at (1 + 0.5) / 2 = 0.75.
      const auto at = [&](LXPoint p) {
        return mask.at({(i % across + p.x / one.width) / across, (i / across + p.y / one.height) / down});
      };
      EXPECT_GT(at(kMouth), 0.9) << across << " × " << down << ": " << i;
      EXPECT_LT(at(kFlag), 0.1) << across << " × " << down << ": " << i;
    }
  }
}

TEST_P(Maps, MaskContainsABadgeOnTheClothes) {
  for (const double radius : {10, 15, 22}) {
    const LXPoint badge{100, 92};
    const auto color = VLColor::colorWithRed(0.15, 0.6, 0.35);
    // The two radii are one pixel apart, so the gradient is a disc with a narrow soft edge.
    // Cropping to the photo's extent afterwards keeps the fractions from inPhoto valid.
    const auto photo = VLFilter::filterWithName("VLRadialGradient", {{"inputCenter", badge},
                                                                     {"inputRadius0", radius},
                                                                     {"inputRadius1", radius + 1},
                                                                     {"inputColor0", color},
                                                                     {"inputColor1", VLColor::clearColor()}})
                           ->outputImage()
                           ->imageByCompositingOverImage(showcase::photo())
                           ->imageByCroppingToRect(showcase::photo()->extent());
    const Values mask = valuesOf(photo->imageByApplyingFilter("VLPersonSegmentation", {{"inputQualityLevel", 1}}));
    // Samples nine points. The outermost are about 0.71 radii from the centre, so all of them lie
    // on the badge and none on the clothes around it.
    for (const double x : {-0.5, 0., 0.5})
      for (const double y : {-0.5, 0., 0.5})
        EXPECT_GT(mask.at(inPhoto({badge.x + x * radius, badge.y + y * radius})), 0.8) << radius << ": " << x << y;
  }
}

TEST_P(Maps, MaskOfAStripIsEmpty) {
  // The strip is 5120 pixels wide and one pixel high, so nothing of the person can be recognized,
  // but the extent is still finite and a mask is made.
  const auto strip = showcase::photo()->imageByApplyingTransform(LXAffineTransformMakeScale(10, 1. / 512));
  const Values mask = valuesOf(strip->imageByApplyingFilter("VLPersonSegmentation", {{"inputQualityLevel", 1}}));
  EXPECT_LT(*std::ranges::max_element(mask.all), 0.1);
}

// Skin and a green wall may be equally bright, so only the colour tells them apart.
TEST_P(Maps, MaskKeepsThePersonInFrontOfAColoredWall) {
  const auto photo = showcase::photo();
  const LXRect extent = photo->extent();
  // Stretches the mask from 512 by 384 back to the photo's extent. It can then serve as the mask
  // of the blend, and equal indices in both results mean equal positions.
  const auto maskOf = [&](const Ref<VLImage>& picture) {
    const auto mask = picture->imageByApplyingFilter("VLPersonSegmentation", {{"inputQualityLevel", 1}});
    return mask->imageByApplyingTransform(
        LXAffineTransformMakeScale(extent.width / mask->extent().width, extent.height / mask->extent().height));
  };
  const auto person = maskOf(photo);
  const auto wall = VLImage::imageWithColor(VLColor::colorWithRed(0.1, 0.6, 0.3))->imageByCroppingToRect(extent);
  // The first mask has two uses: it is the reference, and it cuts the person out of the photo for
  // the picture with the green wall.
  const Values before = valuesOf(person),
               after = valuesOf(maskOf(photo->imageByApplyingFilter(
                   "VLBlendWithRedMask", {{"inputBackgroundImage", wall}, {"inputMaskImage", person}})));
  int inside = 0, lost = 0;
  // Looks only at pixels that surely belonged to the person before and counts those that fell
  // below 0.7. Fewer than 0.8% may be lost, for example 399 of 50,000.
  for (size_t i = 0; i < before.all.size(); i++)
    if (before.all[i] > 0.95) inside++, lost += after.all[i] < 0.7;
  EXPECT_LT(lost, 0.008 * inside);
}

// Resampling a map needs more than its extent, and a crop needs less.
TEST_P(Maps, KeepTheirPositionWhenResampledOrCropped) {
  // The third letter tells the filters apart, because only the person mask is given a quality
  // level.
  for (const char* filter : {"VLPersonSegmentation", "VLSaliencyMapFilter"}) {
    const auto map = showcase::photo()->imageByApplyingFilter(
        filter, filter[2] == 'P' ? BWDictionary::of({{"inputQualityLevel", 2}}) : nullptr);
    const Values third = valuesOf(map->imageByApplyingTransform(LXAffineTransformMakeScale(3, 3)));
    // Drops the cached results, so that the crop has to be computed by itself and cannot be cut
    // from the map rendered just before.
    context->clearCaches();
    const Values cut = valuesOf(map->imageByCroppingToRect({20, 30, 30, 30}));
    const Values whole = valuesOf(map);
    for (int y = 30; y < 60; y++)
      for (int x = 20; x < 50; x++) {
        // Uses the centre of a pixel. In the map enlarged by 3 it falls into the middle one of
        // three pixels, 3x + 1, where interpolation with the neighbours changes least.
        const LXPoint p{(x + 0.5) / whole.size.width, (y + 0.5) / whole.size.height};
        ASSERT_NEAR(third.at(p), whole.at(p), 0.01) << filter << x << "," << y;
        // The crop starts at (20, 30) and is 30 wide, so its value 0 belongs to that pixel of the
        // whole map.
        ASSERT_NEAR(cut.all[(y - 30) * 30 + x - 20], whole.at(p), 0.01) << filter << x << "," << y;
      }
  }
}

TEST(MapFilters, AreTheSameInAnyWorkingSpace) {
  // Returns the largest value of a map. Its values are data and not colours, so a wider working
  // space must not change the peak of 1. The order of rows does not matter for a maximum, so they
  // are read without flipping.
  const auto mostIn = [](const char* space, const char* filter) {
    const auto context =
        VLContext::contextWithOptions({{kVLContextWorkingColorSpace, LXColorSpaceCreateWithName(space)}});
    const auto map = showcase::photo()->imageByApplyingFilter(filter);
    std::vector<float> values(static_cast<size_t>(map->extent().width * map->extent().height));
    context->render(map, values.data(), static_cast<ptrdiff_t>(map->extent().width) * 4, map->extent(), kVLFormatRf,
                    nullptr);
    return *std::ranges::max_element(values);
  };
  for (const char* filter : {"VLPersonSegmentation", "VLSaliencyMapFilter"})
    for (const char* space : {kLXColorSpaceExtendedLinearDisplayP3, kLXColorSpaceExtendedLinearITUR_2020})
      EXPECT_NEAR(mostIn(space, filter), 1, 0.02) << filter << " in " << space;
}

TEST_P(Maps, SaliencyPeaksOnALoneObjectOrAFace) {
  const auto expectPeak = [&](const Ref<VLImage>& image, LXPoint place) {
    const auto map = image->imageByApplyingFilter("VLSaliencyMapFilter");
    ASSERT_EQ(map->extent(), (LXRect{0, 0, 64, 64}));
    const Values values = valuesOf(map);
    const auto peak = std::ranges::max_element(values.all) - values.all.begin();
    EXPECT_NEAR(values.all[peak], 1, 0.02);
    // The index is split into column and row, and 0.5 moves to the pixel's centre. The place is
    // scaled to the 64 pixels of the map, so the tolerance of 3.5 is in pixels of the map.
    EXPECT_LE(distance({peak % 64 + 0.5, peak / 64 + 0.5}, {place.x * 64, place.y * 64}), 3.5);
  };
  // The centre of the spot is (760, 190). Within the gray area this is (760 - 10) / 1000 = 0.75
  // and (190 - 10) / 720 = 0.25, the place expected below.
  const auto spot = VLImage::redImage()->imageByCroppingToRect({720, 160, 80, 60});
  // The enlarged noise surrounds the spot with texture, which must not draw the peak away from it.
  const auto grain = VLImage::noiseImage()->imageByApplyingTransform(LXAffineTransformMakeScale(4, 4));
  expectPeak(onGray(spot, {10, 10, 1000, 720}), {0.75, 0.25});
  expectPeak(onGray(spot->imageByCompositingOverImage(grain), {10, 10, 1000, 720}), {0.75, 0.25});
  expectPeak(showcase::photo(), inPhoto({224, 388}));

  // A large object counts completely, and nothing around it does.
  const auto sheet = VLImage::redImage()->imageByCroppingToRect({200, 150, 500, 400});
  const Values large = valuesOf(onGray(sheet, {0, 0, 900, 700})->imageByApplyingFilter("VLSaliencyMapFilter"));
  // Samples a grid of 10 by 10 points. Those at least 30 pixels inside the sheet must be bright
  // and those more than 90 pixels outside dark. The band between is not checked, as one pixel of
  // the map covers about 14 of the picture.
  for (double y = 0.05; y < 1; y += 0.1)
    for (double x = 0.05; x < 1; x += 0.1)
      if (LXRectContainsPoint(LXRectInset(sheet->extent(), 30, 30), {900 * x, 700 * y}))
        EXPECT_GT(large.at({x, y}), 0.6) << x << "," << y;
      else if (!LXRectContainsPoint(LXRectInset(sheet->extent(), -90, -90), {900 * x, 700 * y}))
        EXPECT_LT(large.at({x, y}), 0.1) << x << "," << y;

  // Nothing stands out in an even picture, so the map must be exactly 0 and not be scaled up to a
  // peak of 1 as for the others.
  const auto even = VLImage::blueImage()->imageByCroppingToRect({0, 0, 300, 200});
  for (const float value : valuesOf(even->imageByApplyingFilter("VLSaliencyMapFilter")).all) ASSERT_EQ(value, 0);
}

TEST(MapFilters, ReturnTheEmptyImageWithoutAFiniteExtent) {
  const LogCapture log;
  // Covers an absent input, an empty one and one without bounds; all three give the empty image
  // instead of nil.
  for (const char* name : {"VLPersonSegmentation", "VLSaliencyMapFilter"})
    for (const auto& image : {Ref<VLImage>(), VLImage::emptyImage(), VLImage::redImage()})
      EXPECT_EQ(VLFilter::filterWithName(name, {{"inputImage", image}})->outputImage(), VLImage::emptyImage()) << name;
  // Only the person mask logs the reason; the saliency map returns the empty image silently.
  EXPECT_TRUE(log.has("VLPersonSegmentation: requires an inputImage with a finite extent."));
  EXPECT_FALSE(log.has("VLSaliencyMapFilter"));
}

}  // namespace
