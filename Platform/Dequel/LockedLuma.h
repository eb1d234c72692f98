#pragma once
#include "Dequel/PixelBuffer.h"
#include "Lattix/Geometry.h"
#include "Plexa/SurfaceLock.h"

// The brightness of an 8-bit 4:2:0 buffer, for reading, within a rectangle that counts from its top left corner.
class LockedLuma {
 public:
  LockedLuma(const Ref<DQPixelBuffer>&, const LXRect&);

  const uint8_t* pixels = nullptr;  // null for other buffers, and when the rectangle misses this one
  int width = 0, height = 0;
  size_t rowBytes = 0;
  LXRect rect;  // the whole pixels of the buffer that they are

 private:
  const SurfaceLock lock_;
};
