/*
 * Checks which format and swizzle stand in when a context can't read or write a format as it is.
 * Each table row gives the wanted format and the set of formats that the context takes, which
 * takes() turns into the predicate that the functions ask. For input the answer is a format, a
 * swizzle and a conversion; for output it may have a second format for another plane, and factors
 * for the size. The last test reads the log for the messages about combinations that have no
 * kernel.
 */
#include "format/swizzle.h"

#include <gtest/gtest.h>

#include <set>

#include "core/settings.h"
#include "support/log-capture.h"

using namespace VL;

namespace {

// The set is captured by copy, so the predicate stays valid after the argument is gone.
FormatTest takes(std::set<PixelFormat> formats) {
  return [=](PixelFormat f) { return formats.contains(f); };
}

}  // namespace

TEST(Swizzle, ReadsThroughTheFirstSubstituteThatTheContextSupports) {
  // The order inside a set has no influence, as the predicate is only asked whether it contains a
  // format. So the third row shows a preference of the function itself: XRGB8 is read as BGRA8
  // although RGBA8 is taken too.
  const struct {
    PixelFormat wanted;
    std::set<PixelFormat> taken;
    PixelFormat format;
    SwizzleType kind;
    ConvertType conversion;
  } cases[] = {
      {kVLFormatRGBA8, {kVLFormatRGBA8, kVLFormatBGRA8}, kVLFormatRGBA8, kSwizzle_identity, kConvert_identity},
      {kVLFormatRGBA8, {kVLFormatBGRA8}, kVLFormatBGRA8, kSwizzle_bgra, kConvert_identity},
      {kVLFormatXRGB8, {kVLFormatRGBA8, kVLFormatBGRA8}, kVLFormatBGRA8, kSwizzle_gra1, kConvert_identity},
      {kVLFormatCbYCrY8, {kVLFormatCbYCrY8}, kVLFormatCbYCrY8, kSwizzle_gbra, kConvert_identity},
      {kVLFormatCbYCrY8, {kVLFormatRGBA8}, kVLFormatRGBA8, kSwizzle_identity, kConvert_CYCY_to_YCC1},
      {kVLFormatYCC420f10, {kVLFormatRGBAh}, kVLFormatRGBAh, kSwizzle_identity, kConvert_420f10_to_YCC1fh},
      {kVLFormatARGBf, {kVLFormatRGBAh}, kVLFormatRGBAh, kSwizzle_gbar, kConvert_rgbaf_to_rgbah},
  };
  for (auto& c : cases) {
    const auto got = format_swizzle_for_input(c.wanted, takes(c.taken));
    EXPECT_EQ(got.format, c.format) << name_for_format(c.wanted);
    EXPECT_EQ(got.kind, c.kind) << name_for_format(c.wanted);
    EXPECT_EQ(got.conversion, c.conversion) << name_for_format(c.wanted);
  }
  // A null predicate is allowed and gives no format.
  EXPECT_EQ(format_swizzle_for_input(kVLFormatRGBA8, nullptr).format, kVLFormatNil);
}

TEST(Swizzle, WritesThroughFormatsThatTheContextSupports) {
  const std::set<PixelFormat> planes = {kVLFormatR8,   kVLFormatRG8,  kVLFormatR16,
                                        kVLFormatRG16, kVLFormatR10p, kVLFormatRG10p};
  // An empty info means that the format can't be written. Four A8 pixels fill one RGBA8 pixel,
  // hence the 4, and one RGB8 pixel needs three R8 pixels, hence the 3. Formats with two planes
  // need both substitutes: YCC420f gives nothing in the last row, where R8 is taken but RG8 is
  // not.
  const struct {
    PixelFormat wanted;
    uint32_t features;
    bool direct;
    std::set<PixelFormat> taken;
    output_swizzle_info info;
  } cases[] = {
      {kVLFormatA8, 0, true, {kVLFormatRGBA8}, {kVLFormatRGBA8, kVLFormatNil, kSwizzle_combine_a, 4}},
      {kVLFormatRGB8, 1, true, {kVLFormatR8}, {kVLFormatR8, kVLFormatNil, kSwizzle_to_rgb_as_r, 1, 1, 3}},
      {kVLFormatRGB10, 3, true, {kVLFormatRGBA8}, {kVLFormatRGBA8, kVLFormatNil, kSwizzle_to_rgb10_as_rgba8}},
      {kVLFormatRGB10, 0, true, {kVLFormatRGBA8}, {}},
      {kVLFormatYCC420f, 7, false, planes, {kVLFormatR8, kVLFormatRG8, kSwizzle_combine_420, 2, 2, 2, 2}},
      {kVLFormatYCC422f, 7, false, planes, {kVLFormatR8, kVLFormatRG8, kSwizzle_combine_422, 2, 1, 2, 1}},
      {kVLFormatYCC420f, 36, false, planes, {}},
      {kVLFormatYCC420f, 36, true, planes, {kVLFormatR8, kVLFormatRG8, kSwizzle_swizzle_to_4XX}},
      {kVLFormatYCC420f10Packed, 36, true, planes, {}},
      {kVLFormatYCC444f10Packed, 36, true, planes, {kVLFormatR10p, kVLFormatRG10p, kSwizzle_swizzle_to_4XX}},
      {kVLFormatYCC420v10, 15, true, planes, {kVLFormatR16, kVLFormatRG16, kSwizzle_writeSIMD_420}},
      {kVLFormatYCC422v10, 7, true, planes, {kVLFormatR16, kVLFormatRG16, kSwizzle_writeTG_422}},
      {kVLFormatYCC444v10, 7, false, planes, {kVLFormatR16, kVLFormatRG16, kSwizzle_combine_444}},
      {kVLFormatYCC420f, 7, true, {kVLFormatR8}, {}},
  };
  for (auto& c : cases) {
    // Lives for one row, so each row sets its own value. It matters for YCC420f with features 36,
    // which can be written just when the setting is on.
    const SettingOverride direct("VL_ENABLE_WRITE_420", c.direct ? "1" : "0");
    const auto got = format_swizzle_for_output(c.wanted, c.features, takes(c.taken));
    // YCC420f stands in several rows, so the format alone wouldn't tell which one failed.
    SCOPED_TRACE(std::string(name_for_format(c.wanted)) + " with features " + std::to_string(c.features));
    EXPECT_EQ(got.format, c.info.format);
    EXPECT_EQ(got.format1, c.info.format1);
    EXPECT_EQ(got.kind, c.info.kind);
    EXPECT_EQ(got.xdiv, c.info.xdiv);
    EXPECT_EQ(got.ydiv, c.info.ydiv);
    EXPECT_EQ(got.xmul, c.info.xmul);
    EXPECT_EQ(got.ymul, c.info.ymul);
  }
}

TEST(Swizzle, SaysWhichKernelIsMissing) {
  // Has to exist before the calls, whose results are dropped because the messages are what counts
  // here.
  LogCapture log;
  format_swizzle_for_input(kVLFormatLA16, takes({kVLFormatBGRA8}));
  format_swizzle_for_output(kVLFormatI8, 0, takes({kVLFormatBGRA8}));
  EXPECT_TRUE(log.has(
      "Velorin needs a kSwizzleBGRAtoLLAA swizzler so that kPixelFormatLA16 can be read as kPixelFormatBGRA8.\n"));
  EXPECT_TRUE(log.has("Velorin needs a swizzler so that I8 can be written.\n"));
}
