/*
 * Follows a recipe down through single children until a sample mode step or a raster source gives
 * the answer. The topmost sample mode wins over the modes of the source below it. A node with
 * several children, or with none, gives false.
 */
#include "Velorin/image/nearest-sampling.h"

#include "image/kernel-images.h"
#include "image/marker-images.h"
#include "image/raster-image.h"

bool isSampledNearest(const Ref<VLImage>& picture) {
  const VL::Image* image = picture ? picture->_internalRepresentation() : nullptr;
  for (; image; image = image->child_count() == 1 ? image->child(0) : nullptr) {
    const auto* how = VL::object_cast<VL::SampleModeImage>(image);
    const bool isSource = VL::is_raster_TypeImage(image->type());
    if (how || isSource)
      return how ? how->mode() == VL::SampleMode::Nearest : static_cast<const VL::RasterImage*>(image)->modes().nearest;
    // A colour kernel whose result depends on position ends the walk too.
    const auto* colors = VL::object_cast<VL::ColorKernelImage>(image);
    if ((colors && !colors->kernel().position_invariant()) || image->type() == VL::Type::WarpKernelImage ||
        image->type() == VL::Type::GeneralKernelImage || image->type() == VL::Type::ProcessorImage)
      return false;
  }
  return false;
}
