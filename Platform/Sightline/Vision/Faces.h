// The last step of face detection, for functions that already have a pyramid of the image.
#pragma once
#include "Sightline/Vision/FaceSightings.h"

namespace vision {

// Fits the candidates and drops those that are no faces or duplicates. The largest face comes first.
std::vector<Face> confirmFaces(const Pyramid&, const std::vector<Sighting>&, bool refinesEyes);

}  // namespace vision
