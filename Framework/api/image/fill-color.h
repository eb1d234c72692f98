// For filters that have a shorter way when an image is one colour everywhere.
#pragma once
#include <array>
#include <optional>

#include "Lattix/Geometry.h"

class VLImage;

// Red, green and blue times alpha, and alpha, in the colour's own space; zeros for the empty image. Nothing for any
// other recipe, even one that only moves a colour, or crops it to less than the area.
std::optional<std::array<float, 4>> fillColorOf(const VLImage&, const LXRect& area);
