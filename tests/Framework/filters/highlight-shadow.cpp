// The three versions of the highlight and shadow filter, and how a photo's metadata store its settings.
#include "Velorin/VLFilter.h"
#include "core/metadata-property.h"
#include "support/pictures.h"

namespace VL {
namespace {

// Runs the highlight and shadow filter on known colours in its versions 0, 1 and 2, and checks how
// its settings travel through metadata properties. adjustment() makes a filter with the two
// amounts; tests then set the version, radius and image before they ask for the output. Shadows of
// 0 and highlights of 1 are the neutral settings. A filter that is read back from properties has
// its amounts again, but a radius of 0 and version 0.
Ref<VLFilter> adjustment(double shadows, double highlights) {
  return VLFilter::filterWithName("VLHighlightShadowAdjust",
                                  {{"inputShadowAmount", shadows}, {"inputHighlightAmount", highlights}});
}

TEST(HighlightShadow, GivesKnownColors) {
  // The answers were computed step by step in doubles.
  const struct {
    int version;
    double shadows, highlights;
    vec4 color, answer;
    // The colour of the pixels around the tested one; white when not given.
    std::optional<vec4> surroundings = {};
  } cases[] = {
      {0, 0.6, 1, {0.2f, 0.12f, 0.08f, 1}, {0.3779f, 0.2611f, 0.1948f, 1}},
      {0, 0.33, 1, {0.08f, 0.002f, 0.006f, 1}, {0.1441f, -0.0014f, 0.0086f, 1}},
      {0, 0.2, 0.4, {0.7f, 0.8f, 0.5f, 1}, {0.5427f, 0.6619f, 0.3296f, 1}},
      {0, -0.5, 0.4, {0.05f, 0.1f, 0.2f, 1}, {0.0111f, 0.0428f, 0.1233f, 1}},
      {1, 0.8, 0.5, {0.02f, 0.06f, 0.03f, 1}, {0.07723f, 0.1646f, 0.1013f, 1}},
      {1, 0.2, 0.3, {0.7f, 0.8f, 0.5f, 1}, {0.5295f, 0.6478f, 0.3187f, 1}},
      {2, 0.8, 0.5, {0.02f, 0.06f, 0.03f, 1}, {0.09031f, 0.2013f, 0.1211f, 1}},
      {2, 0.2, 0.3, {0.7f, 0.8f, 0.5f, 1}, {0.5307f, 0.6493f, 0.3196f, 1}},
      {2, -0.5, 1, {0.1f, 0.15f, 0.2f, 1}, {0.08066f, 0.1331f, 0.1855f, 1}},
      {2, 0.6, 0.5, {0.3f, -0.1f, 0.05f, 1}, {0.4176f, -0.1f, 0.07242f, 1}},
      {2, 0.5, 1, {0.0844f, 0.0021f, 0.008f, 1}, {0.1723f, 0, 0.01695f, 1}},
      {2, 1, 0, {0, 0, 0, 1}, {0, 0, 0, 1}},
      {1, 0.7, 0.4, {0.1f, 0.05f, 0.02f, 1}, {0.05226f, 0.01339f, -0.0141f, 1}, vec4{0.5f, 0.6f, 0.4f, 1}},
      {2, 0.7, 0.4, {0.6f, 0.5f, 0.7f, 1}, {1.039f, 0.9154f, 1.164f, 1}, vec4{0.05f, 0.1f, 0.02f, 1}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const auto filter = adjustment(c.shadows, c.highlights);
    filter->setValue(c.version, kVLInputVersionKey);
    // Versions 1 and 2 get a radius only if the case names its surroundings. Otherwise 0 lets the
    // pixel stand alone in spite of the white around it.
    filter->setValue(c.surroundings || c.version == 0 ? 10 : 0, "inputRadius");
    // The tested pixel has 40 others on each side, four times the radius. Halving the four
    // channels makes it half transparent, and the answer is halved likewise, so the filter must
    // work on straight colours.
    const auto dot = picture(81, 81, [&](int x, int y) {
      return (x == 40 && y == 40 ? c.color : c.surroundings.value_or(vec4{1, 1, 1, 1})) * 0.5f;
    });
    filter->setValue(dot, "inputImage");
    expectPicture(filter->outputImage(), {40, 40, 1, 1}, [&](int, int) { return c.answer * 0.5f; }, 1e-3f);
  }
}

TEST(HighlightShadow, ClampsItsAmountsAndItsVersion) {
  const auto image = testPicture();
  const auto output = [&](double shadows, double highlights, int version) {
    const auto filter = adjustment(shadows, highlights);
    filter->setValue(version, kVLInputVersionKey);
    filter->setValue(image, "inputImage");
    return filter->outputImage();
  };
  // Amounts this close to neutral return the image itself.
  EXPECT_EQ(output(0.04, 0.96, 2), image);
  // Amounts out of range become 1 and 0, and version 7 becomes 2. The images are separate objects,
  // so their digests are compared.
  EXPECT_EQ(output(3, -2, 7)->digest(), output(1, 0, 2)->digest());
  EXPECT_EQ(output(0.5, 0.5, -1)->digest(), output(0.5, 0.5, 0)->digest());
  EXPECT_EQ(adjustment(0, 1)->compatibilityVersion(), 2);
}

// Metadata only hold the amounts, as the first version defines them.
TEST(HighlightShadow, IsStoredInMetadataAsTheFirstVersion) {
  const auto filter = adjustment(0.5, 0.75);
  filter->setValue(3, "inputRadius");
  const auto properties = filter->_outputProperties();
  EXPECT_EQ(properties->count(), 4u);
  const auto read = VLFilter::_filterArrayFromProperties(properties, {0, 0, 40, 30});
  ASSERT_EQ(read.size(), 1u);
  EXPECT_EQ(read[0]->valueForKey("inputShadowAmount")->doubleValue(), 0.5);
  EXPECT_EQ(read[0]->valueForKey("inputHighlightAmount")->doubleValue(), 0.75);
  EXPECT_EQ(read[0]->valueForKey("inputRadius")->doubleValue(), 0);
  EXPECT_EQ(read[0]->compatibilityVersion(), 0);

  const auto fillLight = [](double shadows) {
    return metadataPropertyArrayGetDouble(adjustment(shadows, 1)->_outputProperties(), kCameraRawSpace, "FillLight");
  };
  EXPECT_EQ(fillLight(0.5), 12.5);
  // Negative shadows have no equivalent in this property and are stored as 0.
  EXPECT_EQ(fillLight(-0.5), 0);
  EXPECT_FALSE(adjustment(0.004, 0.996)->_outputProperties());
}

}  // namespace
}  // namespace VL
