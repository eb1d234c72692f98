/*
 * Wraps surfaces in pixel buffers, either a given one or a new one, whose layout is worked out
 * first and may be refused.
 */
#include "Dequel/PixelBuffer.h"

#include "Plexa/Layout.h"

BW_CLASS_IMPLEMENT(DQPixelBuffer, BWObject)

Ref<DQPixelBuffer> DQPixelBufferCreate(uint64_t width, uint64_t height, uint32_t format) {
  const auto layout = PlexaLayout(width, height, 0, format);
  return layout ? DQPixelBufferCreateWithPlexa(PlexaCreate(*layout)) : nullptr;
}

Ref<DQPixelBuffer> DQPixelBufferCreateWithPlexa(const Ref<Plexa>& surface) {
  return surface ? make<DQPixelBuffer>(surface) : nullptr;
}
