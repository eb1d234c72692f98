// A band of consecutive rows of an image, in the image's own pixel format. They are only copied if they can't be read
// in place. Internal to Codexa.
#pragma once
#include <memory>

#include "Lattix/Image.h"

// The best number of rows for one band.
size_t LXBandHeightOf(const Ref<LXImage>&);

// Copies of a band share the rows. Any thread may read them.
class LXImageBand {
 public:
  LXImageBand() = default;
  // The band ends with the image's last row at the latest. It is empty if the pixels can't be read.
  LXImageBand(const Ref<LXImage>&, size_t first, size_t count);
  bool has(size_t y) const { return base_ && y >= first_ && y - first_ < count_; }
  const uint8_t* row(size_t y) const { return base_.get() + (y - first_) * rowBytes_; }

 private:
  void takeBlocks(const Ref<LXImageProvider>&);
  void takeBytes(const Ref<LXDataProvider>&);

  std::shared_ptr<const uint8_t> base_;
  size_t first_ = 0, count_ = 0, rowBytes_ = 0;
};
