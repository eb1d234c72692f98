// The first step of the pupil search: edge points in the image of an eye, with subpixel accuracy.
#pragma once
#include "redeye/hull-engine/edge-grid.h"
#include "redeye/hull-engine/eye-images.h"
#include "redeye/hull-engine/plane.h"

namespace VL::RedEye::HullEngine {

// The score, worked out from a pixel's colour, in which edges are located. Stored repairs hold these numbers.
enum class EdgeChannel { Red = 0, RedOrWhite = 6, Yellow = 8 };

// Returns the position of the channel's steepest rise along the unit vector `perp`, within five pixels of the centre;
// nothing if it doesn't rise.
std::optional<LXPoint> edgePoint(const Bitmap& colors, EdgeChannel, LXPoint center, LXPoint perp);

struct EdgePoint {
  LXPoint position;
  LXPoint direction;  // along the edge, clockwise around what is red
  Line line;          // the edge, fitted through the point and its neighbours

  // Returns how far the two points lie off each other's lines, in total; nothing unless both directions lead from this
  // point to `next`.
  std::optional<double> misalignmentTo(const EdgePoint& next) const {
    const LXPoint step = next.position - position;
    if (dot(direction, step) <= 0 || dot(step, next.direction) <= 0) return std::nullopt;
    return std::abs(line(next.position)) + std::abs(next.line(position));
  }
};

struct Edges {
  std::vector<EdgePoint> points;
  EdgeGrid grid;

  // Visits the index of each other point within the radius.
  void forEachNear(size_t i, double radius, auto&& visit) const {
    grid.forEachAround(points[i].position, radius, [&](size_t j) {
      const LXPoint d = points[j].position - points[i].position;
      if (j != i && dot(d, d) <= radius * radius) visit(j);
    });
  }
};

// Returns a point for each pixel at which the recognition map is steep, moved onto the line fitted through its
// neighbours.
Edges findEdges(const SearchImages&, EdgeChannel, const RepairSettings&);

}  // namespace VL::RedEye::HullEngine
