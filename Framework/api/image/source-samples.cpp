/*
 * Gathers the precision of an image in one walk over its graph. The image's own metadata are read
 * first. Then, if the recipe follows the working space, only the inputs of conversions into that
 * space add to depth and floats; otherwise every node does. Nodes without children also set the
 * held bits and can withdraw `whole`, which areBytes() needs together with `isUsual_`.
 */
#include "Velorin/image/source-samples.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "Codexa/ImageProperties.h"
#include "color/color-conversion.h"
#include "color/color-space.h"
#include "format/pixel-format.h"
#include "image/color-match-image.h"
#include "image/raster-image.h"

// Whether 8-bit values in the space are the same in sRGB. Profiles of sRGB differ slightly from each other and from the
// named space, so none of them is equal to it.
static bool isLikeSRGB(const Ref<LXColorSpace>& space) {
  if (!VL::ColorSpace_is_RGB(space.get())) return false;
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  // The grays test the curve, the primaries the gamut. A channel may be off by a tenth of an 8-bit
  // step, about 0.0004.
  constexpr std::array<float, 3> kColors[] = {{0.1f, 0.1f, 0.1f}, {0.5f, 0.5f, 0.5f}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  for (const auto& color : kColors) {
    auto matched = color;
    VL::match_color(matched.data(), space.get(), sRGB.get());
    for (size_t i = 0; i < 3; ++i)
      if (std::fabs(matched[i] - color[i]) > 0.1f / 255) return false;
  }
  return true;
}

SourceSamples::SourceSamples(const VLImage& image) {
  add(image.properties().get());
  const VL::Image* const root = image._internalRepresentation();
  whole = root && root->source_passthrough();
  isUsual_ = root && (!root->follows_working_space() || isLikeSRGB(image.baseColorSpace()));
  VL::GraphObject::traverse_unique(root, [&](const VL::Image* at, int32_t) {
    const auto* match = VL::object_cast<VL::ColorMatchImage>(at);
    if (match && match->toWorkingSpace()) add(*match->child(0));
    if (!root->follows_working_space()) add(*at);
    if (at->child_count()) return;
    const VL::PixelFormat f = at->output_format();
    heldBits = std::max(heldBits, VL::format_bits_per_component(f));
    // Starts from the answer of the root; one source with an extended range or in YCC is enough to
    // withdraw it.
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
  // A depth in the metadata outranks the pixel format: a photo with 8 bits that is held in a
  // 16-bit format isn't deep.
  if (!VL::is_raster_TypeImage(source.type()) || (properties && (*properties)[kLXImagePropertyDepth])) return;
  deep |= VL::format_is_deep(source.output_format());
  isFloat |= VL::format_is_float(source.output_format());
}
