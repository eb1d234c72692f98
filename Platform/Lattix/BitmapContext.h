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
// Puts the image over what is there, scaled to the rectangle and converted to the context's colours. False, with
// nothing drawn, when the image's colours can't be converted or its pixels not be had.
bool LXContextDrawImage(const Ref<LXContext>&, const LXRect&, const Ref<LXImage>&);
// The bitmap as it is now.
Ref<LXImage> LXBitmapContextCreateImage(const Ref<LXContext>&);
