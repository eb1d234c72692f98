// The rows of an image from top to bottom, in the form that an encoder takes. Pixels that are made on demand are asked
// for in bands, so that a large picture is never in memory as a whole. Internal to Codexa.
#pragma once
#include "Codexa/ImageBand.h"
#include "Codexa/PixelKind.h"
#include "Lattix/PixelRow.h"

// Returns the image itself if it is plain: gray or RGB, without a mask, masking colours or a decode array. Others are
// drawn into a new bitmap; nil if that fails.
Ref<LXImage> LXPlainImage(const Ref<LXImage>&);

// The pixel kind that holds the image's values without loss.
LXPixelKind LXPixelKindOf(const Ref<LXImage>&);
// Describes an image with pixels of this kind. The colour space must be gray or RGB, like the kind.
LXImageDescription LXImageDescriptionOf(const LXPixelKind&, size_t width, size_t height, const Ref<LXColorSpace>&);

// The image must be plain: see LXPlainImage.
class LXImageRows {
 public:
  // Begins at row `first`. `band` may have rows that were read before.
  LXImageRows(const Ref<LXImage>&, const LXPixelKind&, size_t first = 0, LXImageBand = {});

  const Ref<LXColorSpace>& colorSpace() const { return image_->colorSpace(); }
  // Returns the next row, valid until the next call, or null if the pixels can't be read. After the last
  // row it returns that one again.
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
