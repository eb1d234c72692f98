// A processor that asks for frames of video gets Y'CbCr in two planes, on every backend.
#pragma once
#include <gtest/gtest.h>

#include <cstring>

#include "Plexa/Plexa.h"
#include "Velorin/Velorin.h"

// Returns the first three samples of a plane: ten bits each if they are packed, otherwise bytes.
inline std::array<int, 3> firstCodes(const Ref<Plexa>& surface, size_t plane, bool packed) {
  // Three samples fit in one word, as 3 × 10 = 30 bits or 3 × 8 = 24. The first is in the lowest
  // bits, so packed samples begin at bits 0, 10 and 20.
  uint32_t word = 0;
  std::memcpy(&word, PlexaGetBaseAddressOfPlane(surface, plane), sizeof word);
  const int bits = packed ? 10 : 8, mask = (1 << bits) - 1;
  return {int(word) & mask, int(word >> bits) & mask, int(word >> 2 * bits) & mask};
}

inline void expectVideoForProcessors(const Ref<VLContext>& context) {
  // The codes of pure red. In full-range bytes, luma is 0.299 × 255 ≈ 76. In ten bits of video
  // range it is 64 + 0.2126 × 876 ≈ 250, and the red difference is at its top, 512 + 448 = 960.
  const struct {
    VLFormat format;
    int luma, blue, red;
  } cases[] = {{kVLFormatYCC420f, 76, 85, 255}, {kVLFormatYCC420v10Packed, 250, 409, 960}};
  const auto image = VLImage::redImage()->imageByCroppingToRect({0, 0, 5, 3});
  for (const auto& c : cases) {
    SCOPED_TRACE(c.format);
    const bool packed = c.format == kVLFormatYCC420v10Packed;
    // The checks run inside the processor. Without this flag, a render that never calls it would
    // pass.
    bool called = false;
    const auto look = [&](const Ref<VLImageProcessorInput>& in, const Ref<VLImageProcessorOutput>& out) {
      called = true;
      const Ref<Plexa> surface = in->surface();
      PlexaLock(surface, kPlexaLockReadOnly);
      // The codes are copied out while the surface is locked, so the comparisons can follow the
      // unlock. Chroma alternates blue and red, hence indices 0 and 1 below.
      const auto luma = firstCodes(surface, 0, packed), chroma = firstCodes(surface, 1, packed);
      PlexaUnlock(surface, kPlexaLockReadOnly);
      for (const int y : luma) EXPECT_NEAR(y, c.luma, 1);
      EXPECT_NEAR(chroma[0], c.blue, 1);
      EXPECT_NEAR(chroma[1], c.red, 1);
      // The rendered picture is not compared; the processor just leaves defined bytes in its
      // output.
      std::memset(out->baseAddress(), 0, out->bytesPerRow() * size_t(out->region().height));
    };
    std::array<uint8_t, 5 * 3 * 4> pixels;
    context->render(
        image->imageWithExtent(image->extent(), "look", 0, c.format, kVLFormatBGRA8, nullptr, nullptr, look),
        pixels.data(), 5 * 4, image->extent(), kVLFormatRGBA8, nullptr);
    EXPECT_TRUE(called);
  }
}
