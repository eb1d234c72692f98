/*
 * Looks for a fill beneath crops that contain the whole area. A crop that cuts into the area ends
 * the search, as part of the area is then empty.
 */
#include "Velorin/image/fill-color.h"

#include "Velorin/VLImage.h"
#include "image/fill-image.h"
#include "image/geometric-images.h"

std::optional<std::array<float, 4>> fillColorOf(const VLImage& image, const LXRect& area) {
  const VL::Image* recipe = image._internalRepresentation();
  while (object_cast<VL::CropImage>(recipe) && LXRectContainsRect(recipe->extent(), area)) recipe = recipe->child(0);
  const auto* fill = object_cast<VL::FillImage>(recipe);
  if (!fill) return std::nullopt;
  const VL::Color* c = fill->color();
  // Red 0.8 with alpha 0.5 gives 0.4.
  return c ? std::array{c->r * c->a, c->g * c->a, c->b * c->a, c->a} : std::array<float, 4>{};
}
