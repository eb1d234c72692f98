// Finds straight lines in a map of gradients by edge drawing: from a few pixels on the ridges of the map it walks along
// them (edge-chains.h), and cuts those walks into straight pieces (line-fit.h).
#pragma once
#include <cstdint>

#include "enhance/perspective/lines.h"

namespace VL::Perspective {

// A matrix, stored row by row from the top. No side is longer than 65535.
template <class T>
struct Grid {
  int width, height;
  std::vector<T> values = std::vector<T>(size_t(width) * size_t(height));

  T& operator()(int x, int y) { return values[size_t(y) * size_t(width) + size_t(x)]; }
  const T& operator()(int x, int y) const { return values[size_t(y) * size_t(width) + size_t(x)]; }
  float longerSide() const { return float(width > height ? width : height); }
};

// Ratios are relative to the map's longer side.
struct EDLinesParams {
  uint16_t anchorScanInterval = 32;  // distance of the rows, and of the columns, that are scanned for anchors
  float anchorThreshold = 0.05f;     // least difference between an anchor and the pixels on both sides of its ridge
  float gradientThreshold = 0.1f;    // strength below which a walk ends
  float minChainLengthRatio = 0.05f;
  size_t minLineLength = 10;   // pixels in the first fit of a segment
  float maxLineFitError = 1;   // mean squared distance up to which a segment grows
  float maxMergeSine = 0.02f;  // largest sine of the angle between segments that are merged
  float maxMergeGap = 2.82843f;
  float minMergedLengthRatio = 0.05f;
};
inline constexpr EDLinesParams EDLinesParamsDefault;

// Returns lines in the map's coordinates. With "EDLINES_DEBUG" each stage is written to a file.
Lines detectLines(const Grid<vec2>& gradient, const EDLinesParams& = EDLinesParamsDefault);

}  // namespace VL::Perspective
