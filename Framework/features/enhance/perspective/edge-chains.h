// The first half of the line detector: finds the pixels along the ridges of a gradient map.
#pragma once
#include "enhance/perspective/line-detector.h"

namespace VL::Perspective {

// The strength of the edge at each pixel: positive if the edge runs along the rows, negative if along the columns.
using RidgeMap = Grid<float>;
RidgeMap createGradMap(const Grid<vec2>& gradient);

struct EDAnchor {
  uint16_t x, y;
};
// Finds the pixels at which ridges cross the scanned rows, and then those at which they cross the scanned columns.
std::vector<EDAnchor> sparseAnchors(const RidgeMap&, const EDLinesParams&);

// Neighbouring pixels, in the order of a walk. It may turn corners.
using EDChain = std::vector<EDAnchor>;
// Walks both ways from each anchor, until the ridge fades or meets another chain. Short chains are left out.
std::vector<EDChain> edgeDrawing(const RidgeMap&, const std::vector<EDAnchor>&, const EDLinesParams&);
// Returns the chain's pixels moved onto the ridge, with subpixel accuracy. Otherwise short edges that lean by less than
// a pixel would all pass for vertical.
std::vector<vec2> ridgeAlong(const RidgeMap&, const EDChain&);

}  // namespace VL::Perspective
