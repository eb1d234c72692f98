#include "surface/pixel-memory.h"

#include "Lattix/Image.h"

namespace VL {

PixelMemory memory_of(const Ref<LXImage>& image) try {
  const Ref<LXDataProvider>& provider = image->dataProvider();
  const uint8_t* first = LXDataProviderRetainBytePtr(provider);
  LXDataProviderReleaseBytePtr(provider, first);
  if (!first) return {};
  return {first, provider->size(), image->bytesPerRow(), image->bitsPerPixel() / 8};
} catch (...) {
  return {};  // thrown by an application's function. It is called again for the pixels, and then fails the render.
}

}  // namespace VL
