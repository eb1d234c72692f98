// Pictures of files that don't keep their pixels: those are decoded when somebody asks, and let go when others need the
// room. For this layer.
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

// The function gives the picture, in the form that is told; nil when it can't. It is called on any thread.
Ref<LXImage> LXPictureOnDemand(const LXPictureForm&, std::function<Ref<LXImage>()> decode);
// One that has been decoded already, and can be again.
Ref<LXImage> LXPictureOnDemand(const Ref<LXImage>& decoded, std::function<Ref<LXImage>()> again);

// For work that asks for the same pictures band by band, on any threads. What is decoded a second time before it ends
// keeps its pixels until then, as far as so much memory may lie about.
class LXBandByBandScope {
 public:
  LXBandByBandScope();
  ~LXBandByBandScope();
  LXBandByBandScope(const LXBandByBandScope&) = delete;
  LXBandByBandScope& operator=(const LXBandByBandScope&) = delete;
};
