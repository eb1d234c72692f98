// Tuning parameters: the built-in ones, those stored in files, and the aperture that follows from them.
#include "depth/tuning/stored-parameters.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>

#include "Codexa/AuxiliaryData.h"
#include "Velorin/VLDepthBlurEffect.h"
#include "depth/tuning/aperture.h"
#include "depth/tuning/tuning.h"
#include "support/log-capture.h"

namespace {

using Dictionary = Ref<BWDictionary>;
// Stored with the lowest byte first, the marker reads R, E, N, D in the data.
constexpr uint32_t kMarker = 'D' << 24 | 'N' << 16 | 'E' << 8 | 'R';

// Each word after the header is its own offset, as a float.
Ref<BWData> blob(uint32_t version, uint32_t size, size_t length, uint32_t marker = kMarker) {
  // The header takes 12 bytes, so the first float is 12 and the next 16. size is only what the
  // header claims, while length is what the data really has. The two can differ, and a length
  // under 12 cuts the header itself.
  std::vector<uint32_t> words{marker, version, size};
  while (words.size() * 4 < length) words.push_back(std::bit_cast<uint32_t>(float(words.size() * 4)));
  return BWData::withBytes(words.data(), length);
}
Ref<LXImageMetadata> storing(const Ref<BWData>& data) { return withRenderingParameters(nullptr, data); }
Dictionary tuningOf(const Ref<BWData>& data) { return tuningParametersFromMetaData(storing(data)); }
Dictionary group(const char* name, const Dictionary& values, int version) {
  return {{"Version", version}, {name, values}};
}
Ref<LXImageMetadata> withAperture(const char* text) {
  return LXImageMetadataCreateWithValues(kVLDepthBlurEffectNamespace, kVLDepthBlurEffectPrefix,
                                         {{"SimulatedAperture", text}});
}
// Only the properties matter here, so a plain white image stands for the map.
Ref<VLImage> mapWith(const Ref<LXImageMetadata>& metadata) {
  return VLImage::whiteImage()->imageBySettingProperties(
      BWDictionary::of({{kLXImageAuxiliaryDataInfoMetadata, metadata}}));
}

TEST(Tuning, LookUpsFallBackOnTheTableOfTheirVersion) {
  EXPECT_EQ(SDOFRenderingValue("maxBlur", nullptr), 0.03f);
  // The same key has another fallback in each table: 9 rings in version 2, but 0 in versions 1 and
  // 3.
  for (const auto [version, rings] : {std::pair{1, 0}, {2, 9}, {3, 0}})
    EXPECT_EQ(SDOFRenderingValue("nRings", {{"Version", version}}), rings);
  EXPECT_EQ(SDOFRenderingValue("lumaNoiseScale", {{"Version", 2}}), 0.0025f);
  EXPECT_EQ(SDOFSimpleLensModelValue("defaultSimulatedAperture", nullptr), 0);
  EXPECT_EQ(SDOFHighlightRecoveryValue("iterations", nullptr), 0);
  // Values of the face mask have no group of their own but are kept in Rendering, with the prefix
  // "faces.".
  EXPECT_EQ(SDOFFaceMaskValue("capMultip", group("Rendering", {{"faces.capMultip", 7}}, 1)), 7);
  // A group that isn't a dictionary and a value that is NaN are treated like missing ones.
  EXPECT_EQ(SDOFSimpleLensModelValue("shiftDeadZone", {{"SLM", "no group"}}), 0.3f);
  EXPECT_EQ(SDOFSimpleLensModelValue("shiftDeadZone", group("SLM", {{"shiftDeadZone", NAN}}, 1)), 0.3f);
}

TEST(Tuning, AnApplicationsDictionaryIsCompletedNotChanged) {
  // Completing keeps the 5 that was given and adds the rest from the table of version 3, such as
  // 50 iterations, where a lookup without any tuning gives 0. The last check makes sure that this
  // happened in a copy.
  const Dictionary given = group("Rendering", {{"nRings", 5}}, 3), whole = completedTuning(given);
  EXPECT_EQ(SDOFRenderingValue("nRings", whole), 5);
  EXPECT_EQ(SDOFRenderingValue("blendingFullResAlphaGain", whole), 1);
  EXPECT_EQ(SDOFHighlightRecoveryValue("iterations", whole), 50);
  EXPECT_EQ(apertureScaling(whole, 2.25f), 2);
  EXPECT_TRUE(given->isEqual(*group("Rendering", {{"nRings", 5}}, 3)));
}

TEST(StoredParameters, FieldsAreReadAtTheirOffsets) {
  // As blob stores offsets, an expected value such as 288 is also the place of its field in the
  // data. The others, such as 0.03 for maxBlur, are fallbacks for fields that aren't read from
  // data of that version and size. Version 2 comes in two sizes, and the one of 112 bytes holds
  // fewer fields.
  const struct {
    uint32_t version, size;
    const char *group, *key;
    float value;
  } rows[] = {
      {1, 48, "SLM", "shiftDeadZone", 16},
      {1, 48, "Rendering", "antiAliasBlurStrength", 44},
      {2, 320, "DisparityRefinement", "disparitySigma", 16},
      {2, 320, "Rendering", "blendingFullResAlphaGain", 108},
      {2, 320, "Fusion", "additiveMaxBlur", 248},
      {2, 320, "SLM", "disparityScalingFactor", 288},
      {2, 320, "Rendering", "maxBlur", 0.03f},
      {2, 112, "Rendering", "minimumSimulatedAperture", 100},
      {2, 112, "Rendering", "blendingFullResAlphaGain", 1},
      {2, 112, "DisparityRefinement", "disparitySigma", 0.03f},
      {2, 112, "DisparityRefinement", "nSamples", 20},
      {2, 112, "BlurMapSmoothing", "nIterations", 0},
      {3, 472, "BlurMapRefinement", "minimumFocusDistance", 292},
      {3, 472, "BlurMapRefinement", "eyeProtectionSubtractiveApertureScaling", 440},
  };
  for (const auto& row : rows) {
    const auto value = statedValue(tuningOf(blob(row.version, row.size, row.size)), row.group, row.key);
    EXPECT_TRUE(value && value->floatValue() == row.value)
        << row.key << " of " << row.size << " bytes is " << value->floatValue();
  }
  // Version 2 has no such group, and none is made up for it.
  EXPECT_FALSE((*tuningOf(blob(2, 320, 320)))["BlurMapRefinement"]);
}

TEST(StoredParameters, PackingLosesNothing) {
  for (const int version : {1, 2, 3}) {
    const Dictionary whole = completedTuning({{"Version", version}}), back = tuningOf(packedTuning(whole));
    ASSERT_EQ(renderingVersion(back), version);
    // Goes through the values that came back and looks each one up in the tuning that was packed.
    for (const auto& [name, values] : *back)
      for (const auto& [key, value] : *as<BWDictionary>(values))
        EXPECT_EQ(value->floatValue(), statedValue(whole, name, key)->floatValue()) << key << " of " << version;
  }
  // Both keys share one stored field: what is packed under the longer name is read back under the
  // shorter one.
  const Dictionary otherName =
      completedTuning(group("BlurMapRefinement", {{"subjectDistanceMaximumFocusDistance", 9}}, 3));
  EXPECT_EQ(SDOFBlurMapRefinementValue("maximumFocusDistance", tuningOf(packedTuning(otherName))), 9);
  // A version without a known layout can't be packed.
  EXPECT_FALSE(packedTuning({{"Version", 7}}));
}

TEST(StoredParameters, DamagedDataLogWhyAndHaveVersion0) {
  // The statuses are 1 for data that is too short, 2 for a wrong marker, 3 for an unknown version
  // and 4 for a size that doesn't belong to the version. So 112 is refused for version 3, though
  // version 2 allows it. The swapped marker has the right letters in the opposite byte order.
  const struct {
    Ref<BWData> data;
    int32_t status;
    const char* message;
  } rows[] = {
      {blob(1, 48, 47), 1, "too small"},
      {blob(2, 320, 200), 1, "too small"},
      {blob(2, 320, 320, 'R' << 24 | 'E' << 16 | 'N' << 8 | 'D'), 2, "no start marker"},
      {blob(2, 200, 320), 4, "Size mismatch"},
      {blob(3, 112, 472), 4, "Size mismatch"},
      {blob(5, 12, 12), 3, "unknown version 5"},
      {blob(1, 48, 11), 1, ""},
  };
  for (const auto& row : rows) {
    const LogCapture log;
    EXPECT_TRUE(tuningOf(row.data)->isEqual(*BWDictionary::of({{"Version", 0}})));
    EXPECT_TRUE(log.has(row.message)) << log.text();
    float least, most;
    int32_t version;
    EXPECT_EQ(getMinMaxSimulatedApertureFrom(row.data, &least, &most, &version), row.status) << row.message;
  }
  // Version 4 is known but has no fields here, so a header alone is valid.
  EXPECT_TRUE(tuningOf(blob(4, 12, 12))->isEqual(*BWDictionary::of({{"Version", 4}})));
}

TEST(StoredParameters, MetadataWithoutThemMeanVersion1) {
  // Reading alone reports 0 for metadata without parameters, and RenderingSettings then turns this
  // into version 1.
  EXPECT_EQ(renderingVersion(tuningParametersFromMetaData(withAperture("2"))), 0);
  EXPECT_EQ(renderingVersion(RenderingSettings(withAperture("2"), nullptr).tuning), 1);
  const auto map = mapWith(storing(blob(3, 472, 472)));
  EXPECT_EQ(renderingVersion(RenderingSettings(nullptr, map).tuning), 3);
  const auto xmp = LXImageMetadataCreateXMPData(storing(blob(2, 320, 320)));
  // The first argument wins over the map, which would give version 3, and may be XMP data, its
  // text or a finished dictionary. One that can't be read, like "x" below, leaves the choice to
  // the map.
  for (const Any& value : {Any(xmp), Any(xmp->text()), Any(BWDictionary::of({{"Version", 2}}))})
    EXPECT_EQ(renderingVersion(RenderingSettings(value, map).tuning), 2);
  EXPECT_EQ(renderingVersion(RenderingSettings(Any("x"), map).tuning), 3);
}

TEST(Aperture, ComesFromTheFirstValidSourceAndStaysInBounds) {
  // The lower bound is kept in Rendering and the upper one in SLM, so both groups are needed.
  const Dictionary bounded = {{"Version", 2},
                              {"Rendering", BWDictionary::of({{"minimumSimulatedAperture", 4}})},
                              {"SLM", BWDictionary::of({{"maximumSimulatedAperture", 16}})}};
  const auto map = mapWith(withAperture("8"));
  EXPECT_EQ(getSimulatedAperture(nullptr, nullptr, nullptr, nullptr), 4.5f);
  // The order is the explicit value, the metadata, the map's metadata and at last 4.5. NaN and 0
  // aren't valid apertures, so the next source is asked.
  EXPECT_EQ(getSimulatedAperture(map, withAperture("2.8"), Any(5.6f), nullptr), 5.6f);
  EXPECT_EQ(getSimulatedAperture(map, withAperture("2.8"), Any(NAN), nullptr), 2.8f);
  EXPECT_EQ(getSimulatedAperture(map, withAperture("0"), nullptr, nullptr), 8);
  // Whatever its source, the aperture is then brought into the bounds of the tuning: 0.5 rises to
  // 1 here, and below 2.8 rises to 4 and 20 falls to 16.
  EXPECT_EQ(getSimulatedAperture(nullptr, nullptr, Any(0.5), {{"Version", 1}}), 1);
  EXPECT_EQ(getSimulatedAperture(nullptr, nullptr, Any(2.8), bounded), 4);
  EXPECT_EQ(getSimulatedAperture(nullptr, nullptr, Any(20), bounded), 16);
  EXPECT_EQ(getSimulatedAperture(nullptr, storing(blob(4, 12, 12)), Any(50), {{"Version", 4}}), 22);

  float least, most;
  int32_t version;
  EXPECT_EQ(getMinMaxSimulatedApertureFrom(blob(3, 472, 472), &least, &most, &version), 0);
  // The bounds are again the offsets of their fields, 100 and 268.
  EXPECT_EQ(std::tuple(least, most, version), std::tuple(100.f, 268.f, 3));
  EXPECT_EQ(getMinMaxSimulatedApertureFrom(blob(1, 48, 48), &least, &most, &version), 1);
  // Data of version 1 has no bounds, so both are set to 0 and the status isn't 0, yet the version
  // is still reported.
  EXPECT_EQ(std::tuple(least, most, version), std::tuple(0.f, 0.f, 1));
  EXPECT_EQ(getMinMaxSimulatedApertureFrom(nullptr, &least, &most, &version), -1);
}

}  // namespace
