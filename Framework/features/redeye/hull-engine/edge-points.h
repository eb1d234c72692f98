// The first step of the search: points on the edges of an eye's image, more exact than its pixels.
#pragma once
#include "redeye/hull-engine/edge-grid.h"
#include "redeye/hull-engine/eye-images.h"
#include "redeye/hull-engine/plane.h"

namespace VL::RedEye::HullEngine {

// The score of a colour whose steepest rise is the edge. The numbers are those that repairs store.
enum class EdgeChannel { Red = 0, RedOrWhite = 6, Yellow = 8 };

// Where the channel rises most within five pixels of the centre along a unit vector; nothing where it doesn't rise.
std::optional<LXPoint> edgePoint(const Bitmap& colors, EdgeChannel, LXPoint center, LXPoint perp);

struct EdgePoint {
  LXPoint position;
  LXPoint direction;  // along the edge, clockwise around what is red
  Line line;          // the edge, as the point's neighbours have it

  // How far the two lie off each other's lines; nothing unless both directions lead from this one to the other.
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

// A point for each pixel at which the recognition map is steep, moved onto the line that its neighbours form.
Edges findEdges(const SearchImages&, EdgeChannel, const RepairSettings&);

}  // namespace VL::RedEye::HullEngine
