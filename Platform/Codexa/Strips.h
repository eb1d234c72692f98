// Encoding on all cores: a picture is cut into strips of rows, each is compressed by itself, and the file is joined
// from them. Internal to Codexa.
#pragma once
#include <functional>

#include "Codexa/ImageRows.h"

struct LXStrip {
  size_t index, height;
  LXImageRows rows;
};

class LXStrips {
 public:
  // The image must be plain: see LXPlainImage. All strips but the last have the same height, a multiple of `step`.
  LXStrips(const Ref<LXImage>&, const LXPixelKind&, size_t step = 1);
  size_t height() const { return height_; }
  size_t count() const { return (image_->height() + height_ - 1) / height_; }

  // Calls the function for each strip, on several threads at once. Returns false if a call does,
  // or if the pixels can't be read.
  bool encode(const std::function<bool(LXStrip&)>&) const;

 private:
  Ref<LXImage> image_;
  LXPixelKind kind_;
  size_t height_;
};

// Joins the pieces to one file. Nil, with an error, if there is no memory.
Ref<BWData> LXDataByJoining(const std::vector<std::span<const uint8_t>>&, Ref<BWError>*);
