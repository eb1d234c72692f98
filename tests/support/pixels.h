// Pixel memory in any format. A function can compute its pixels, or a context can render into it.
#pragma once
#include <array>
#include <functional>
#include <vector>

#include "Velorin/VLContext.h"
#include "format/pixel-format.h"

using RGBA = std::array<double, 4>;

struct Pixels {
  size_t width, height, rowBytes;
  VLFormat format;
  std::vector<uint8_t> bytes;

  static constexpr uint8_t kUntouched = 0xab;
  Pixels(size_t w, size_t h, VLFormat f, size_t extra = 0)
      : width(w),
        height(h),
        rowBytes((VL::format_bytes_per_row(static_cast<VL::PixelFormat>(f), w) + 15) / 16 * 16 + extra),
        format(f),
        bytes(rowBytes * h, kUntouched) {}

  template <class T>
  T* row(size_t y) {
    return reinterpret_cast<T*>(bytes.data() + y * rowBytes);
  }
  // Rows count from the top.
  template <class T>
  const T* at(size_t x, size_t y, size_t channels = 4) const {
    return reinterpret_cast<const T*>(bytes.data() + y * rowBytes) + x * channels;
  }
  Ref<VLImage> image(const Ref<BWDictionary>& options = nullptr) const {
    return VLImage::imageWithBitmapData(BWData::withBytes(bytes.data(), bytes.size()), rowBytes,
                                        {static_cast<double>(width), static_cast<double>(height)}, format, options);
  }
  // Renders the rectangle that begins at the point and is as large as the memory.
  Pixels& render(const Ref<VLContext>& context, const Ref<VLImage>& image, LXPoint origin = {},
                 const Ref<LXColorSpace>& space = nullptr) {
    context->render(image, bytes.data(), static_cast<ptrdiff_t>(rowBytes),
                    {origin.x, origin.y, static_cast<double>(width), static_cast<double>(height)}, format, space);
    return *this;
  }
};

// Returns float pixels that `f` computes from the column and the row. Rows count from the top.
inline Pixels floatPixels(size_t w, size_t h, const std::function<RGBA(size_t x, size_t y)>& f) {
  Pixels p(w, h, kVLFormatRGBAf);
  for (size_t y = 0; y < h; ++y)
    for (size_t x = 0; x < w; ++x) {
      const RGBA c = f(x, y);
      for (size_t i = 0; i < 4; ++i) p.row<float>(y)[4 * x + i] = static_cast<float>(c[i]);
    }
  return p;
}
