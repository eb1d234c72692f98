#include "Velorin/image/source-samples.h"

#include <algorithm>

#include "Codexa/ImageProperties.h"
#include "format/pixel-format.h"
#include "image/color-match-image.h"
#include "image/raster-image.h"

SourceSamples::SourceSamples(const VLImage& image) {
  add(image.properties().get());
  const VL::Image* const root = image._internalRepresentation();
  whole = root && root->source_passthrough();
  const auto space = image.baseColorSpace();
  isUsual_ =
      root && (!root->follows_working_space() || LXColorSpaceEqualToColorSpace(space, LXColorSpaceCreateDeviceRGB()) ||
               LXColorSpaceEqualToColorSpace(space, LXColorSpaceCreateWithName(kLXColorSpaceSRGB)));
  VL::GraphObject::traverse_unique(root, [&](const VL::Image* at, int32_t) {
    const auto* match = VL::object_cast<VL::ColorMatchImage>(at);
    if (match && match->toWorkingSpace()) add(*match->child(0));
    if (!root->follows_working_space()) add(*at);
    if (at->child_count()) return;
    const VL::PixelFormat f = at->output_format();
    heldBits = std::max(heldBits, VL::format_bits_per_component(f));
    whole &= !VL::format_is_extended(f) && !VL::format_is_ycc_or_ycca(f);
    if (!VL::is_raster_TypeImage(at->type())) return;
    const VL::AlphaMode alpha = static_cast<const VL::RasterImage*>(at)->modes().alpha;
    straight |= alpha == VL::AlphaMode::Unpremultiplied || alpha == VL::AlphaMode::UnpremultipliedClearEdges;
  });
}

void SourceSamples::add(const BWDictionary* properties) {
  if (!properties) return;
  deep |= (*properties)[kLXImagePropertyDepth]->intValue() > 8;
  isFloat |= (*properties)[kLXImagePropertyIsFloat]->boolValue();
}

void SourceSamples::add(const VL::Image& source) {
  const BWDictionary* const properties = source.properties();
  add(properties);
  if (!VL::is_raster_TypeImage(source.type()) || (properties && (*properties)[kLXImagePropertyDepth])) return;
  deep |= VL::format_is_deep(source.output_format());
  isFloat |= VL::format_is_float(source.output_format());
}
