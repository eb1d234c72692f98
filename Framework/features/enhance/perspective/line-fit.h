// The second half of the line detector: from a ridge to its straight pieces, by least squares.
#pragma once
#include <span>

#include "enhance/perspective/edge-chains.h"

namespace VL::Perspective {

struct Segment {
  std::span<const vec2> places;  // within their ridge
  Line line;                     // from beside the first to beside the last
};

// Each begins where the one before it ends. A short rest of the ridge is in none.
std::vector<Segment> extractLines(std::span<const vec2> ridge, const EDLinesParams&);
// One line for each run of segments that continue one another.
Lines mergeLines(const std::vector<Segment>&, const EDLinesParams&);

}  // namespace VL::Perspective
