// Draws images into bitmaps.
#pragma once
#include "Lattix/Image.h"

// A bitmap to draw into. Rectangles have their origin at the bottom left corner, and images are drawn upright in them;
// the bitmap's first row is at the top. Use a context on one thread at a time.
class LXContext : public BWObject {
  BW_CLASS(LXContext)
  LXContext() = default;
  size_t width() const { return d_.width; }
  size_t height() const { return d_.height; }
  const LXImageDescription& details() const { return d_; }
  uint8_t* data() const { return pixels_; }

 private:
  friend Ref<LXContext> LXBitmapContextCreate(void*, const LXImageDescription&);
  LXImageDescription d_;
  uint8_t* pixels_ = nullptr;
  Ref<BWData> own_;
};

// Uses the caller's memory, which must outlive the context, or allocates zeroed memory if `pixels` is null; then
// bytesPerRow may be 0 for rows without padding. Nil for colour spaces into which nothing can be converted, and for
// unpremultiplied alpha.
Ref<LXContext> LXBitmapContextCreate(void* pixels, const LXImageDescription&);
// Composites the image over the bitmap, scaled to the rectangle, converted to the context's colour space and clipped to
// `within`. False, with nothing drawn, if the image's colours can't be converted or its pixels aren't available.
bool LXContextDrawImage(const Ref<LXContext>&, const LXRect&, const Ref<LXImage>&,
                        const LXRect& within = LXRectInfinite);
// A copy of the bitmap.
Ref<LXImage> LXBitmapContextCreateImage(const Ref<LXContext>&);

// An off-screen bitmap in the format of another context. The size is in points, and is rounded up to whole pixels. Nil
// below half a pixel.
class LXLayer : public BWObject {
  BW_CLASS(LXLayer)
  LXLayer() = default;
  LXLayer(LXSize size, Ref<LXContext> context) : size_(size), context_(std::move(context)) {}
  LXSize size() const { return size_; }
  const Ref<LXContext>& context() const { return context_; }

 private:
  LXSize size_;
  Ref<LXContext> context_;
};
Ref<LXLayer> LXLayerCreateWithContext(const Ref<LXContext>&, LXSize);
Ref<LXContext> LXLayerGetContext(const Ref<LXLayer>&);
