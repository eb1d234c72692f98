// Drawing of images into bitmaps.
#pragma once
#include "Lattix/Image.h"

// A bitmap to draw into. Its rectangles count from the bottom left corner, and images stand upright in them; the
// bitmap's first row is the topmost. One thread draws at a time.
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

// Over the caller's memory, which outlives the context, or over new memory, all 0, when `pixels` is null; row bytes of
// 0 then stand for rows without gaps. Nil for spaces that nothing can be converted into, and where the alpha is not
// premultiplied.
Ref<LXContext> LXBitmapContextCreate(void* pixels, const LXImageDescription&);
// Puts the image over what is there, scaled to the rectangle and converted to the context's colours, as far as it lies
// within the other rectangle. False, with nothing drawn, when the image's colours can't be converted or its pixels not
// be had.
bool LXContextDrawImage(const Ref<LXContext>&, const LXRect&, const Ref<LXImage>&,
                        const LXRect& within = LXRectInfinite);
// The bitmap as it is now.
Ref<LXImage> LXBitmapContextCreateImage(const Ref<LXContext>&);

// A drawing that is kept to be drawn again: a bitmap like that of the context it is made for, for a size in points,
// whose parts of pixels count as whole ones. Nil below half a pixel.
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
