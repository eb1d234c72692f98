/*
 * Checks that a filter can be turned into a text and back, so that it can be rendered ahead of its
 * first use. The text is a keyed archive, compressed and then written as Base64, and images come
 * back as white ones of the same extent. The tests compare a rebuilt filter with the original,
 * feed in wrong or damaged texts, and read the log to see which reason was given.
 */
#include <random>

#include "Basework/Coder.h"
#include "Basework/Formats/Base64.h"
#include "Basework/Formats/Compression.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLDepthBlurEffect.h"
#include "Velorin/VLVector.h"
#include "support/log-capture.h"
#include "support/pictures.h"

namespace VL {
namespace {

Ref<LXImageMetadata> metadata(const char* aperture) {
  return LXImageMetadataCreateWithValues(kVLDepthBlurEffectNamespace, kVLDepthBlurEffectPrefix,
                                         {{"SimulatedAperture", aperture}});
}
Ref<RQCameraCalibrationData> calibration(double focal) {
  return RQFDepthCameraCalibrationDataInitWithDictionary(
      {{kRQCameraCalibrationIntrinsicMatrix, BWArray::of(focal, 0, 0, 0, focal, 0, 0, 0, 1)}});
}
// Builds a new filter with equal values on each call, so a test can change one value and compare
// with an unchanged filter. The values cover images, a number, a rectangle, a string, calibration
// data and metadata.
Ref<VLFilter> effect() {
  return VLFilter::filterWithName("VLDepthBlurEffect", {{"inputImage", testPicture()},
                                                        {"inputDisparityImage", testPicture(16, 12)},
                                                        {"inputAperture", 2.8},
                                                        {"inputFocusRect", LXRect{0.1, 0.2, 0.3, 0.4}},
                                                        {"inputShape", "stars"},
                                                        {"inputCalibrationData", calibration(3000)},
                                                        {"inputAuxDataMetadata", metadata("2")}});
}
std::string textOf(std::span<const uint8_t> archive) { return bwBase64(*bwCompressed(archive)); }

TEST(PrewarmingString, RestoresTheFilterWithWhiteImages) {
  std::string text = prewarmingString(effect());
  EXPECT_EQ(text.substr(64, 2), "\r\n");
  // Texts are broken into lines of 64 characters with CR and LF, but must also be readable with LF
  // alone.
  std::erase(text, '\r');
  const auto rebuilt = prewarmedFilterFromString(text);
  const LogCapture log;
  EXPECT_TRUE(verifyPrewarmedFilter(effect(), rebuilt));
  EXPECT_EQ(log.text(), "");
  // The area is 4 pixels wider than the 16 by 12 image, so the transparent rest proves that the
  // white image kept its extent.
  expectPicture(as<VLImage>(rebuilt->valueForKey("inputDisparityImage")), {0, 0, 20, 12},
                [](int x, int) { return x < 16 ? vec4{1, 1, 1, 1} : vec4{}; });
}

TEST(PrewarmingString, TheCheckTellsWhatDiffers) {
  // Numbers must be identical, while rectangles have some tolerance: the same change of 0.00005
  // fails for the aperture and passes for the rectangle. Differing metadata is logged but still
  // counts as a match.
  const struct {
    const char* key;
    Any value;
    bool matches;
    const char* message;
  } rows[] = {
      {"inputAperture", 2.80005, false, "inputAperture are not identical"},
      {"inputFocusRect", LXRect{0.10005, 0.2, 0.3, 0.4}, true, ""},
      {"inputFocusRect", LXRect{0.1, 0.2, 0.3, 0.5}, false, "at index 3"},
      {"inputFocusRect", nullptr, false, "(4 != 0)"},
      {"inputImage", testPicture(8, 8), false, "Extents"},
      {"inputShape", "rings", false, "differs"},
      {"inputCalibrationData", calibration(3001), false, "Intrinsic matrix"},
      {"inputAuxDataMetadata", metadata("3"), true, "may differ for tag depthBlurEffect:SimulatedAperture"},
  };
  for (const auto& row : rows) {
    const auto other = effect();
    other->setValue(row.value, row.key);
    const LogCapture log;
    EXPECT_EQ(verifyPrewarmedFilter(effect(), other), row.matches) << row.key;
    EXPECT_TRUE(log.has(row.message)) << log.text();
  }
  EXPECT_FALSE(verifyPrewarmedFilter(effect(), VLFilter::filterWithName("VLCrop")));
}

TEST(PrewarmingString, ReturnsNothingForValuesThatCantBeStoredOrRead) {
  const auto withSpace = effect();
  withSpace->setValue(LXColorSpaceCreateWithName(kLXColorSpaceSRGB), "inputShape");
  EXPECT_EQ(prewarmingString(withSpace), "");
  // In turn: not a dictionary, a dictionary without a filter name, an unknown filter, and a known
  // filter with an empty dictionary in place of its image.
  for (const Any& payload :
       {Any("no dictionary"), Any(make<BWDictionary>()), Any(BWDictionary::of({{"FILTERNAME", "VLNone"}})),
        Any(BWDictionary::of({{"FILTERNAME", "VLCrop"}, {"inputImage", make<BWDictionary>()}}))})
    EXPECT_FALSE(prewarmedFilterFromString(textOf(*bwArchivedData(payload)))) << payload->description();

  const LogCapture log;
  // One byte more than 64 MiB of zeros, which is short as a text but too long once decompressed.
  EXPECT_FALSE(prewarmedFilterFromString(textOf(std::vector<uint8_t>((64 << 20) + 1))));
  EXPECT_TRUE(log.has("Unable to decompress"));
}

TEST(PrewarmingString, DamageNeverCrashes) {
  const LogCapture quiet;
  const std::string text = prewarmingString(effect());
  const auto archive = bwDecompressed(*bwDataFromBase64(text));
  std::minstd_rand random(1);
  int rebuilt = 0;
  for (int i = 0; i < 300; i++) {
    // Cuts off at least 9 characters, and such a text must never give a filter.
    EXPECT_FALSE(prewarmedFilterFromString(text.substr(0, random() % (text.size() - 8))));
    std::vector<uint8_t> bytes(archive->bytes(), archive->bytes() + archive->length());
    // The damage is done before compressing again, so that it reaches the reading of the archive
    // instead of being stopped by the decompression.
    bytes[random() % bytes.size()] = uint8_t("09e-<x"[random() % 6]);
    const auto filter = prewarmedFilterFromString(textOf(bytes));
    rebuilt += bool(filter);
    filter->outputImage();
  }
  // Some damaged archives must still give a filter, or the loop would have tested refusals only.
  EXPECT_GT(rebuilt, 0);
}

TEST(Prewarming, ContinuesAfterAFailure) {
  const auto turned = VLFilter::filterWithName("VLHueAdjust", {{"inputImage", testPicture()}, {"inputAngle", 1}});
  const LogCapture log;
  // The first text can't be read, the second gives a filter without an input image, and the third
  // is valid. Each failure is logged with its own message and doesn't keep the next text from
  // being tried.
  VLDepthBlurEffect::prewarm(
      nullptr, {"damaged", prewarmingString(VLFilter::filterWithName("VLHueAdjust")), prewarmingString(turned)});
  EXPECT_TRUE(log.has("Unable to create filter from string."));
  EXPECT_TRUE(log.has("Unable to create VLImage from filter"));
  EXPECT_FALSE(log.has("render")) << log.text();
}

}  // namespace
}  // namespace VL
