#pragma once
#include "redeye/hull-engine/eye-images.h"
#include "redeye/hull-engine/shape.h"

namespace VL::RedEye::HullEngine {

// Moves the shape onto the true edge. Up to ten checkpoints, where the shape runs along an edge of the gradient field,
// move to where the recognition map falls off; between them the outline is traced anew. A shape with fewer than two
// checkpoints stays as it is. Returns nothing if the map shows no edge at one of them, or two of them meet.
std::optional<Shape> improvedShape(const Shape&, const SearchImages&);

}  // namespace VL::RedEye::HullEngine
