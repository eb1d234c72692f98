#pragma once
#include "Velorin/VLContext.h"

// A context that draws into one bitmap of yours. The bounds say which pixels of the drawing it holds.
class VLBitmapContext : public VLContext {
  BW_CLASS(VLBitmapContext)
  VLBitmapContext() = default;
  static Ref<VLBitmapContext> context() { return contextWithOptions(nullptr); }  // the new context has no bitmap yet
  static Ref<VLBitmapContext> contextWithOptions(const Ref<BWDictionary>&);
  // Nil, with a message in the log, if the bitmap isn't supported.
  static Ref<VLBitmapContext> contextWithBitmap(void*, ptrdiff_t rowBytes, const LXRect& bounds, VLFormat,
                                                const Ref<BWDictionary>& options = nullptr);
  // Changes the bitmap, or removes it. Returns false if the new one isn't supported; the context has none then.
  bool setBitmap(void*, ptrdiff_t rowBytes, const LXRect& bounds, VLFormat);
  LXRect bounds() const override;
  // Pixels that the image doesn't cover become transparent, even if it covers none. The rectangles only give the
  // position and the scale: to draw a part of the image, crop it.
  void drawImage(const Ref<VLImage>&, const LXRect& inRect, const LXRect& fromRect) override;
  using VLContext::drawImage;

 private:
  using VLContext::VLContext;
  template <class T, class... A>
  friend Ref<T> make(A&&...);
  void* bitmap_ = nullptr;
  ptrdiff_t rowBytes_ = 0;
  LXRect bounds_;
  VL::PixelFormat format_{};
};
