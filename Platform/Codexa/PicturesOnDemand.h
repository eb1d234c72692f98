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

// Returns nil and sets the error if it fails. Any thread may call it.
using LXDecode = std::function<Ref<LXImage>(Ref<BWError>*)>;

// `decode` must return an image of the given form.
Ref<LXImage> LXPictureOnDemand(const LXPictureForm&, LXDecode decode);
// Returns an image whose pixels were decoded already. `again` decodes it once more when its pixels have left the cache.
Ref<LXImage> LXPictureOnDemand(const Ref<LXImage>& decoded, LXDecode again);

// Use this around work that reads the same images band by band, on any threads. An image that has to be decoded a
// second time within the scope keeps its pixels until the scope ends, up to work::idleMemory() bytes in all.
class LXBandByBandScope {
 public:
  LXBandByBandScope();
  ~LXBandByBandScope();
  LXBandByBandScope(const LXBandByBandScope&) = delete;
  LXBandByBandScope& operator=(const LXBandByBandScope&) = delete;
};
