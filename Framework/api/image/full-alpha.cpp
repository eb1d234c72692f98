#include "Velorin/image/full-alpha.h"

#include "image/kernel-images.h"

Ref<VLImage> withFullAlphaAtMost(const Ref<VLImage>& image) {
  return VLImage::imageWithInternalRepresentation(VL::with_full_alpha_at_most(image->_internalRepresentation()));
}
