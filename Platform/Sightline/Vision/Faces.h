// The last step of a search for faces, for engines that have the picture in hand.
#pragma once
#include "Sightline/Vision/FaceSightings.h"

namespace vision {

// What was sighted, if it is a face. The largest first, and each but once.
std::vector<Face> confirmFaces(const Pyramid&, const std::vector<Sighting>&, bool refinesEyes);

}  // namespace vision
