// An image of the 2-D graphics layer as an application requests it, and the three ways to make one.
#pragma once
#include <algorithm>
#include <cmath>

#include "Lattix/Image.h"
#include "Velorin/VLContext.h"
#include "Velorin/VLRenderDestination.h"
#include "format/pixel-format.h"

struct RequestedPicture {
  Ref<VLContext> context;
  Ref<VLImage> mirrored;  // the image upside down within the rectangle, so that rows count from the top
  LXRect rect;
  VL::PixelFormat format = VL::kVLFormatNil;
  Ref<LXColorSpace> space;  // nil for values as they are
  VLRenderDestination::AlphaMode alpha = VLRenderDestination::NoAlpha;
  VLContext::RenderCallback callback;

  static size_t pixels(double length) {
    constexpr double kMost = 0x1p62;
    return static_cast<size_t>(std::min(std::ceil(length), kMost));
  }
  size_t width() const { return pixels(rect.width); }
  size_t height() const { return pixels(rect.height); }
  Ref<LXColorSpace> taggedSpace() const;  // images of that layer always have one
  // The peak brightness of the pixels, relative to white; 0 if unknown.
  float headroom(const Ref<LXImage>& finished = nullptr) const;

  // Renders a part of the mirrored image into a transparent destination, waits for it, and calls the callback.
  bool render(const LXRect& part, const Ref<VLRenderDestination>&) const;
  // The same into memory, in several pieces where the context renders none so large.
  bool render(const LXRect& part, void* memory, size_t rowBytes) const;
};

// Each is nil when it fails.
Ref<LXImage> renderedNow(const RequestedPicture&);
// Rendered piece by piece, by a context of its own, whenever its pixels are asked for.
Ref<LXImage> renderedOnDemand(RequestedPicture);
// Without a render: if the image only crops its source, and has as many bits, it uses the source's pixels.
Ref<LXImage> unchangedSource(const RequestedPicture&);
