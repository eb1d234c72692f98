// The search for faces, for engines that have the picture in hand.
#pragma once
#include "Sightline/Vision/Picture.h"

namespace vision {

std::vector<Face> findFaces(const Pyramid&, const FaceSearch&);

}  // namespace vision
