// Draws recipes as graphs, for debugging.
#include <algorithm>
#include <cmath>

#include "Velorin/VLContext.h"
#include "Velorin/VLImage.h"
#include "device/context.h"
#include "image/image.h"
#include "render/printing/graph-pictures.h"

// Turns an image's recipe into a picture of its graph, either as PDF data with a thumbnail of the
// rendered result or as an image with just the title.
static std::string titleOf(const VLImage* image) { return bwFormat("VLImage <%p>", static_cast<const void*>(image)); }

// Renders a thumbnail. Nil for empty and for infinite images.
static Ref<LXImage> thumbnailOf(const VLImage& image) {
  const LXRect extent = image.extent();
  if (LXRectIsEmpty(extent) || LXRectIsInfinite(extent)) return nullptr;
  const double scale = std::min(1.0, VL::kGlimpseSide / std::max(extent.width, extent.height));
  // The shift moves the scaled extent's corner to the origin, where the rendered rectangle starts.
  const auto small = image.imageByApplyingTransform({scale, 0, 0, scale, -extent.x * scale, -extent.y * scale}, true);
  // Thin images keep at least one pixel: at scale 0.1 a side of 2 pixels would give 0.2 and round
  // to zero.
  const auto side = [&](double pixels) { return std::max(1.0, std::round(pixels * scale)); };
  const auto context = VLContext::_cachedContext("VLImageGlimpse", nullptr);
  if (!context) return nullptr;
  return context->createLXImage(small, {0, 0, side(extent.width), side(extent.height)}, kVLFormatRGBA8,
                                context->_internalContext()->outputColorSpace(), false);
}

Ref<BWData> VLImage::_pdfDataRepresentation() const {
  // The thumbnail may be nil, for instance for an infinite image, and is passed on as such.
  return image_ ? VL::glimpseDataForGraph(image_.get(), titleOf(this), thumbnailOf(*this)) : nullptr;
}

Ref<LXImage> VLImage::_lxImageGraphRepresentation() const {
  return VL::glimpseImageForGraph(image_.get(), titleOf(this));
}
