// Contexts and pixels for the tests of this folder.
#pragma once
#include <Velorin/Velorin.h>
#include <gtest/gtest.h>

inline Ref<LXColorSpace> sRGB() { return LXColorSpaceCreateWithName(kLXColorSpaceSRGB); }

// The context that applications get, and the software renderer.
inline const std::array<Ref<VLContext>, 2>& contexts() {
  static const std::array all{VLContext::context(), VLContext::contextWithOptions({{"software_renderer", 2}})};
  return all;
}

// Premultiplied sRGB, the top row first.
using Pixel = std::array<uint8_t, 4>;
inline std::vector<Pixel> pixelsOf(const Ref<VLImage>& image, const LXRect& rect,
                                   const Ref<VLContext>& context = contexts()[0]) {
  std::vector<Pixel> pixels(static_cast<size_t>(rect.width * rect.height));
  context->render(image, pixels.data(), static_cast<ptrdiff_t>(rect.width) * 4, rect, kVLFormatRGBA8, sRGB());
  return pixels;
}
inline Pixel pixelAt(const Ref<VLImage>& image, double x, double y) { return pixelsOf(image, {x, y, 1, 1})[0]; }

inline int distance(const Pixel& a, const Pixel& b) {
  int most = 0;
  for (size_t i = 0; i < 4; i++) most = std::max(most, std::abs(a[i] - b[i]));
  return most;
}
