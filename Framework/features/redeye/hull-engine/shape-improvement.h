#pragma once
#include "redeye/hull-engine/eye-images.h"
#include "redeye/hull-engine/shape.h"

namespace VL::RedEye::HullEngine {

// The shape pulled onto the true edge. Up to ten of its points at which it runs along the gradient field's edge are
// moved to where the recognition map falls off, and the outline is traced anew between them. A shape with fewer than
// two such checkpoints stays as it is. Nothing when the map shows no edge at one of them, or two of them meet.
std::optional<Shape> improvedShape(const Shape&, const SearchImages&);

}  // namespace VL::RedEye::HullEngine
