// Gain maps in JPEG files, in the form that cameras and other programs use.
#include "client.h"

namespace {

using Values = std::vector<std::pair<std::string, std::string>>;
// Both tests depend on this namespace: the first stores foreign metadata under it, the second
// looks for it in the library's own output.
constexpr const char* kCommon = "http://ns.adobe.com/hdr-gain-map/1.0/";

// Stretches one float pixel without end and cuts out 16 × 16, so the result has the same level
// everywhere and no edges that JPEG could blur.
Ref<VLImage> gray(float level) {
  const float pixel[] = {level, level, level, 1};
  return VLImage::imageWithBitmapData(BWData::withBytes(pixel, 16), 16, {1, 1}, kVLFormatRGBAf, Ref<LXColorSpace>())
      ->imageByClampingToExtent()
      ->imageByCroppingToRect({0, 0, 16, 16});
}

// Returns an image with a quarter of white's light, and a gain map that is 1 everywhere. If `type` isn't that of a gain
// map, the metadata is written unchanged.
Ref<BWData> fileWith(const char* type, const Ref<BWObject>& metadata) {
  // The map is 8 × 8 bytes, half the image's size in each direction. A byte of 255 stands for 1,
  // so the maximum gain applies in full at each pixel.
  const std::vector<uint8_t> full(64, 255);
  const auto file = LXImageDestinationCreate(kLXImageTypeJPEG);
  LXImageDestinationAddImage(file, contexts()[0]->createLXImage(gray(0.25), {0, 0, 16, 16}), nullptr);
  LXImageDestinationAddAuxiliaryDataInfo(
      file, type,
      {{kLXImageAuxiliaryDataInfoData, BWData::withBytes(full.data(), 64)},
       {kLXImageAuxiliaryDataInfoDataDescription,
        BWDictionary::of({{"Width", 8}, {"Height", 8}, {"BytesPerRow", 8}, {"PixelFormat", uint32_t{'L008'}}})},
       {kLXImageAuxiliaryDataInfoMetadata, metadata}});
  return LXImageDestinationFinalize(file);
}

// Returns the RGBA value at (8, 8), expanded to `headroom`. The float format keeps values above 1,
// which the brightened cases need.
std::array<float, 4> light(const Ref<BWData>& file, float headroom) {
  const auto map = VLImage::imageWithData(file, {{kVLImageAuxiliaryHDRGainMap, true}});
  std::array<float, 4> pixel{};
  contexts()[0]->render(VLImage::imageWithData(file)->imageByApplyingGainMap(map, headroom), pixel.data(), 16,
                        {8, 8, 1, 1}, kVLFormatRGBAf, nullptr);
  return pixel;
}

TEST(GainMapFiles, OfOtherProgramsExpandAndCanBeSavedAgain) {
  // The offset that applies if the metadata has none. First case: the gain is 2^2, so (0.25 +
  // 1/64) · 4 − 1/64 = 1 + 3/64. The second case has a gain per channel: red is (0.25 + 0.25) · 2
  // − 0 = 1, and blue is 0.5 · 8 = 4. If the base is HDR, the gain is divided out: (0.25 + 0.75) /
  // 4 − 0 = 0.25, and (0.25 + 1/64) / 2 − 1/64 = 0.125 − 1/128.
  constexpr float kOffset = 1 / 64.f;
  const struct {
    Values values;
    float headroom, red, blue;
  } cases[] = {
      {{{"GainMapMax", "2"}}, 4, 1 + 3 * kOffset, 1 + 3 * kOffset},
      {{{"GainMapMax[0]", "1"},
        {"GainMapMax[1]", "2"},
        {"GainMapMax[2]", "3"},
        {"OffsetSDR", "0.25"},
        {"OffsetHDR", "0"}},
       4,
       1,
       4},
      {{{"GainMapMax", "2"}, {"BaseRenditionIsHDR", "True"}, {"OffsetSDR", "0"}, {"OffsetHDR", "0.75"}}, 1, 0.25, 0.25},
      {{{"GainMapMax", "1"}, {"BaseRenditionIsHDR", "True"}}, 1, 0.125 - kOffset / 2, 0.125 - kOffset / 2},
  };
  // Copies each case, because the next line adds to its values.
  for (auto [values, headroom, red, blue] : cases) {
    // The capacity is a base-2 logarithm: at a headroom of 2^2 = 4, the map has its full effect.
    values.insert(values.end(), {{"Version", "1.0"}, {"HDRCapacityMax", "2"}});
    const auto theirs = fileWith("unknown", LXImageMetadataCreateWithValues(kCommon, "anyPrefix", values));
    // Asks for the ISO type although the file was written with the common names, so reading has to
    // convert the metadata.
    const auto read = LXImageSourceCopyAuxiliaryDataInfoAtIndex(LXImageSourceCreateWithData(theirs), 0,
                                                                kLXImageAuxiliaryDataTypeISOGainMap);
    const auto ours = fileWith(kLXImageAuxiliaryDataTypeISOGainMap, (*read)[kLXImageAuxiliaryDataInfoMetadata]);
    for (const auto& file : {theirs, ours}) {
      // The tolerance is relative, since JPEG stores the levels with a loss and the expected
      // values reach from about 0.12 to 4.
      EXPECT_NEAR(light(file, headroom)[0], red, 0.02 * red);
      EXPECT_NEAR(light(file, headroom)[2], blue, 0.02 * blue);
    }
  }
}

TEST(GainMapFiles, HaveGainMapMetadataOnlyWithAGainMap) {
  const auto file =
      contexts()[0]->JPEGRepresentationOfImage(gray(0.25), sRGB(),
                                               {{kVLImageRepresentationISOGainMapImage, gray(1)},
                                                {kVLImageRepresentationISOGainMapAlternateHeadroom, 2},
                                                {kVLImageRepresentationSemanticSegmentationSkyMatteImage, gray(1)}});
  // A JPEG file starts with these bytes, so searching for them again finds the files that are
  // appended to the first one.
  const std::string_view bytes = file->text(), start = "\xFF\xD8\xFF";
  const size_t second = bytes.find(start, 1), third = bytes.find(start, second + 1);
  // The matte is there to follow the map: the length that the main image declares must end where
  // the matte starts, and not at the end of the file.
  const std::string_view main = bytes.substr(0, second), map = bytes.substr(second, third - second);
  for (const std::string& text :
       {std::string("hdrgm:Version=\"1.0\""),
        bwFormat("Item:Semantic=\"GainMap\" Item:Mime=\"image/jpeg\" Item:Length=\"%zu\"", map.size())})
    EXPECT_NE(main.find(text), main.npos) << text;
  // The headroom of 2 that was passed above comes back as both logarithms.
  for (const char* text : {kCommon, "hdrgm:GainMapMax=\"2\"", "hdrgm:HDRCapacityMax=\"2\""})
    EXPECT_NE(map.find(text), map.npos) << text;

  // The file is read without asking for its map, so saving the image again must not carry over the
  // old description of one.
  const auto without = contexts()[0]->JPEGRepresentationOfImage(VLImage::imageWithData(file), sRGB(), nullptr);
  EXPECT_EQ(without->text().find("hdrgm"), bytes.npos);
  EXPECT_EQ(without->text().find("Container"), bytes.npos);
}

}  // namespace
