// The first step of face detection: finds candidates.
#pragma once
#include "Sightline/Vision/Picture.h"

namespace vision {

struct Sighting {
  Window face;  // a square from brows to chin, rotated with the line between the eyes
  float score;
  float searchAngle;  // rotation of the image in which it was found
};

// A face may be found once at each angle.
std::vector<Sighting> sightFaces(const Pyramid&, int depth, int angles);

// Whether the network detects a face in the window if it is upright and has the best size for the network.
bool showsFace(const Pyramid&, const Window&);

}  // namespace vision
