// The second step of face detection: fits a mesh to a detected face, and rejects what isn't one.
#pragma once
#include <optional>

#include "Sightline/Vision/Picture.h"

namespace vision {

std::optional<Face> fitFace(const Pyramid&, const Window& sighted, bool refinesEyes);

// The bounding box of the mesh, rotated with the line between the eyes.
Window windowOf(const Mesh&);

}  // namespace vision
