/*
 * Peels crops and moves off a recipe until it meets a colour match, then builds the same steps
 * anew on the input of that match. Any other step on the way gives nil, and so does a match with
 * tone mapping.
 */
#include "Velorin/image/still-in-space.h"

#include <ranges>
#include <vector>

#include "image/color-match-image.h"
#include "image/geometric-images.h"

using VL::object_cast;

Ref<VL::Image> stillInSpace(const VL::Image* image, const LXColorSpace* space) {
  std::vector<const VL::Image*> steps;  // the image's operations, from the last to the first; there can be any number
  const VL::ColorMatchImage* match;
  while (!(match = object_cast<VL::ColorMatchImage>(image))) {
    const auto* moved = object_cast<VL::AffineImage>(image);
    // Such transforms mix no neighbouring pixels, so they give the same result before and after
    // the conversion.
    if (moved ? !moved->transform().isOrientationWithIntegralTranslation() : !object_cast<VL::CropImage>(image))
      return nullptr;
    steps.push_back(image);
    image = image->child(0);
  }
  if (!match->toWorkingSpace() || match->toneMap || (space && !bwEqual(match->source.get(), space))) return nullptr;
  Ref<VL::Image> still = match->child(0);
  // From the first operation to the last, as each wraps the one before.
  for (const VL::Image* step : steps | std::views::reverse) {
    if (const auto* moved = object_cast<VL::AffineImage>(step))
      still = make<VL::AffineImage>(still, moved->transform(), moved->quality());
    else
      still = make<VL::CropImage>(still, step->extent());
  }
  return still;
}
