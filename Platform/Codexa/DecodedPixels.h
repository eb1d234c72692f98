// Memory for the pixels of a file, and the image over it. Internal to Codexa.
#pragma once
#include "Codexa/PixelKind.h"
#include "Lattix/Image.h"
#include "Plexa/Plexa.h"

// Makes an image whose pixels the callbacks provide. A colour space that doesn't fit the pixels, such as RGB for gray
// ones, is replaced by the default one.
Ref<LXImage> LXImageWithPixels(size_t width, size_t height, const LXPixelKind&, const Ref<LXColorSpace>&,
                               LXImageProviderCallbacks);

class LXDecodedPixels {
 public:
  // Reserves address space; memory pages are only used once rows are written. Converts to
  // false if there isn't enough memory.
  LXDecodedPixels(size_t width, size_t height, const LXPixelKind&);
  explicit operator bool() const { return base_; }
  size_t width() const { return width_; }
  size_t height() const { return height_; }
  const LXPixelKind& kind() const { return kind_; }
  size_t rowBytes() const { return rowBytes_; }
  uint8_t* row(size_t y) const { return base_ + y * rowBytes_; }

  void makeOpaque() const;  // sets alpha, or the unused fourth component, to its largest value
  void fillUnused() const;  // sets only an unused fourth component
  // Replaces infinity in float pixels by 65504, the largest half float, and NaN by 0. Files have infinity where a value
  // was too large for a half float, and NaN where a calculation failed. Matrices and blurs would spread both, and an
  // opaque layer on top wouldn't hide them.
  void makeFinite() const;

  Ref<LXImage> image(const Ref<LXColorSpace>&) const;  // don't write pixels after this

 private:
  size_t width_, height_, rowBytes_ = 0;
  LXPixelKind kind_;
  uint8_t* base_ = nullptr;
  Ref<Plexa> surface_;  // nil for sizes that surfaces can't have
  Ref<BWData> data_;
};

// The colour space of files that don't name one: sRGB, or gray with a similar curve.
Ref<LXColorSpace> LXUntaggedColorSpace(bool gray);
// Reduces the upper left `part` of the image to `width` × `height` pixels, each the average of those that it covers.
// The image must be plain (see LXPlainImage) and at least as large as the result.
Ref<LXImage> LXImageCreateReduced(const Ref<LXImage>&, LXSize part, size_t width, size_t height);
// Reduces the upper left `width` × `height` pixels of the image: each new pixel is the average of `step` × `step` old
// ones. These squares are counted from the lower left corner; at the top and right edges they may be incomplete.
Ref<LXImage> LXImageCreateSubsampled(const Ref<LXImage>&, double step, double width, double height);
// Whether LXImageCreateWithReducedLight can reduce such an image: an opaque one with integer components.
bool LXCanReduceLight(const LXPixelKind&, const Ref<LXColorSpace>&);
// Reduces an image by averaging linear light over each square, as a render does. Beyond the image its edge pixels are
// repeated. The result has 16 bits per component.
Ref<LXImage> LXImageCreateWithReducedLight(const Ref<LXImage>&, const LXImageSquares&);
