// The first step of a search for faces: where there seem to be some.
#pragma once
#include "Sightline/Vision/Picture.h"

namespace vision {

struct Sighting {
  Window face;  // a square from the brows to the chin, turned with the eyes
  float score;
  float searchAngle;  // of the turned picture that showed it
};

// A face can be sighted once at each angle.
std::vector<Sighting> sightFaces(const Pyramid&, int depth, int angles);

// Whether a window holds one when it is seen upright, and at the size that suits the network best.
bool showsFace(const Pyramid&, const Window&);

}  // namespace vision
