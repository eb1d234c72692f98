/*
 * Checks both directions between color spaces and the tags of an image buffer: primaries, transfer
 * function, matrix and gamma give a space, and a space is described by such tags again. In
 * between, pixel buffers with and without attachments show what decides the space of their
 * surface. A null result means that no space or no tags fit.
 */
#include "color/color-tags.h"

#include <gtest/gtest.h>

#include "Basework/Basework.h"
#include "support/log-capture.h"

static Ref<LXColorSpace> named(const char* name) { return LXColorSpaceCreateWithName(name); }

TEST(ColorTags, NameASpaceOrDescribeOne) {
  // The numbers in the expected descriptions are code points of ITU-T H.273. Unknown primaries
  // become 2, unspecified, with UseGamma, whereas with PQ they lead to the 2100 space.
  const struct {
    const char *primaries, *transfer, *matrix, *expected;  // a name, or the description of a profile
  } cases[] = {
      {"P3_D65", "ITU_R_709_2", nullptr, kLXColorSpaceDisplayP3},
      {"ITU_R_709_2", "sRGB", nullptr, kLXColorSpaceSRGB},
      {"ITU_R_709_2", "Linear", nullptr, kLXColorSpaceLinearSRGB},
      {"ITU_R_2020", "ITU_R_2100_HLG", nullptr, kLXColorSpaceITUR_2100_HLG},
      {"P3_D65", "SMPTE_ST_2084_PQ", nullptr, kLXColorSpaceDisplayP3_PQ},
      {"strange", "SMPTE_ST_2084_PQ", nullptr, kLXColorSpaceITUR_2100_PQ},
      {"DCI_P3", "SMPTE_ST_2084_PQ", nullptr, "ITU-T H.273 (11, 16)"},
      {"ITU_R_709_2", "ITU_R_709_2", "ITU_R_709_2", "HDTV"},
      {"SMPTE_C", "ITU_R_709_2", "ITU_R_601_4", "Composite NTSC"},
      {"ITU_R_2020", "ITU_R_2020", "ITU_R_2020", "Reelcase 'nclc' Video (9,14,9)"},
      {"strange", "UseGamma", nullptr, "Reelcase 'nclc' Video (2,2,2)"},
  };
  for (auto& c : cases) {
    const auto space = CreateColorSpaceFromInfo(Any(c.primaries), Any(c.transfer), Any(c.matrix), Any(2.2));
    ASSERT_TRUE(space) << c.expected;
    // Where a space has no name, the description of its profile is compared instead.
    const auto name = LXColorSpaceGetName(space);
    EXPECT_EQ(name.empty() ? LXColorSpaceCopyICCProfileDescription(space) : std::string(name), c.expected);
  }
  // The capture has to exist before the call whose message it checks. An unknown transfer function
  // is logged but still gives a space.
  const LogCapture log;
  EXPECT_TRUE(CreateColorSpaceFromInfo(Any("ITU_R_2020"), Any("arib-std-b67"), nullptr, nullptr));
  EXPECT_TRUE(log.has("\"arib-std-b67\" isn't a value of kDQImageBufferTransferFunctionKey")) << log.text();
  // Missing primaries give no space, and neither does UseGamma with a negative gamma.
  EXPECT_FALSE(CreateColorSpaceFromInfo(nullptr, Any("sRGB"), nullptr, nullptr));
  EXPECT_FALSE(CreateColorSpaceFromInfo(Any("P22"), Any("UseGamma"), nullptr, Any(-1)));
}

TEST(ColorTags, GiveEverySurfaceAColorSpace) {
  // The tags are attached to the pixel buffer but the space is asked of its surface, so each case
  // also relies on the attachments getting there.
  const auto spaceOf = [](uint32_t code, std::initializer_list<std::pair<const char*, Any>> tags = {}) {
    const auto buffer = DQPixelBufferCreate(2, 2, code);
    for (auto& [key, value] : tags) buffer->setAttachment(key, value);
    return CopySurfaceColorSpace(buffer->plexa());
  };
  const auto p3 = named(kLXColorSpaceDisplayP3);
  // This format decides the space by itself, against the attached P3.
  EXPECT_EQ(spaceOf('hdis', {{kDQImageBufferLXColorSpaceKey, p3}}), named(kLXColorSpaceExtendedLinearGray));
  EXPECT_EQ(spaceOf('BGRA', {{kDQImageBufferLXColorSpaceKey, p3}}), p3);
  EXPECT_EQ(spaceOf('BGRA', {{kPlexaColorSpace, LXColorSpaceCopyPropertyList(p3)}}), p3);
  // The space is built anew from ICC data, so it is compared by content.
  EXPECT_TRUE(bwEqual(spaceOf('BGRA', {{kDQImageBufferICCProfileKey, LXColorSpaceCopyICCData(p3)}}).get(), p3.get()));
  EXPECT_EQ(spaceOf('BGRA'), named(kLXColorSpaceSRGB));
  EXPECT_EQ(spaceOf('L008'), named(kLXColorSpaceGenericGrayGamma2_2));
  EXPECT_EQ(spaceOf('L008', {{kDQImageBufferTransferFunctionKey, "Linear"}}), named(kLXColorSpaceLinearGray));
}

TEST(ColorTags, DescribeASpaceWhereTheyCan) {
  const struct {
    const char *space, *primaries, *transfer;
    float gamma;
  } cases[] = {
      {kLXColorSpaceSRGB, "ITU_R_709_2", "sRGB", 0},
      {kLXColorSpaceDisplayP3, "P3_D65", "sRGB", 0},
      {kLXColorSpaceLinearSRGB, "ITU_R_709_2", "Linear", 0},
      {kLXColorSpaceITUR_2020, "ITU_R_2020", "ITU_R_709_2", 0},
      {kLXColorSpaceITUR_2100_PQ, "ITU_R_2020", "SMPTE_ST_2084_PQ", 0},
      {kLXColorSpaceAdobeRGB1998, nullptr, "UseGamma", 2.1992f},
  };
  for (auto& c : cases) {
    // The named colour space, and its ICC profile.
    const auto profile = LXColorSpaceCreateWithICCData(LXColorSpaceCopyICCData(named(c.space)));
    // Both must give the same tags, so looking up the name alone wouldn't be enough.
    for (const auto& space : {named(c.space), profile}) {
      const auto tags = CreateColorAttributesForColorSpace(space);
      ASSERT_TRUE(tags) << c.space;
      EXPECT_TRUE(bwEqual((*tags)[kDQImageBufferColorPrimariesKey].get(), Any(c.primaries).get())) << c.space;
      EXPECT_TRUE(bwEqual((*tags)[kDQImageBufferTransferFunctionKey].get(), Any(c.transfer).get())) << c.space;
      EXPECT_FLOAT_EQ((*tags)[kDQImageBufferGammaLevelKey]->floatValue(), c.gamma) << c.space;
    }
  }
  // One gamma level can't describe channels that differ, here 1.8 for red and 2.2 for the others.
  EXPECT_FALSE(CreateColorAttributesForColorSpace(LXColorSpaceCreateCalibratedRGB(
      {{0.95, 1, 1.09}, {0, 0, 0}, {1.8, 2.2, 2.2}, {0.4, 0.2, 0, 0.4, 0.7, 0.1, 0.2, 0.1, 0.9}})));
  EXPECT_FALSE(CreateColorAttributesForColorSpace(LXColorSpaceCreateDeviceCMYK()));
}
