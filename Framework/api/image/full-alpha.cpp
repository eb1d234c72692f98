/*
 * Adds a clamp only where the recipe may need one; opaque images and those whose recipe reports
 * source passthrough come back unchanged.
 */
#include "Velorin/image/full-alpha.h"

#include "image/kernel-images.h"

bool mayExceedFullAlpha(const Ref<VLImage>& image) {
  return !image->isOpaque() && !image->_internalRepresentation()->source_passthrough();
}

Ref<VLImage> withFullAlphaAtMost(const Ref<VLImage>& image) {
  if (!mayExceedFullAlpha(image)) return image;
  return VLImage::imageWithInternalRepresentation(VL::with_full_alpha_at_most(image->_internalRepresentation()));
}
