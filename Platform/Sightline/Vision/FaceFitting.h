// The second step of a search for faces: a mesh is laid over what was sighted, if it is a face.
#pragma once
#include <optional>

#include "Sightline/Vision/Picture.h"

namespace vision {

std::optional<Face> fitFace(const Pyramid&, const Window& sighted, bool refinesEyes);

// Just around the mesh, and turned with the eyes.
Window windowOf(const Mesh&);

}  // namespace vision
