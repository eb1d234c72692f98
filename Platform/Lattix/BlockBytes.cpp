/*
 * Gathers a byte range of an image from its blocks, clipping their rows to the range. When it
 * returns false, the buffer may already be partly filled.
 */
#include "Lattix/BlockBytes.h"

#include <algorithm>
#include <cstring>

bool LXImageBlockSetCopyBytes(const LXImageBlockSet& set, const LXImageProvider& provider, uint8_t* buffer,
                              size_t position, size_t count) {
  const size_t pixel = provider.pixelSize(), rowBytes = static_cast<size_t>(provider.size().width) * pixel;
  std::memset(buffer, 0, count);
  for (size_t i = 0; i < set.count(); i++) {
    const auto block = set[i];
    if (!block->data()) return false;
    const size_t x = static_cast<size_t>(block->rect().x) * pixel;
    const size_t width = static_cast<size_t>(block->rect().width) * pixel;
    for (size_t row = 0; row < static_cast<size_t>(block->rect().height); row++) {
      // The part of this row's bytes that is inside the requested range.
      const size_t start = (static_cast<size_t>(block->rect().y) + row) * rowBytes + x;
      // For position 100 and count 50, a row with bytes 80 to 120 contributes 100 to 120, copied
      // from its byte 20 to the buffer's start.
      const size_t from = std::max(start, position), to = std::min(start + width, position + count);
      if (from < to)
        std::memcpy(buffer + from - position, block->data() + row * block->bytesPerRow() + from - start, to - from);
    }
  }
  return true;
}
