/*
 * Checks the images made from surfaces: conversion of luma and chroma to RGB, the depth and range
 * of the results, and pixels shown without conversion. Most cases build a surface of one row from
 * literal bytes with surfaceOf, and pixelsOf then pulls the whole image through its data provider.
 * The last test instead inspects the image's properties and calls the provider directly.
 */
#include "surface/surface-image.h"

#include <gtest/gtest.h>

#include <cstring>

#include "Basework/Basework.h"
#include "Pixway/Half.h"
#include "surface/surface.h"

namespace {

// The vectors must fit their planes, as nothing here checks their size. A row alignment of 1
// leaves no padding after the pixels.
Ref<Plexa> surfaceOf(uint64_t width, uint32_t code, std::vector<uint8_t> first, std::vector<uint8_t> second = {},
                     uint64_t rowAlignment = 1) {
  const auto s = CreateSurface(width, 1, rowAlignment, code, false);
  std::memcpy(PlexaGetBaseAddress(s), first.data(), first.size());
  if (!second.empty()) std::memcpy(PlexaGetBaseAddressOfPlane(s, 1), second.data(), second.size());
  return s;
}

// Returns the pixels of an image that is made from the surface.
template <class T>
std::vector<T> pixelsOf(const Ref<Plexa>& surface) {
  const auto image = SurfaceCreateLXImage(surface, nullptr);
  const auto data = LXDataProviderCopyData(LXImageGetDataProvider(image));
  std::vector<T> pixels(data->length() / sizeof(T));
  std::memcpy(pixels.data(), data->bytes(), pixels.size() * sizeof(T));
  return pixels;
}

}  // namespace

TEST(SurfaceImage, ConvertsToRGB) {
  using Bytes = std::vector<uint8_t>;
  // Video range maps luma 16 to 0 and 235 to 255. In 'x422' the bytes 0xC0, 0xEA are 939 << 6, one
  // step below white at 940, so 875 / 876 * 255 gives about 254.7. In 'y408' alpha comes first in
  // memory but last in the result.
  const struct {
    Ref<Plexa> surface;
    Bytes expected;
  } cases[] = {
      {surfaceOf(2, '420v', {16, 235}, {128, 128}), {0, 0, 0, 255, 255, 255, 255, 255}},
      {surfaceOf(2, '444f', {76, 150}, {85, 255, 44, 21}), {254, 0, 0, 255, 0, 255, 1, 255}},  // red and green
      {surfaceOf(2, 'x422', {0, 16, 0xC0, 0xEA}, {0, 0x80, 0, 0x80}), {0, 0, 0, 255, 254, 254, 254, 255}},
      {surfaceOf(3, '2vuy', {128, 16, 128, 235, 128, 16}), {0, 0, 0, 255, 255, 255, 255, 255, 0, 0, 0, 255}},
      {surfaceOf(1, 'yuvs', {81, 90, 0, 240}, {}, 4), {254, 0, 0, 255}},  // red, by a Cr beyond the last pixel
      {surfaceOf(2, 'yuvf', {0, 128, 255, 128}), {0, 0, 0, 255, 255, 255, 255, 255}},
      {surfaceOf(1, 'y408', {51, 235, 128, 128}), {255, 255, 255, 51}},
      {surfaceOf(1, '2C08', {3, 4}), {3, 4, 0, 255}},
      {surfaceOf(1, 'A008', {9}), {0, 0, 0, 9}},
  };
  for (auto& c : cases) {
    const auto pixels = pixelsOf<uint8_t>(c.surface);
    ASSERT_EQ(pixels.size(), c.expected.size()) << PlexaGetPixelFormat(c.surface);
    // A difference of one leaves room for rounding in the conversion.
    for (size_t i = 0; i < pixels.size(); i++)
      EXPECT_NEAR(pixels[i], c.expected[i], 1) << PlexaGetPixelFormat(c.surface) << " at " << i;
  }
}

TEST(SurfaceImage, KeepsDepthAndRange) {
  const auto h = PixwayHalfFromFloat;
  // Ten-bit values with 384 as zero and 510 steps up to one: (894 - 384) / 510 is 1, and (510 -
  // 384) / 510 is 126 / 510. The bytes form 0x37E601FE, with red in the highest of the three
  // fields.
  const std::vector<uint16_t> wide{h(1), h(0), h(126 / 510.f), h(1)};  // 894, 384, 510
  EXPECT_EQ(pixelsOf<uint16_t>(surfaceOf(1, 'w30r', {0xFE, 0x01, 0xE6, 0x37})), wide);
  // Bytes 1, 2 form 0x201. The missing blue becomes 0 and the missing alpha the full 65535.
  EXPECT_EQ(pixelsOf<uint16_t>(surfaceOf(1, '2C16', {1, 2, 3, 4})), (std::vector<uint16_t>{0x201, 0x403, 0, 65535}));
  EXPECT_EQ(pixelsOf<uint16_t>(surfaceOf(1, 'l10r', {0, 0, 0, 0xC0}))[3], h(1));
  // Values are scaled from their range to 0 to 1. A constant value has no range, and must still be valid.
  EXPECT_EQ(pixelsOf<uint16_t>(surfaceOf(2, '1C0h', {0, 0, 0, 0}))[2], h(0.3936f));
  // The values are 0x7E00, a NaN, and 0x3C00, which is 1. The NaN must give the same finite result
  // as a constant row.
  EXPECT_EQ(pixelsOf<uint16_t>(surfaceOf(2, '1C0h', {0, 0x7E, 0, 0x3C}))[2], h(0.3936f));  // NaN
}

TEST(SurfaceImage, ShowsPixelsInPlaceWhereItCan) {
  const auto p3 = LXColorSpaceCreateWithName(kLXColorSpaceDisplayP3);
  const auto surface = surfaceOf(1, 'BGRA', {1, 2, 3, 4});
  // With this value set, the fourth byte is skipped instead of being read as alpha.
  PlexaSetValue(surface, kPlexaAlphaIsOpaque, true);
  const auto image = SurfaceCreateLXImage(surface, p3);
  EXPECT_EQ(LXImageGetColorSpace(image), p3);
  EXPECT_EQ(image->alphaInfo(), kLXImageAlphaNoneSkipFirst);
  EXPECT_FALSE(SurfaceCreateLXImage(CreateSurface(1, 1, 0, '1c10', true), nullptr));
  EXPECT_FALSE(SurfaceCreateLXImage(nullptr, nullptr));
  uint8_t bytes[8];
  const auto pairs = SurfaceCreateLXImage(surfaceOf(2, 'yuvs', {16, 128, 16, 128}), nullptr);
  // The converted pixels have four bytes. A read from byte 2, inside a pixel, yields nothing,
  // while one from byte 4 gets the second pixel.
  EXPECT_EQ(LXImageGetDataProvider(pairs)->callbacks().getBytesAtPosition(bytes, 2, 4), 0u);
  EXPECT_EQ(LXImageGetDataProvider(pairs)->callbacks().getBytesAtPosition(bytes, 4, 4), 4u);
}
