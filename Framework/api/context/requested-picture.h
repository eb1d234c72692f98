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
  Ref<LXColorSpace> space;  // nil if values aren't converted
  VLRenderDestination::AlphaMode alpha = VLRenderDestination::NoAlpha;
  VLContext::RenderCallback callback;

  static size_t pixels(double length) {
    constexpr double kMost = 0x1p62;
    return static_cast<size_t>(std::min(std::ceil(length), kMost));
  }
  size_t width() const { return pixels(rect.width); }
  size_t height() const { return pixels(rect.height); }
  Ref<LXColorSpace> taggedSpace() const;  // the colour space of the result, which always has one
  // The peak brightness of the pixels, relative to white; 0 if unknown.
  float headroom(const Ref<LXImage>& finished = nullptr) const;

  // Renders a part of the mirrored image into a transparent destination, waits for it, and calls the callback.
  bool render(const LXRect& part, const Ref<VLRenderDestination>&) const;
  // Renders into memory, in several pieces if the part is too large for one render.
  bool render(const LXRect& part, void* memory, size_t rowBytes) const;
};

// Renders the image now. Nil if that fails.
Ref<LXImage> renderedNow(const RequestedPicture&);
// Returns an image that a context of its own renders piece by piece, whenever pixels are asked for. Nil if that fails.
Ref<LXImage> renderedOnDemand(RequestedPicture);
// Returns an image with the source's own pixels, if the requested one only crops its source and has as many bits.
// Otherwise nil.
Ref<LXImage> unchangedSource(const RequestedPicture&);
