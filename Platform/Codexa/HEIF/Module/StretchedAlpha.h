// libheif ignores an alpha channel whose size differs from the image's. This class scales it to the image.
#pragma once
#include "Context.h"

Handle alphaOfAnotherSize(const heif_image_handle*);  // null if there is no such alpha channel

class StretchedAlpha {
 public:
  StretchedAlpha(const heif_image_handle*, int width, int height, const codexa::HEIFCrop&,
                 const heif_decoding_options&);
  bool isDamaged() const { return isDamaged_; }
  // Writes alpha into a decoded row, if the image has an alpha channel of another size.
  void fill(int y, uint8_t* row, const LXPixelKind&) const;

 private:
  double at(int x, int y) const;

  int width_, height_;
  codexa::HEIFCrop::Area area_{};
  bool isDamaged_ = false;
  Image alpha_;
  const uint8_t* plane_ = nullptr;
  int stride_ = 0, alphaWidth_ = 0, alphaHeight_ = 0, bits_ = 8;
};
