// An image whose pixels tell their positions, from memory, on demand and in files.
#pragma once
#include <gtest/gtest.h>

#include "Codexa/ImageDestination.h"
#include "Dequel/PixelBuffer.h"
#include "support/graphs.h"
#include "support/pixels.h"

// Makes one small test picture whose red is ten times the column and whose green is ten times the
// row from the top, and checks that it survives a way through the library. bytes() supplies the
// pixels, picture() and pictureOnDemand() wrap them as images, file() encodes them, and
// expectPicture() renders a result and compares it with the same rule. A flipped, shifted or
// cropped result thus shows at once. The remaining helpers make one-row pixel buffers and read
// single values through the shared context.
inline const Ref<VLContext>& context() {
  static const Ref<VLContext> c = VLContext::context();
  return c;
}
inline Ref<LXColorSpace> sRGB() { return LXColorSpaceCreateWithName(kLXColorSpaceSRGB); }
inline std::string recipe(const Ref<VLImage>& i) { return i ? VL::in_words(i->_internalRepresentation()) : "nil"; }

// 8-bit pixels that tell their column in red and their row from the top in green.
inline Ref<BWData> bytes(size_t width, size_t height) {
  uint8_t* b;
  const auto data = BWData::withLength(width * height * 4, &b);
  for (size_t y = 0; y < height; ++y)
    for (size_t x = 0; x < width; ++x) {
      // Columns and rows up to 25 fit into a byte. In the usual picture the largest values are 110
      // and 70.
      const uint8_t c[] = {static_cast<uint8_t>(10 * x), static_cast<uint8_t>(10 * y), 100, 255};
      std::copy_n(c, 4, b + 4 * (y * width + x));
    }
  return data;
}
inline constexpr size_t kWidth = 12, kHeight = 8;
inline LXImageDescription description() {
  return {.width = kWidth,
          .height = kHeight,
          .bytesPerRow = kWidth * 4,
          .colorSpace = sRGB(),
          .bitmapInfo = kLXImageAlphaPremultipliedLast};
}
// A caller may change the description, but the bytes stay 12 x 8 pixels of four bytes.
inline Ref<LXImage> picture(LXImageDescription d = description()) {
  return LXImageCreate(d, LXDataProviderCreateWithData(bytes(kWidth, kHeight)));
}
inline Ref<LXImage> pictureOnDemand() {
  const auto pixels = bytes(kWidth, kHeight);
  return LXImageCreateWithImageProvider(LXImageProviderCreate(
      {kWidth, kHeight}, LXImageComponentType::Integer8, sRGB(),
      {.copyImageBlockSet =
           [pixels](LXImageProvider&, const LXRect& r, const Ref<BWDictionary>&) {
             // The offset of the block's first pixel: for x = 2 and y = 3 it is 4 * (3 * 12 + 2) =
             // 152. The block points into the full picture, hence the full row length, and the
             // captured pixels keep that memory alive.
             const size_t at = 4 * (static_cast<size_t>(r.y) * kWidth + static_cast<size_t>(r.x));
             return make<LXImageBlockSet>(
                 r, std::vector{make<LXImageBlock>(r, pixels->bytes() + at, kWidth * 4, [pixels] {})});
           }},
      {{kLXImageProviderAlphaIsPremultiplied, true}}));
}

// A failed ASSERT leaves just this function, so the calling test goes on.
inline void expectPicture(const Ref<VLImage>& image, const char* what) {
  ASSERT_TRUE(image) << what;
  ASSERT_EQ(image->extent(), (LXRect{0, 0, kWidth, kHeight})) << what;
  const Pixels p = Pixels(kWidth, kHeight, kVLFormatRGBA8).render(context(), image, {}, sRGB());
  for (size_t y = 0; y < kHeight; ++y)
    for (size_t x = 0; x < kWidth; ++x) {
      const uint8_t* c = p.at<uint8_t>(x, y);
      ASSERT_NEAR(c[0], 10.0 * static_cast<double>(x), 1) << what << " " << x << " " << y;
      ASSERT_NEAR(c[1], 10.0 * static_cast<double>(y), 1) << what << " " << x << " " << y;
    }
}

inline Ref<BWData> file(const char* type, const Ref<BWDictionary>& properties = nullptr,
                        const char* auxiliary = nullptr, const Ref<BWDictionary>& info = nullptr) {
  const auto destination = LXImageDestinationCreate(type);
  LXImageDestinationAddImage(destination, picture(), properties);
  if (auxiliary) LXImageDestinationAddAuxiliaryDataInfo(destination, auxiliary, info);
  return LXImageDestinationFinalize(destination);
}

// One row with one value per pixel. Any format but 'L008' is written as floats, so it must have a
// single 32-bit float per pixel. The base address is used between lock and unlock.
inline Ref<DQPixelBuffer> buffer(uint32_t format, const std::vector<float>& values) {
  const auto b = DQPixelBufferCreate(values.size(), 1, format);
  PlexaLock(b->plexa(), 0);
  for (size_t i = 0; i < values.size(); ++i) {
    if (format == 'L008')
      static_cast<uint8_t*>(PlexaGetBaseAddress(b->plexa()))[i] = static_cast<uint8_t>(values[i]);
    else
      static_cast<float*>(PlexaGetBaseAddress(b->plexa()))[i] = values[i];
  }
  PlexaUnlock(b->plexa(), 0);
  return b;
}
inline float firstValue(const Ref<VLImage>& image, size_t x = 0) {
  return Pixels(x + 1, 1, kVLFormatRGBAf).render(context(), image).at<float>(x, 0)[0];
}
