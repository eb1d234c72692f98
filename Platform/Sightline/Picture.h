// Helpers for the implementation of requests.
#pragma once
#include "Dequel/PixelBuffer.h"
#include "Lattix/Geometry.h"
#include "Plexa/SurfaceLock.h"
#include "Sightline/VisionModule.h"

namespace sightline {

// The image of a handler while it performs requests.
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

// Creates a buffer with one channel, bytes or floats, which `fill` writes. Nil if that isn't possible.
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
