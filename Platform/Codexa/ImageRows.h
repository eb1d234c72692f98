// The rows of an image from top to bottom, in the form that an encoder takes. Pixels that are made on demand are asked
// for in bands, so that a large picture is never in memory as a whole. For this layer.
#pragma once
#include "Codexa/ImageBand.h"
#include "Codexa/PixelKind.h"
#include "Lattix/PixelRow.h"

// The image itself, or, when it has a mask, limits for its values or colours that are neither gray nor RGB, a drawing
// of it. Nil when it can't be drawn.
Ref<LXImage> LXPlainImage(const Ref<LXImage>&);

// The nearest kind without loss.
LXPixelKind LXPixelKindOf(const Ref<LXImage>&);
// How such pixels are described. The space is gray or RGB, as the kind is.
LXImageDescription LXImageDescriptionOf(const LXPixelKind&, size_t width, size_t height, const Ref<LXColorSpace>&);

// The image is plain.
class LXImageRows {
 public:
  // Begins at a row, with a band that may be there already.
  LXImageRows(const Ref<LXImage>&, const LXPixelKind&, size_t first = 0, LXImageBand = {});

  const Ref<LXColorSpace>& colorSpace() const { return image_->colorSpace(); }
  // Valid until the next call; null when the pixels can't be had. After the last row it gives that again.
  const uint8_t* next();

 private:
  void convert(const uint8_t* from);

  Ref<LXImage> image_;
  LXPixelKind kind_;
  std::optional<LXPixelLayout> from_, to_;
  bool same_ = false;
  size_t row_;
  LXImageBand band_;
  std::vector<uint8_t> out_;
  std::vector<float> values_;
};
