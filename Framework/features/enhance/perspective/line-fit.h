// The second half of the line detector: cuts a ridge into straight segments by least squares.
#pragma once
#include <span>

#include "enhance/perspective/edge-chains.h"

namespace VL::Perspective {

struct Segment {
  std::span<const vec2> places;  // the segment's part of the ridge
  Line line;                     // the fitted line between its first and its last point
};

// Each segment begins where the one before it ends. The end of the ridge belongs to none if it is too short.
std::vector<Segment> extractLines(std::span<const vec2> ridge, const EDLinesParams&);
// Returns one line for each run of segments that continue one another.
Lines mergeLines(const std::vector<Segment>&, const EDLinesParams&);

}  // namespace VL::Perspective
