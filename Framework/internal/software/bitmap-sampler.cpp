#include "software/bitmap-sampler.h"

#include "Lattix/ColorSpace.h"
#include "Lattix/Image.h"
#include "Plexa/Plexa.h"

namespace VL {

void BitmapSampler::readAs(bool nearest, bool normalised) {
  static_cast<PixelSampler&>(*this) = PixelSampler(pixels, width, height, rowBytes, format, nearest, normalised);
}

BitmapSampler::BitmapSampler(const Ref<Plexa>& surface, int plane, bool nearest, bool normalised)
    : Bitmap(surface, plane) {
  readAs(nearest, normalised);
}

BitmapSampler::BitmapSampler(const Ref<LXImage>& image, bool nearest, bool normalised) : Bitmap(image) {
  readAs(nearest, normalised);
}

BitmapSampler::BitmapSampler(void* memory, uint64_t w, uint64_t h, uint64_t bytes, PixelFormat f,
                             Ref<LXColorSpace> space, bool nearest, bool normalised)
    : Bitmap(memory, w, h, bytes, f, std::move(space)) {
  readAs(nearest, normalised);
}

}  // namespace VL
