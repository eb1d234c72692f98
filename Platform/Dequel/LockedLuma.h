#pragma once
#include "Dequel/PixelBuffer.h"
#include "Lattix/Geometry.h"
#include "Plexa/SurfaceLock.h"

// Locks an 8-bit 4:2:0 buffer for reading, and gives access to its luma plane within a rectangle. The origin is the
// buffer's top left corner.
class LockedLuma {
 public:
  LockedLuma(const Ref<DQPixelBuffer>&, const LXRect&);

  const uint8_t* pixels = nullptr;  // null for buffers of other formats, and if the rectangle lies outside the buffer
  int width = 0, height = 0;
  size_t rowBytes = 0;
  LXRect rect;  // the rectangle, limited to the buffer and rounded out to whole pixels

 private:
  const SurfaceLock lock_;
};
