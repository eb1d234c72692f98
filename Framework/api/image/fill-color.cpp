#include "Velorin/image/fill-color.h"

#include "Velorin/VLImage.h"
#include "image/fill-image.h"

std::optional<std::array<float, 4>> fillColorOf(const VLImage& image) {
  const auto* fill = object_cast<VL::FillImage>(image._internalRepresentation());
  if (!fill) return std::nullopt;
  const VL::Color* c = fill->color();
  return c ? std::array{c->r * c->a, c->g * c->a, c->b * c->a, c->a} : std::array<float, 4>{};
}
