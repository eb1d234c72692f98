/*
 * Turns a gradient image into chains of pixels that follow its edges. createGradMap folds each
 * gradient into one signed strength, sparseAnchors picks starting pixels on a coarse set of rows
 * and columns, edgeDrawing walks both ways from them, and ridgeAlong moves the chains' pixels to
 * subpixel positions. The functions share no state but the map, and they all depend on the meaning
 * of its sign, so that can't be changed in one of them alone.
 */
#include "enhance/perspective/edge-chains.h"

#include <algorithm>

namespace VL::Perspective {
namespace {

bool isAnchor(const RidgeMap& map, int x, int y, float threshold) {
  const float strength = std::fabs(map(x, y));
  // Negated so that NaN is turned down too.
  if (!(strength >= 0.001)) return false;
  const int dy = map(x, y) > 0, dx = 1 - dy;  // a step across the edge
  return strength - std::fabs(map(x - dx, y - dy)) >= threshold &&
         strength - std::fabs(map(x + dx, y + dy)) >= threshold;
}

enum Way { Backward = -1, Forward = 1 };

// Moves on to the strongest of the three pixels ahead. Returns false at the border, and where the ridge has faded.
bool trace(const RidgeMap& map, EDAnchor& cursor, Way way, float threshold) {
  const int x = cursor.x, y = cursor.y;
  // The border is excluded because the three pixels ahead are read next, and the negated
  // comparison also stops at NaN.
  if (x == 0 || y == 0 || x > map.width - 2 || y > map.height - 2 || !(std::fabs(map(x, y)) >= threshold)) return false;
  const bool alongRow = map(x, y) > 0;
  // From (10, 5) on a ridge along the row, Forward looks at (11, 5), (11, 4) and (11, 6). The
  // direction is read afresh at each pixel, which is how a walk can turn a corner.
  const auto ahead = [&](int aside) {
    return EDAnchor{uint16_t(x + (alongRow ? way : aside)), uint16_t(y + (alongRow ? aside : way))};
  };
  // If several are equally strong, the first of them is taken.
  cursor = std::ranges::max({ahead(0), ahead(-1), ahead(1)}, {}, [&](EDAnchor p) { return std::fabs(map(p.x, p.y)); });
  return true;
}

}  // namespace

RidgeMap createGradMap(const Grid<vec2>& gradient) {
  RidgeMap map{gradient.width, gradient.height};
  // A gradient of (0.1, 0.3) changes mostly from row to row, so its edge runs along the row and
  // the result is 0.4; (0.3, 0.1) gives -0.4. Exact diagonals count as running along the columns.
  std::ranges::transform(gradient.values, map.values.begin(), [](vec2 g) {
    const float x = std::fabs(g.x), y = std::fabs(g.y);
    return x < y ? x + y : -(x + y);
  });
  return map;
}

std::vector<EDAnchor> sparseAnchors(const RidgeMap& map, const EDLinesParams& params) {
  std::vector<EDAnchor> anchors;
  const auto scan = [&](int x, int y) {
    if (isAnchor(map, x, y, params.anchorThreshold)) anchors.push_back({uint16_t(x), uint16_t(y)});
  };
  // The scans leave out the border, as isAnchor needs. A pixel where a scanned row and column
  // cross can be listed twice; edgeDrawing skips it once it belongs to a kept chain.
  for (int y = 1; y < map.height - 1; y += params.anchorScanInterval)
    for (int x = 1; x < map.width - 1; x++) scan(x, y);
  for (int x = 1; x < map.width - 1; x += params.anchorScanInterval)
    for (int y = 1; y < map.height - 1; y++) scan(x, y);
  return anchors;
}

std::vector<EDChain> edgeDrawing(const RidgeMap& map, const std::vector<EDAnchor>& anchors,
                                 const EDLinesParams& params) {
  Grid<uint8_t> marked{map.width, map.height};
  const auto walk = [&](EDAnchor cursor, Way way, EDChain& pixels) {
    pixels.clear();
    // The cursor has already moved when the mark is tested, so a pixel of another chain ends the
    // walk without being added. Marking during the walk also stops it at its own trail, so it
    // can't circle forever.
    while (trace(map, cursor, way, params.gradientThreshold) && !marked(cursor.x, cursor.y)) {
      pixels.push_back(cursor);
      marked(cursor.x, cursor.y) = true;
    }
  };

  // Truncated, and the chain must be longer than this: a longer side of 1024 with a ratio of 1/32
  // requires 33 pixels.
  const auto tooShort = size_t(map.longerSide() * params.minChainLengthRatio);
  std::vector<EDChain> chains;
  EDChain forward, chain;
  for (const EDAnchor anchor : anchors) {
    if (marked(anchor.x, anchor.y)) continue;
    walk(anchor, Forward, forward);
    walk(anchor, Backward, chain);
    marked(anchor.x, anchor.y) = true;
    // The backward walk leads away from the anchor. Reversing it gives one continuous order: 9, 8,
    // 7 before anchor 10 and 11, 12 after it become 7 to 12.
    std::ranges::reverse(chain);
    chain.push_back(anchor);
    chain.insert(chain.end(), forward.begin(), forward.end());
    if (chain.size() > tooShort)
      chains.push_back(chain);
    else  // a short chain frees its pixels for a longer one
      for (const auto [x, y] : chain) marked(x, y) = false;
  }
  return chains;
}

std::vector<vec2> ridgeAlong(const RidgeMap& map, const EDChain& chain) {
  std::vector<vec2> ridge;
  for (const auto [x, y] : chain) {
    const bool alongRow = map(x, y) > 0;
    const int at = alongRow ? y : x, end = alongRow ? map.height : map.width;
    // Distance to the peak of the parabola through the strengths of this pixel and its two neighbours.
    float offset = 0;
    // A pixel on the border lacks a neighbour and keeps its whole position.
    if (at > 0 && at < end - 1) {
      const auto strength = [&](int aside) { return std::fabs(alongRow ? map(x, y + aside) : map(x + aside, y)); };
      const float before = strength(-1), after = strength(1), bend = 2 * strength(0) - before - after;
      // Strengths of 0.2, 0.6 and 0.4 give a bend of 0.6 and an offset of 0.2 / 1.2, about 0.17
      // towards the stronger neighbour. Without a positive bend there is no peak. The clamp
      // matters where the pixel isn't the strongest across the ridge and the peak would land far
      // away.
      if (bend > 0) offset = std::clamp((after - before) / (2 * bend), -1.f, 1.f);
    }
    ridge.push_back(alongRow ? vec2{float(x), float(y) + offset} : vec2{float(x) + offset, float(y)});
  }
  return ridge;
}

}  // namespace VL::Perspective
