#pragma once
#include "Velorin/VLImage.h"

// Delivers the pixels of an image when renders need them. Derive from it, and pass the object to
// VLImage::imageWithImageProvider. Renders call it on their threads, for one tile at a time.
class VLImageProvider : public BWObject {
 public:
  // Writes the pixels of a tile, in the image's format. `y` counts from the top row; pixels that it leaves out are
  // transparent. `userInfo` is the option kVLImageProviderUserInfo. If it throws an exception, the render fails with
  // that reason; the next render calls it again.
  virtual void provideImageData(void* memory, size_t bytesPerRow, size_t x, size_t y, size_t width, size_t height,
                                const Ref<BWObject>& userInfo) = 0;
  // If false, tiles are kept for later renders. Return true if the pixels are in a texture of your own anyway.
  virtual bool providesImageTexture() const { return false; }
};
