// The first half of the line detector: from gradients to the pixels along their ridges.
#pragma once
#include "enhance/perspective/line-detector.h"

namespace VL::Perspective {

// How strong the edge at each pixel is: positive where it runs along the rows, negative along the columns.
using RidgeMap = Grid<float>;
RidgeMap createGradMap(const Grid<vec2>& gradient);

struct EDAnchor {
  uint16_t x, y;
};
// Where ridges cross the rows that are scanned, then the columns.
std::vector<EDAnchor> sparseAnchors(const RidgeMap&, const EDLinesParams&);

// Neighbouring pixels, in the order of a walk. It may turn corners.
using EDChain = std::vector<EDAnchor>;
// Walks both ways from each anchor, until the ridge fades or meets another chain. Short chains are left out.
std::vector<EDChain> edgeDrawing(const RidgeMap&, const std::vector<EDAnchor>&, const EDLinesParams&);
// Returns the chain's pixels moved onto the ridge, with subpixel accuracy. Otherwise short edges that lean by less than
// a pixel would all pass for vertical.
std::vector<vec2> ridgeAlong(const RidgeMap&, const EDChain&);

}  // namespace VL::Perspective
