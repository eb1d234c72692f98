/*
 * Finds the luma pixels for a rectangle while the lock from the initializer list is held.
 */
#include "Dequel/LockedLuma.h"

LockedLuma::LockedLuma(const Ref<DQPixelBuffer>& buffer, const LXRect& asked)
    : lock_(buffer->plexa(), kPlexaLockReadOnly) {
  const Ref<Plexa>& surface = buffer->plexa();
  if (const uint32_t format = PlexaGetPixelFormat(surface); format != '420f' && format != '420v') return;
  const LXRect whole{0, 0, static_cast<double>(PlexaGetWidth(surface)), static_cast<double>(PlexaGetHeight(surface))};
  // The buffer's edges are whole, so rounding out can't cross them. In a large buffer, {-2.5, 1.2,
  // 10, 4} becomes {0, 1, 8, 5}.
  rect = LXRectIntegral(LXRectIntersection(whole, asked));
  if (LXRectIsEmpty(rect)) return;
  width = static_cast<int>(rect.width);
  height = static_cast<int>(rect.height);
  rowBytes = PlexaGetPlane(surface, 0).bytesPerRow;
  pixels = static_cast<const uint8_t*>(PlexaGetBaseAddressOfPlane(surface, 0)) +
           static_cast<size_t>(rect.y) * rowBytes + static_cast<size_t>(rect.x);
}
