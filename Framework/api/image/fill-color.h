// Lets filters take a shortcut for images of a single colour.
#pragma once
#include <array>
#include <optional>

#include "Lattix/Geometry.h"

class VLImage;

// Returns the premultiplied colour, in its own colour space, of an image that is one plain colour in the whole area;
// zeros for the empty image. nullopt for any other recipe, even for a transformed colour.
std::optional<std::array<float, 4>> fillColorOf(const VLImage&, const LXRect& area);
