// Every backend must read and write the values of video frames exactly, in every bit depth.
#include <gtest/gtest.h>

#include <cmath>

#include "Velorin/Velorin.h"
#include "support/log-capture.h"

namespace {

// The parameter is a name for the test and the options for its context. The options alone decide
// the backend, and null leaves the choice to the library.
struct FrameCodes : testing::TestWithParam<std::pair<const char*, Ref<BWDictionary>>> {};
INSTANTIATE_TEST_SUITE_P(, FrameCodes,
                         testing::Values(std::pair{"device", Ref<BWDictionary>()},
                                         std::pair{"software", Ref<BWDictionary>({{kVLContextUseSoftwareRenderer, 2}})},
                                         std::pair{"opencl",
                                                   Ref<BWDictionary>({{kVLContextUseSoftwareRenderer, true}})},
                                         std::pair{"opengl", Ref<BWDictionary>({{kVLContextUseQuarnRenderer, false}})}),
                         [](const auto& info) { return info.param.first; });

TEST_P(FrameCodes, AreExactWhenWrittenAndReadBack) {
  const auto context = VLContext::contextWithOptions(GetParam().second);
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  // A gray of 0 is stored as the code for black, and a gray of 1 as black plus range. For 'x420'
  // these are 64 and 64 + 876 = 940, while the formats with black at 0 use every code.
  const struct {
    uint32_t format;
    int bits, black, range;
  } cases[] = {{'x420', 10, 64, 876}, {'xf20', 10, 0, 1023}, {'tv20', 12, 256, 3504}, {'tf44', 12, 0, 4095}};
  for (const auto& c : cases) {
    // One column for each code, so 'x420' takes 877. There are two rows because its chroma is
    // shared by two.
    const size_t width = size_t(c.range) + 1;
    std::vector<float> grays(width * 2 * 4, 1), read(grays.size());
    // Element i belongs to pixel i / 4, and the remainder by the width is its column, so both rows
    // are alike. Column 438 of 'x420' gets 438 / 876 = 0.5. Every fourth element is alpha and
    // keeps the 1 it was filled with.
    for (size_t i = 0; i < grays.size(); i++)
      if (i % 4 != 3) grays[i] = float(i / 4 % width) / float(c.range);
    const auto ramp = VLImage::imageWithBitmapData(BWData::withBytes(grays.data(), grays.size() * 4), width * 16,
                                                   {double(width), 2}, kVLFormatRGBAf, sRGB);
    const auto frame = DQPixelBufferCreate(width, 2, c.format);
    // The frame has the same primaries and curve as the ramp, so the grays need no conversion that
    // could round them.
    frame->setAttachment(kDQImageBufferColorPrimariesKey, kDQImageBufferColorPrimaries_ITU_R_709_2);
    frame->setAttachment(kDQImageBufferTransferFunctionKey, kDQImageBufferTransferFunction_sRGB);
    context->render(ramp, frame);

    size_t wrong = 0;
    PlexaLock(frame->plexa(), kPlexaLockReadOnly);
    const auto* luma = static_cast<const uint16_t*>(PlexaGetBaseAddressOfPlane(frame->plexa(), 0));
    const auto* chroma = static_cast<const uint16_t*>(PlexaGetBaseAddressOfPlane(frame->plexa(), 1));
    // The codes sit in the high bits of 16. Black in 'x420' is 64 << 6 = 4096, and in 12 bits the
    // shift is 4.
    for (size_t x = 0; x < width; x++) wrong += luma[x] != (x + size_t(c.black)) << (16 - c.bits);
    // Gray has neutral chroma, the middle of the range: 512 << 6 and 2048 << 4 are both 0x8000.
    for (size_t x = 0; x < width; x++) wrong += chroma[x] != 0x8000;
    PlexaUnlock(frame->plexa(), kPlexaLockReadOnly);
    EXPECT_EQ(wrong, 0u) << c.bits << " bits up to " << c.range;

    // Without a colour space the values come back as stored, to be compared with the ramp
    // directly.
    context->render(VLImage::imageWithDQPixelBuffer(frame, {{kVLImageColorSpace, BWNull::null()}}), read.data(),
                    ptrdiff_t(width) * 16, {0, 0, double(width), 2}, kVLFormatRGBAf, nullptr);
    float farthest = 0;
    for (size_t i = 0; i < read.size(); i++) farthest = std::max(farthest, std::fabs(read[i] - grays[i]));
    // One code in 12 bits is about 2.4e-4, so this leaves room for errors of float arithmetic
    // only, not for a wrong scale or offset.
    EXPECT_LT(farthest, 2e-6f) << c.bits << " bits up to " << c.range;
  }
}

// In Y'CbCr, zeroes would be green.
TEST_P(FrameCodes, TransparentPixelsAreBlack) {
  const auto frame = DQPixelBufferCreate(4, 4, 'y408');
  VLContext::contextWithOptions(GetParam().second)
      ->render(VLImage::clearImage()->imageByCroppingToRect({0, 0, 4, 4}), frame);
  PlexaLock(frame->plexa(), kPlexaLockReadOnly);
  const auto* codes = static_cast<const uint8_t*>(PlexaGetBaseAddress(frame->plexa()));
  // The order is alpha, Y', Cb, Cr. Black is 16 in video range, and 128 is neutral chroma.
  EXPECT_EQ(std::vector<uint8_t>(codes, codes + 4), (std::vector<uint8_t>{0, 16, 128, 128}));
  PlexaUnlock(frame->plexa(), kPlexaLockReadOnly);
}

// A red four times as bright as white has more chroma than a frame can store. It must be clamped before it is averaged
// with the gray pixel's.
TEST_P(FrameCodes, AreClampedBeforePixelsShareThem) {
  const float colors[] = {4, 0, 0, 1, 0.5, 0.5, 0.5, 1};
  const auto pair = VLImage::imageWithBitmapData(BWData::withBytes(colors, sizeof colors), sizeof colors, {2, 1},
                                                 kVLFormatRGBAf, LXColorSpaceCreateWithName(kLXColorSpaceExtendedSRGB));
  const auto frame = DQPixelBufferCreate(2, 1, '422v');
  const auto to = VLRenderDestination::withPixelBuffer(frame);
  // The destination is told not to clamp, so the limit has to come from the conversion to chroma.
  to->setClamped(false);
  EXPECT_TRUE(VLContext::contextWithOptions(GetParam().second)->startTaskToRender(pair, to)->waitUntilCompleted());
  PlexaLock(frame->plexa(), kPlexaLockReadOnly);
  // Byte 1 is the Cr that both pixels share. Red clamped to 255 and the neutral 128 average to
  // 191. Averaged before the clamp, the excess of the red would raise it.
  EXPECT_NEAR(static_cast<const uint8_t*>(PlexaGetBaseAddressOfPlane(frame->plexa(), 1))[1], (255 + 128) / 2, 1);
  PlexaUnlock(frame->plexa(), kPlexaLockReadOnly);
}

// Some backends have no such textures, and write them as bitmaps.
TEST_P(FrameCodes, OfThreeChannelsAreWrittenWithoutAComplaint) {
  const auto frame = DQPixelBufferCreate(4, 4, 'l48r');
  // Captures errors only, so lesser messages don't fail the test.
  const LogCapture log(BWLog::Error);
  VLContext::contextWithOptions(GetParam().second)
      ->render(VLImage::redImage()->imageByCroppingToRect({0, 0, 4, 4}), frame);
  EXPECT_EQ(log.text(), "");
  PlexaLock(frame->plexa(), kPlexaLockReadOnly);
  const auto* codes = static_cast<const uint16_t*>(PlexaGetBaseAddress(frame->plexa()));
  // Red comes first, at the full 16 bits, and there is no alpha.
  EXPECT_EQ(std::vector<uint16_t>(codes, codes + 3), (std::vector<uint16_t>{65535, 0, 0}));
  PlexaUnlock(frame->plexa(), kPlexaLockReadOnly);
}

}  // namespace
