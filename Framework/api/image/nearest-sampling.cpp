#include "Velorin/image/nearest-sampling.h"

#include "image/geometric-images.h"
#include "image/kernel-images.h"
#include "image/marker-images.h"
#include "image/raster-image.h"

std::optional<VL::Affine> placementOfNearest(const VL::Image* image) {
  VL::Affine placement;
  for (; image; image = image->child_count() == 1 ? image->child(0) : nullptr) {
    const auto* how = VL::object_cast<VL::SampleModeImage>(image);
    const bool isSource = VL::is_raster_TypeImage(image->type());
    if (how ? how->mode() == VL::SampleMode::Nearest
            : isSource && static_cast<const VL::RasterImage*>(image)->modes().nearest)
      return placement;
    const auto* colors = VL::object_cast<VL::ColorKernelImage>(image);
    if (how || isSource || (colors && !colors->kernel().position_invariant()) ||
        image->type() == VL::Type::WarpKernelImage || image->type() == VL::Type::GeneralKernelImage ||
        image->type() == VL::Type::ProcessorImage)
      return {};
    if (const auto* moved = VL::object_cast<VL::AffineImage>(image)) placement = moved->transform() * placement;
  }
  return {};
}

bool isSampledNearest(const Ref<VLImage>& image) {
  return image && placementOfNearest(image->_internalRepresentation());
}
