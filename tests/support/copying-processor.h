// A processor that copies its input.
#pragma once
#include <gtest/gtest.h>

#include <cstring>

#include "Velorin/Velorin.h"

// Copies the output's region row by row out of an input that may be larger, with separate strides
// because the two buffers' rows may differ in length.
inline void copyPixels(const Ref<VLImageProcessorInput>& in, const Ref<VLImageProcessorOutput>& out) {
  const LXRect from = in->region(), to = out->region();
  // A failed assertion returns here, before an output outside the input could make the offsets
  // below negative and wrap as size_t.
  ASSERT_TRUE(in->baseAddress() && LXRectContainsRect(from, to)) << in->description() << out->description();
  constexpr size_t kPixel = 4 * sizeof(float);
  // Rows run from the top down in memory while y points up, so the top edges are compared: an
  // input up to y = 10 and an output up to 6 skip 4 rows.
  const auto above = static_cast<size_t>(LXRectGetMaxY(from) - LXRectGetMaxY(to));
  const auto* first = static_cast<const uint8_t*>(in->baseAddress()) + static_cast<size_t>(to.x - from.x) * kPixel;
  for (size_t y = 0; y < static_cast<size_t>(to.height); ++y)
    std::memcpy(static_cast<uint8_t*>(out->baseAddress()) + y * out->bytesPerRow(),
                first + (above + y) * in->bytesPerRow(), static_cast<size_t>(to.width) * kPixel);
}

inline Ref<VLImage> copiedByProcessor(const Ref<VLImage>& image) {
  // Both formats must stay RGBAf, since copyPixels assumes 16 bytes per pixel.
  return image->imageWithExtent(image->extent(), "copy", 1, kVLFormatRGBAf, kVLFormatRGBAf, nullptr, nullptr,
                                copyPixels);
}
