/*
 * Each constructor sets up the Bitmap base first and then calls readAs, which builds the
 * PixelSampler base from the bitmap's pixels, size, row length and format, so both bases describe
 * the same memory.
 */
#include "software/bitmap-sampler.h"

#include "Lattix/ColorSpace.h"
#include "Lattix/Image.h"
#include "Plexa/Plexa.h"

namespace VL {

void BitmapSampler::readAs(Sampling sampling) {
  // Assigns the PixelSampler part alone; the Bitmap part keeps its values.
  static_cast<PixelSampler&>(*this) = PixelSampler(pixels, width, height, rowBytes, format, sampling);
}

BitmapSampler::BitmapSampler(const Ref<Plexa>& surface, int plane, Sampling sampling) : Bitmap(surface, plane) {
  readAs(sampling);
}

BitmapSampler::BitmapSampler(const Ref<LXImage>& image, Sampling sampling) : Bitmap(image) { readAs(sampling); }

BitmapSampler::BitmapSampler(void* memory, uint64_t w, uint64_t h, uint64_t bytes, PixelFormat f,
                             Ref<LXColorSpace> space, Sampling sampling)
    : Bitmap(memory, w, h, bytes, f, std::move(space)) {
  readAs(sampling);
}

}  // namespace VL
