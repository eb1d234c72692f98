/*
 * Checks how colour spaces are created, described, stored and compared. They are made from names,
 * calibration data, index tables and numeric codes, then sent through ICC data or property lists
 * and compared with what they came from. Some tests want the very same space back, others just an
 * equal one. Damaged profiles and unusable parameters must be refused, or at least give finite
 * colours when converted.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "Basework/Basework.h"
#include "Lattix/Color.h"
#include "Lattix/Color/CodedSpaces.h"
#include "named-spaces.h"
#include "support/log-capture.h"

TEST(ColorSpace, NamedSpacesAreOneObjectAndSurviveTheirProfile) {
  {
    const LogCapture log;
    EXPECT_FALSE(LXColorSpaceCreateWithName("sRGB"));
    EXPECT_TRUE(log.has("no colour space named 'sRGB'"));
  }
  for (const char* name : kNamedSpaces) {
    const auto space = LXColorSpaceCreateWithName(name);
    ASSERT_TRUE(space) << name;
    // A fresh string has another address than the constant, so the name must be looked up by its
    // characters.
    EXPECT_EQ(space, LXColorSpaceCreateWithName(std::string(name)));
    // The profile and the property list have to lead back to the named space itself, not merely to
    // an equal one.
    EXPECT_EQ(space, LXColorSpaceCreateWithICCData(LXColorSpaceCopyICCData(space))) << name;
    EXPECT_EQ(space, LXColorSpaceCreateWithPropertyList(LXColorSpaceCopyPropertyList(space))) << name;
    EXPECT_TRUE(LXColorSpaceSupportsOutput(space));
  }
}

TEST(ColorSpace, ReportsItsTypeModelAndComponents) {
  const LXCalibratedGrayData gray{{0.95, 1, 1.09}, {}, 2.2};
  // The nine numbers are the XYZ values of red, green and blue in turn. They add up to the white
  // point: 0.41 + 0.36 + 0.18 = 0.95 for X.
  const LXCalibratedRGBData rgb{
      {0.95, 1, 1.09}, {}, {1.8, 1.8, 2}, {0.41, 0.21, 0.02, 0.36, 0.72, 0.12, 0.18, 0.07, 0.95}};
  const LXLabData lab{{0.95, 1, 1.09}, {}, {-100, 100, -100, 100}};
  const uint8_t table[] = {0, 0, 0, 255, 0, 0};
  const Ref<LXColorSpace> nothing;
  // The functions must accept a null space too and answer -1 or 0 for it. The checks after the
  // loop use positions in this table, such as 5 for calibrated RGB, so a new case belongs at the
  // end.
  const struct {
    Ref<LXColorSpace> space;
    int type, model;
    size_t components;
    bool output;
  } cases[] = {
      {nothing, -1, -1, 0, false},
      {LXColorSpaceCreateDeviceGray(), 0, 0, 1, true},
      {LXColorSpaceCreateDeviceRGB(), 1, 1, 3, true},
      {LXColorSpaceCreateDeviceCMYK(), 2, 2, 4, false},
      {LXColorSpaceCreateCalibratedGray(gray), 3, 0, 1, true},
      {LXColorSpaceCreateCalibratedRGB(rgb), 4, 1, 3, true},
      {LXColorSpaceCreateLab(lab), 5, 3, 3, false},
      {LXColorSpaceCreateIndexed(LXColorSpaceCreateDeviceRGB(), 1, table), 7, 5, 1, false},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(c.type);
    EXPECT_EQ(static_cast<int>(LXColorSpaceGetType(c.space)), c.type);
    EXPECT_EQ(LXColorSpaceGetModel(c.space), c.model);
    EXPECT_EQ(LXColorSpaceGetNumberOfComponents(c.space), c.components);
    EXPECT_EQ(LXColorSpaceSupportsOutput(c.space), c.output);
    EXPECT_FALSE(LXColorSpaceCopyICCData(c.space));
    const auto again = LXColorSpaceCreateWithPropertyList(LXColorSpaceCopyPropertyList(c.space));
    EXPECT_TRUE(LXColorSpaceEqualToColorSpace(again, c.space));
  }
  EXPECT_EQ(LXColorSpaceGetCalibratedRGBData(cases[5].space)->gamma[2], 2);
  EXPECT_FALSE(LXColorSpaceGetCalibratedGrayData(cases[5].space));
  EXPECT_EQ(LXColorSpaceGetBaseColorSpace(cases[7].space), LXColorSpaceCreateDeviceRGB());
  EXPECT_FALSE(LXColorSpaceEqualToColorSpace(cases[1].space, cases[4].space));

  // Refused for a white point without X, and on the next line for a matrix of zeros, which can't
  // be inverted.
  EXPECT_FALSE(LXColorSpaceCreateCalibratedGray({{0, 1, 1}, {}, 2.2}));
  EXPECT_FALSE(LXColorSpaceCreateCalibratedRGB({{1, 1, 1}, {}, {1, 1, 1}, {}}));
  // 2 is the highest index, so three entries of 3 bytes are needed, but the table has 6 bytes.
  EXPECT_FALSE(LXColorSpaceCreateIndexed(LXColorSpaceCreateDeviceRGB(), 2, table));
  EXPECT_FALSE(LXColorSpaceCreateWithPropertyList(BWArray::of(4, 1, 2)));
  EXPECT_FALSE(LXColorSpaceCreateWithPropertyList(BWArray::of(7)));
}

TEST(ColorSpace, LinearizedKeepsPrimaries) {
  const auto linear = [](const char* name) {
    return LXColorSpaceCreateExtendedLinearized(LXColorSpaceCreateWithName(name));
  };
  // PQ is dropped and the primaries are kept, which leads to a space that has a name. The one from
  // Adobe RGB is compared by value instead.
  EXPECT_EQ(linear(kLXColorSpaceDisplayP3_PQ), LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearDisplayP3));
  EXPECT_EQ(linear(kLXColorSpaceGenericGray), LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearGray));
  const auto adobe = linear(kLXColorSpaceAdobeRGB1998);
  EXPECT_TRUE(LXColorSpaceUsesExtendedRange(adobe));
  EXPECT_TRUE(LXColorSpaceEqualToColorSpace(adobe, linear(kLXColorSpaceAdobeRGB1998)));
  EXPECT_EQ(LXColorSpaceCopyICCProfileDescription(adobe), "Extended linear Adobe RGB (1998)");
  EXPECT_FALSE(LXColorSpaceCreateExtendedLinearized(LXColorSpaceCreateDeviceCMYK()));
}

// Broken profiles of every kind must neither crash nor give a space that can't be used.
TEST(ColorSpace, RefusesBrokenProfiles) {
  const auto good = LXColorSpaceCopyICCData(LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3_PQ));
  EXPECT_FALSE(LXColorSpaceCreateWithICCData(nullptr));
  // Steps of 37 bytes cut the profile at many different places, from no data at all to nearly the
  // whole.
  for (size_t length = 0; length < good->length(); length += 37)
    EXPECT_FALSE(LXColorSpaceCreateWithICCData(good->subdata(0, length))) << length;
  const auto transform = LXColorTransformCreate(LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  // A fixed start makes the same damage in each run, so a failure can be repeated.
  uint32_t random = 1;
  for (int i = 0; i < 500; i++) {
    uint8_t* bytes;
    auto bad = BWData::withLength(good->length(), &bytes);
    std::copy_n(good->bytes(), good->length(), bytes);
    for (int n = 0; n < 3; n++) {
      random = random * 1664525 + 1013904223;
      // Odd rounds hit the first 600 bytes, where the header and the list of tags begin, and even
      // ones the whole profile. The position comes from higher bits, because the lowest bits of
      // such a generator repeat after a few numbers.
      bytes[(random >> 8) % (i % 2 ? 600 : good->length())] = static_cast<uint8_t>(random >> 3);
    }
    const double in[4] = {0.2, 0.5, 0.9, 1};
    double out[3];
    // Some damage does no harm, so a space may still result. It must then convert without failing.
    if (auto space = LXColorSpaceCreateWithICCData(bad); LXColorSpaceSupportsOutput(space)) {
      ASSERT_TRUE(LXColorTransformConvertColorComponents(transform, space, in, out));
      // One infinite or NaN component makes the sum so too, even if two infinities cancel out.
      EXPECT_TRUE(std::isfinite(out[0] + out[1] + out[2]));
    }
  }
}

TEST(ColorSpace, CanBeMadeFromCICPCodes) {
  // Codes are primaries, then transfer. Transfer 4 is a gamma of 2.2, and 0.5 ^ 2.2 = 0.21764.
  // Transfer 1 gives ((0.5 + 0.099) / 1.099) ^ (1 / 0.45) = 0.25959. Transfer 2 means unspecified
  // and is expected to act like sRGB.
  const struct {
    LXColorCode code;
    double light;  // the linear value of 0.5
  } cases[] = {{{1, 13}, 0.21404}, {{12, 1}, 0.25959}, {{5, 6}, 0.25959},   {{4, 4}, 0.21764},
               {{6, 5}, 0.14359},  {{7, 7}, 0.26503},  {{11, 17}, 0.17995}, {{9, 2}, 0.21404}};
  const auto light = LXColorTransformCreate(LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB));
  for (const auto& [code, expected] : cases)
    for (const auto model : {kLXColorSpaceModelRGB, kLXColorSpaceModelMonochrome}) {
      SCOPED_TRACE(code.primaries * 100 + code.transfer);
      const auto space = LXColorSpaceCreateWithCode(code, model);
      // Equal components stay equal whatever the primaries are, so one expected number serves all
      // three results. A gray space has one colour component, and the 1 after it must not change
      // the result.
      const double half[] = {0.5, model == kLXColorSpaceModelRGB ? 0.5 : 1, 0.5, 1};
      double out[4];
      ASSERT_TRUE(LXColorTransformConvertColorComponents(light, space, half, out));
      for (int i = 0; i < 3; i++) EXPECT_NEAR(out[i], expected, 2e-4);
    }
  const auto cinema = LXColorSpaceCreateWithCode({11, 16});
  const auto again = LXColorSpaceCreateWithICCData(LXColorSpaceCopyICCData(cinema));
  EXPECT_TRUE(LXColorSpaceIsPQBased(again));
  EXPECT_EQ(LXColorSpaceGetCode(again), (LXColorCode{11, 16}));

  // The cicp tag is written as the ICC standard defines it. Older profiles have four more zero bytes there, and are
  // read too.
  const auto pq = LXColorSpaceCreateWithName(kLXColorSpaceITUR_2100_PQ);
  const auto profile = LXColorSpaceCopyICCData(pq);
  std::string bytes(reinterpret_cast<const char*>(profile->bytes()), profile->length());
  // The first match is the entry in the list of tags, with signature, offset and size of 4 bytes
  // each. The second is the start of the tag's data.
  const size_t entry = bytes.find("cicp"), tag = bytes.find("cicp", entry + 4);
  // Strings with zero bytes need their length given, or they would end at the first zero. The size
  // here is 12, highest byte first.
  EXPECT_EQ(bytes.substr(entry + 8, 4), std::string("\0\0\0\f", 4));
  // Four reserved bytes, then primaries 9, transfer 16 for PQ, matrix 0 and the flag for full
  // range.
  EXPECT_EQ(bytes.substr(tag + 4, 8), std::string("\0\0\0\0\t\x10\0\1", 8));
  bytes.insert(tag + 4, 4, '\0');
  // The tag is 4 bytes longer now, so the lowest byte of its size goes from 12 to 16. The size of
  // the whole profile, in the first 4 bytes, grows as well.
  bytes[entry + 11] = 16;
  bytes[3] += 4;
  EXPECT_EQ(LXColorSpaceCreateWithICCData(BWData::withBytes(bytes.data(), bytes.size())), pq);
  // 3 is reserved both as primaries and as transfer, so neither place may accept it.
  for (const LXColorCode code : {LXColorCode{}, {3, 1}, {1, 3}}) EXPECT_FALSE(LXColorSpaceCreateWithCode(code));
}
