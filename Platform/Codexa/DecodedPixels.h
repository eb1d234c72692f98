// Memory for the pixels of a file, and the image over it. For this layer.
#pragma once
#include "Codexa/PixelKind.h"
#include "Lattix/Image.h"
#include "Plexa/Plexa.h"

// An image of such pixels. Clients get the memory itself, as a block or as a surface. A space of another model than the
// pixels' is replaced by a plain one.
Ref<LXImage> LXImageWithPixels(size_t width, size_t height, const LXPixelKind&, const Ref<LXColorSpace>&,
                               LXImageProviderCallbacks);

class LXDecodedPixels {
 public:
  // Takes no more than address space until rows are written. False as a condition when there is not that much.
  LXDecodedPixels(size_t width, size_t height, const LXPixelKind&);
  explicit operator bool() const { return base_; }
  size_t width() const { return width_; }
  size_t height() const { return height_; }
  const LXPixelKind& kind() const { return kind_; }
  size_t rowBytes() const { return rowBytes_; }
  uint8_t* row(size_t y) const { return base_ + y * rowBytes_; }

  void makeOpaque() const;  // gives alpha, or the component without a meaning in its place, its largest value
  void fillUnused() const;  // the latter only
  // For light in floats: what was too bright for a half stands in files as infinity, and what a program couldn't
  // compute as no number. Matrices and blurs would spread both, and they would show through whatever lies over them.
  void makeFinite() const;

  Ref<LXImage> image(const Ref<LXColorSpace>&) const;  // nothing is written after this

 private:
  size_t width_, height_, rowBytes_ = 0;
  LXPixelKind kind_;
  uint8_t* base_ = nullptr;
  Ref<Plexa> surface_;  // none for sizes that no surface has
  Ref<BWData> data_;
};

// sRGB, or gray with a similar curve: what files mean that say nothing.
Ref<LXColorSpace> LXUntaggedColorSpace(bool gray);
// As large as asked for, each pixel the mean of those it covers. The image is plain and not smaller; only so much of it
// counts, from its upper left corner.
Ref<LXImage> LXImageCreateReduced(const Ref<LXImage>&, LXSize part, size_t width, size_t height);
// Each pixel the mean of `step` by `step`, counted from the lower left corner; those at the other edges cover what is
// left there. Only so much of the image counts, from its upper left corner.
Ref<LXImage> LXImageCreateSubsampled(const Ref<LXImage>&, double step, double width, double height);
// Each pixel has the mean light of its square, as renders make it; the edge pixels are repeated for what lies beyond
// them. For opaque pictures in integers; it has 16 bits.
bool LXCanReduceLight(const LXPixelKind&, const Ref<LXColorSpace>&);
Ref<LXImage> LXImageCreateWithReducedLight(const Ref<LXImage>&, const LXImageSquares&);
