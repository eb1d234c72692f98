// What requests are written with.
#pragma once
#include "Dequel/PixelBuffer.h"
#include "Lattix/Geometry.h"
#include "Plexa/SurfaceLock.h"
#include "Sightline/VisionModule.h"

namespace sightline {

// A handler's picture while its requests are performed.
struct Picture {
  const vision::Module& engines;
  vision::Pixels pixels;
  bool fast;

  LXSize uprightSize() const {
    const double width = pixels.width, height = pixels.height;
    return pixels.orientation > 4 ? LXSize{height, width} : LXSize{width, height};
  }
  LXPoint normalized(vision::Point p) const { return {p.x / uprightSize().width, 1 - p.y / uprightSize().height}; }
};

// A new buffer of one channel, bytes or floats, that `fill` writes. Nil when there can be none of that size.
template <class T, class Fill>
Ref<DQPixelBuffer> drawnMap(int width, int height, const Fill& fill) {
  const auto buffer = DQPixelBufferCreate(width, height, std::is_same_v<T, float> ? 'L00f' : 'L008');
  if (!buffer) return nullptr;
  const Ref<Plexa>& surface = buffer->plexa();
  const SurfaceLock lock(surface, 0);
  fill(vision::Plane<T>{static_cast<T*>(PlexaGetBaseAddress(surface)), width, height, PlexaGetBytesPerRow(surface)});
  return buffer;
}

}  // namespace sightline
