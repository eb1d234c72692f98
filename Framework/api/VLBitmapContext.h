#pragma once
#include "Velorin/VLContext.h"

// A context that draws into one bitmap of the client's, whose pixels lie where the bounds say.
class VLBitmapContext : public VLContext {
  BW_CLASS(VLBitmapContext)
  VLBitmapContext() = default;
  static Ref<VLBitmapContext> context() { return contextWithOptions(nullptr); }  // without a bitmap so far
  static Ref<VLBitmapContext> contextWithOptions(const Ref<BWDictionary>&);
  // Nil, with a message in the log, when the bitmap won't do.
  static Ref<VLBitmapContext> contextWithBitmap(void*, ptrdiff_t rowBytes, const LXRect& bounds, VLFormat,
                                                const Ref<BWDictionary>& options = nullptr);
  // Another bitmap, or none. False when it won't do; there is none then.
  bool setBitmap(void*, ptrdiff_t rowBytes, const LXRect& bounds, VLFormat);
  LXRect bounds() const override;
  // Everything in the bitmap that the image doesn't cover becomes clear, also when it covers nothing. The rectangles
  // say where the image goes and how large it gets, not how much of it: to draw a part alone, crop it.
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
