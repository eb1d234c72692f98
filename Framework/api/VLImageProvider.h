#pragma once
#include "Velorin/VLImage.h"

// What delivers the pixels of an image when renders need them: derive from it, and give the object to
// VLImage::imageWithImageProvider. It is called on the threads of renders, for one tile at a time.
class VLImageProvider : public BWObject {
 public:
  // Writes the pixels of a tile, in the image's format; rows count from the top, and what isn't written is clear.
  // `userInfo` is the option kVLImageProviderUserInfo. An exception is the reason why the render fails; the next one
  // asks again.
  virtual void provideImageData(void* memory, size_t bytesPerRow, size_t x, size_t y, size_t width, size_t height,
                                const Ref<BWObject>& userInfo) = 0;
  // Tiles are kept from one render to the next, unless the provider has its pixels at hand in a texture of its own.
  virtual bool providesImageTexture() const { return false; }
};
