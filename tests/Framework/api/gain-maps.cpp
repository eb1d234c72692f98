// Gain maps make an image as bright as the display can show it.
#include "Basework/Null.h"
#include "Codexa/Metadata.h"
#include "Mediary/PicturePixels.h"
#include "known-pictures.h"
#include "support/log-capture.h"

namespace {

// Returns a gain map that brightens up to 4 times, apart from the given values.
Ref<VLImage> gainMap(std::vector<std::pair<std::string, std::string>> other) {
  // Headrooms and gains are powers of two: an AlternateHeadroom of 2 means 2^2 = 4 times the usual
  // white, and a GainMapMax of 2 means that the brightest texel multiplies by 4.
  std::map<std::string, std::string> values = {{"Version", "1"},
                                               {"BaseHeadroom", "0"},
                                               {"AlternateHeadroom", "2"},
                                               {"ChannelMetadata[0].BaseOffset", "0"},
                                               {"ChannelMetadata[0].AlternateOffset", "0"},
                                               {"ChannelMetadata[0].GainMapMin", "0"},
                                               {"ChannelMetadata[0].GainMapMax", "2"},
                                               {"ChannelMetadata[0].Gamma", "1"}};
  // A given value replaces the default of the same key. Entries whose value is empty are then
  // taken out, so that callers can test missing keys.
  for (auto& [key, value] : other) values[key] = value;
  std::erase_if(values, [](auto& v) { return v.second.empty(); });
  const auto metadata = LXImageMetadataCreateWithValues("http://hdr/", "HDRToneMap", {values.begin(), values.end()});
  return VLImage::imageWithDQPixelBuffer(
      buffer('L008', {255, 255}),
      {{kVLImageColorSpace, BWNull::null()},
       {kVLImageProperties, BWDictionary::of({{kLXImageAuxiliaryDataInfoMetadata, metadata}})}});
}

TEST(GainMaps, BrightenUpToAHeadroom) {
  const auto base = VLImage::withColorR(0.25, 0.25, 0.25, 1)->imageByCroppingToRect({0, 0, 8, 4});
  // The expected gain is 2 to the power of GainMapMax times a weight, which is the place of
  // log2(headroom) between the two headrooms, kept within 0 and 1. For a headroom of 2 the weight
  // is 1 / 2 and the gain 2^(2 * 0.5) = 2. For 8, log2 is 3, which is cut to weight 1 and gain 4.
  // For 0.5 the weight is 0 and the gain 1. A headroom of 0 sets no limit.
  const struct {
    std::vector<std::pair<std::string, std::string>> values;
    // With the two headrooms swapped, the base is the brighter picture, so a headroom of 1 takes
    // the gain back: 2^-2 = 0.25.
    float headroom, gain;
  } cases[] = {
      {{}, 0, 4},
      {{}, 2, 2},
      {{}, 8, 4},
      {{}, 0.5, 1},
      {{{"BaseHeadroom", "2"}, {"AlternateHeadroom", "0"}}, 1, 0.25},
      {{{"ChannelMetadata[0].GainMapMax", "1"}}, 0, 2},
  };
  for (const auto& c : cases) {
    const auto bright = base->imageByApplyingGainMap(gainMap(c.values), c.headroom);
    // An accepted map gives a new image even where the gain is 1. The refused maps below give back
    // base itself.
    ASSERT_NE(bright, base);
    EXPECT_NEAR(firstValue(bright, 7), firstValue(base) * c.gain, 1e-3) << c.headroom;
  }
  EXPECT_FLOAT_EQ(base->imageByApplyingGainMap(gainMap({}), 2)->contentHeadroom(), 2);
  // The headroom is limited, so that no value becomes infinite.
  const auto glaring = gainMap({{"AlternateHeadroom", "200"}, {"ChannelMetadata[0].GainMapMax", "200"}});
  // Two to the power of 200 is beyond a float, whose largest value is just under 2^128, so the
  // result is held at 65536 = 2^16.
  EXPECT_FLOAT_EQ(base->imageByApplyingGainMap(glaring)->contentHeadroom(), 65536);
  for (const auto& map : {glaring, gainMap({{"ChannelMetadata[0].BaseOffset", "3e38"}})})
    EXPECT_TRUE(std::isfinite(firstValue(base->imageByApplyingGainMap(map), 7)));

  LogCapture log;
  EXPECT_EQ(base->imageByApplyingGainMap(nullptr), base);
  EXPECT_EQ(base->imageByApplyingGainMap(gainMap({{"Version", ""}})), base);
  EXPECT_TRUE(log.has("no version tag was present."));
  EXPECT_EQ(base->imageByApplyingGainMap(gainMap({{"Version", "2"}})), base);
  EXPECT_TRUE(log.has("FlexRange version value was not supported."));
  EXPECT_EQ(base->imageByApplyingGainMap(gainMap({{"ChannelMetadata[0].GainMapMin", ""}})), base);
  EXPECT_TRUE(log.has("some of its values are missing."));
  EXPECT_EQ(base->imageByApplyingGainMap(gainMap({{"ChannelMetadata[0].Gamma", "-1"}})), base);
  EXPECT_TRUE(log.has("its gamma is no power that a curve can have."));
}

TEST(GainMaps, FollowThePositionOfThePhoto) {
  const auto base = VLImage::withColorR(0.25, 0.25, 0.25, 1)->imageByCroppingToRect({0, 0, 8, 4});
  const auto map = gainMap({});
  const auto moved = [](const Ref<VLImage>& image, double x) {
    return image->imageByApplyingTransform(LXAffineTransformMakeTranslation(x, 0));
  };
  const float bright = firstValue(base->imageByApplyingGainMap(map), 7);
  for (const auto& own : {map, moved(map, 30), map->imageByClampingToExtent()}) {
    // The photo is moved by 50 before the map is applied and moved back afterwards, so that index
    // 7 reads the same pixel as in bright.
    EXPECT_FLOAT_EQ(firstValue(moved(moved(base, 50)->imageByApplyingGainMap(own), -50), 7), bright);
    EXPECT_FLOAT_EQ(firstValue(base->imageByClampingToExtent()->imageByApplyingGainMap(own), 7), bright);
  }
}

// The offsets brighten black, but must not brighten transparent pixels. Partly covered pixels at a map's edge count
// fully.
TEST(GainMaps, DontBrightenTransparentPixels) {
  const auto part = [](double gray, double alpha) {
    return VLImage::withColorR(gray, gray, gray, alpha)->imageByCroppingToRect({0, 0, 2, 1});
  };
  // With these offsets and a gain of 4, an opaque 0.25 becomes (0.25 + 0.5) * 4 - 0.25 = 2.75, and
  // black becomes 1.75. The same sum on a transparent pixel would make it glow.
  const auto flexible =
      gainMap({{"ChannelMetadata[0].BaseOffset", "0.5"}, {"ChannelMetadata[0].AlternateOffset", "0.25"}});
  const auto strong = flexible->imageBySettingProperties(BWDictionary::of(
      {{kLXImageAuxiliaryDataInfoMetadata,
        LXImageMetadataCreateWithValues("http://gain/", "HDRGainMap",
                                        {{"HDRGainMapVersion", "131072"}, {"HDRGainMapHeadroom", "3"}})}}));
  for (const auto& map : {flexible, strong}) {
    const float whole = firstValue(part(0.25, 1)->imageByApplyingGainMap(map));
    // Colours are premultiplied, so a pixel with alpha 0.25 must get a quarter of the opaque
    // result, and one with alpha 0 stays 0.
    for (const double alpha : {0.0, 0.25, 0.75})
      EXPECT_NEAR(firstValue(part(0.25, alpha)->imageByApplyingGainMap(map)), alpha * whole, 2e-3) << alpha;
    const auto moved = [](const Ref<VLImage>& image) {
      return image->imageByApplyingTransform(LXAffineTransformMakeTranslation(0.5, 0));
    };
    // Half a pixel to the right, the first pixel is half covered by both photo and map. The
    // photo's coverage halves the result; counting the map's coverage too would weaken the gain
    // and give less than whole / 2.
    EXPECT_NEAR(firstValue(moved(part(0.25, 1))->imageByApplyingGainMap(moved(map))), whole / 2, 2e-3);
  }
}

TEST(GainMaps, WithoutAHeadroomTakeItFromTheCamerasNotes) {
  const auto base = VLImage::withColorR(0.25, 0.25, 0.25, 1)->imageByCroppingToRect({0, 0, 2, 1});
  const auto noted = [&](Any a, Any b) {
    return base->imageBySettingProperties(
        BWDictionary::of({{kLXImagePropertyMakerTavrinDictionary, BWDictionary::of({{"33", a}, {"48", b}})}}));
  };
  // The notes yield stops, which become a factor: 1.7 stops are about 3.25 times. Without the
  // second entry the result is NaN, not 1.
  EXPECT_FLOAT_EQ(noted(0.5, 0.005)->_makernoteCindralHeadroom(), std::exp2(1.7f));
  EXPECT_FLOAT_EQ(noted(2, 0.5)->_makernoteCindralHeadroom(), std::exp2(2.1515f));
  EXPECT_TRUE(std::isnan(noted(2, nullptr)->_makernoteCindralHeadroom()));

  const auto map = [](std::vector<std::pair<std::string, std::string>> values) {
    return VLImage::imageWithDQPixelBuffer(
        buffer('L008', {255, 255}),
        {{kVLImageColorSpace, BWNull::null()},
         {kVLImageProperties,
          BWDictionary::of({{kLXImageAuxiliaryDataInfoMetadata,
                             LXImageMetadataCreateWithValues("http://gain/", "HDRGainMap", values)}})}});
  };
  const auto plain = map({{"HDRGainMapVersion", "65536"}});
  const auto photo = noted(0.5, 0.005);
  // The map has no headroom here, so the photo's notes supply 2^1.7, which makes 0.25 about 0.81.
  // A requested headroom of 2 is below that and becomes the gain.
  EXPECT_NEAR(firstValue(photo->imageByApplyingGainMap(plain)), firstValue(base) * std::exp2(1.7), 1e-3);
  EXPECT_NEAR(firstValue(photo->imageByApplyingGainMap(plain, 2)), firstValue(base) * 2, 1e-3);
  // With this kind of map, a headroom below 1 returns the photo itself, whereas the other kind
  // returned a new image with gain 1.
  EXPECT_EQ(photo->imageByApplyingGainMap(plain, 0.5), photo);
  // Files without a camera's notes have the headroom in the map's metadata.
  EXPECT_NEAR(
      firstValue(base->imageByApplyingGainMap(map({{"HDRGainMapVersion", "131072"}, {"HDRGainMapHeadroom", "3"}}))),
      firstValue(base) * 3, 1e-3);
  LogCapture log;
  EXPECT_EQ(base->imageByApplyingGainMap(plain), base);
  EXPECT_TRUE(log.has("no headroom metadata was present."));
  EXPECT_EQ(base->imageByApplyingGainMap(map({{"HDRGainMapVersion", "196608"}})), base);
  EXPECT_TRUE(log.has("GainMap version value was not supported."));
}

TEST(GainMaps, OfImageFilesExpandTheImage) {
  const auto metadata = LXImageMetadataCreateWithValues("http://gain/", "HDRGainMap",
                                                        {{"HDRGainMapVersion", "65536"}, {"HDRGainMapHeadroom", "4"}});
  const auto info = RQInfoWithPixelBuffer(buffer('L008', {255, 255}), metadata);
  const auto jpeg = file(kLXImageTypeJPEG, nullptr, kLXImageAuxiliaryDataTypeHDRGainMap, info);
  const auto plain = VLImage::imageWithData(jpeg);
  const auto bright = VLImage::imageWithData(jpeg, {{kVLImageExpandToHDR, true}});
  ASSERT_TRUE(plain && bright);
  EXPECT_NEAR(firstValue(bright, 10), 4 * firstValue(plain, 10), 0.02);
  EXPECT_EQ((*bright->properties())[kLXImagePropertyDepth]->intValue(), 10);
  EXPECT_TRUE(LXColorSpaceIsPQBased(bright->colorSpace()));
  // Asking to expand a file that has no gain map must still give the picture, not null.
  expectPicture(VLImage::imageWithData(file(kLXImageTypePNG), {{kVLImageExpandToHDR, true}}), "without a gain map");
}

}  // namespace
