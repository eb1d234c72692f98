// Images that are decoded on demand. They keep the compressed file; their pixels stay in a cache that all of them
// share, until it is full. Internal to Codexa.
#pragma once
#include <functional>

#include "Codexa/PixelKind.h"
#include "Lattix/Image.h"

// What is known of a picture before it is decoded.
struct LXPictureForm {
  size_t width = 0, height = 0;
  LXPixelKind kind;
  Ref<LXColorSpace> space;
};

// `decode` must return an image of the given form, or nil if it fails. It is called on any thread.
Ref<LXImage> LXPictureOnDemand(const LXPictureForm&, std::function<Ref<LXImage>()> decode);
// Returns an image whose pixels were decoded already. `again` decodes it once more when its pixels have left the cache.
Ref<LXImage> LXPictureOnDemand(const Ref<LXImage>& decoded, std::function<Ref<LXImage>()> again);

// Use this around work that reads the same images band by band, on any threads. An image that has to be decoded a
// second time within the scope keeps its pixels until the scope ends, up to work::idleMemory() bytes in all.
class LXBandByBandScope {
 public:
  LXBandByBandScope();
  ~LXBandByBandScope();
  LXBandByBandScope(const LXBandByBandScope&) = delete;
  LXBandByBandScope& operator=(const LXBandByBandScope&) = delete;
};
