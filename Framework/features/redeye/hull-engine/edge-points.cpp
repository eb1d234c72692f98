/*
 * Turns the gradient of the recognition map into a list of edge points with fitted lines. Each
 * steep pixel of the gradient is a starting place, from which the colour image is sampled across
 * the edge to find where the chosen score rises fastest. The points found go into a list and a
 * grid under the same numbers. Once all are known, each gets a line fitted through its
 * neighbourhood and is then moved onto it.
 */
#include "redeye/hull-engine/edge-points.h"

#include "redeye/bitmap/lookup.h"

namespace VL::RedEye::HullEngine {
namespace {

// Multiplies two bytes that stand for 0 to 1.
int32_t product(int32_t u, int32_t v) { return (u * v * 257) >> 16; }

// Works in integers with 12 fractional bits, where 4096 stands for 1. For r = 100 and g = 50,
// `red` is 574679 >> 12 = 140. RedOrWhite adds 0.4 times the product of all three colours, which
// lifts pure white from 204 to the limit of 255.
int32_t channelValue(EdgeChannel channel, int32_t r, int32_t g, int32_t b) {
  const int32_t red = (8192 * r - 4915 * g + 1229) >> 12;  // 2 r - 1.2 g
  if (channel == EdgeChannel::Red) return clampToByte(red);
  if (channel == EdgeChannel::RedOrWhite) return clampToByte(red + ((1638 * product(product(r, g), b) + 2048) >> 12));

  const auto [low, high] = std::minmax({r, g, b});
  const int32_t sum = high + low;
  const int32_t saturation = std::min((high - low) * 255 / std::max(sum < 256 ? sum : 510 - sum, 1), 255);
  const int32_t luma = (1225 * r + 2404 * g + 467 * b + 2048) >> 12;
  return clampToByte(((high - low) * product(product(product(r, g), saturation), luma) * 1028) >> 16);
}

// Fits a line through a point and its neighbours, by regression along the axis on which they spread further.
Line regression(const Edges& edges, size_t i, double radius) {
  // The sums start with the point itself, because forEachNear leaves it out.
  const LXPoint own = edges.points[i].position;
  LXPoint sum = own, low = own, high = own;
  double count = 1;
  edges.forEachNear(i, radius, [&](size_t j) {
    const LXPoint p = edges.points[j].position;
    sum = sum + p;
    low = {std::min(low.x, p.x), std::min(low.y, p.y)};
    high = {std::max(high.x, p.x), std::max(high.y, p.y)};
    count++;
  });

  const LXPoint mean = sum * (1 / count);
  // If the points spread further in y, x is fitted as a function of y. A vertical edge thus has
  // slope 0 and not an infinite one.
  const bool upright = high.x - low.x <= high.y - low.y;
  double products = 0, squares = 0;
  edges.forEachNear(i, radius, [&](size_t j) {
    const LXPoint d = edges.points[j].position - mean;
    products += d.x * d.y;
    squares += upright ? d.y * d.y : d.x * d.x;
  });
  const double slope = squares > 0 ? products / squares : 0;
  const LXPoint normal = unit(upright ? LXPoint{-1, slope} : LXPoint{slope, -1});
  return {normal, -dot(normal, mean)};
}

// Subtracts the signed distance along the normal. A line has two directions, so the one that
// agrees with the earlier direction is kept, and with it the sense of rotation.
void moveOntoLine(EdgePoint& p) {
  const LXPoint along{p.line.normal.y, -p.line.normal.x};
  p.position = p.position - p.line.normal * p.line(p.position);
  p.direction = along * (dot(along, p.direction) >= 0 ? 1 : -1);
}

}  // namespace

std::optional<LXPoint> edgePoint(const Bitmap& colors, EdgeChannel channel, LXPoint center, LXPoint perp) {
  constexpr int kReach = 7;
  int32_t v[2 * kReach + 1];
  for (int k = 0; k <= 2 * kReach; k++) {
    const LXPoint p = center + perp * (k - kReach);
    const auto [b, g, r, alpha] = bilinearARGB8LookupComponents(colors, float(p.x), float(p.y));
    v[k] = channelValue(channel, r, g, b);
  }

  // A level is the weighted sum of two samples: 1.5 times the near one, plus the far one.
  const auto level = [&](int near, int far) { return ((3 * v[near] + 1) >> 1) + v[far]; };
  // Compares the levels on both sides of sample k. It reaches two samples each way, so k must stay
  // between 2 and 12, which is five pixels from the centre.
  const auto rise = [&](int k) { return level(k + 1, k + 2) - level(k - 1, k - 2); };
  int steepest = 2;
  for (int k = 3; k <= 2 * kReach - 2; k++)
    if (rise(k) > rise(steepest)) steepest = k;
  if (rise(steepest) <= 0) return std::nullopt;

  // The edge is where half of the rise is reached.
  const double before = level(steepest - 1, steepest - 2), middle = level(steepest, steepest),
               after = level(steepest + 1, steepest + 2), half = (before + after) / 2;
  // Interpolates between the middle level and the neighbour on the other side of half. With levels
  // 0, 80 and 100 the offset is (50 - 80) / 80 = -0.375. The rise is positive, so neither divisor
  // can be zero.
  const double offset = middle > half ? (half - middle) / (middle - before) : (half - middle) / (after - middle);
  return center + perp * (steepest - kReach + offset);
}

Edges findEdges(const SearchImages& images, EdgeChannel channel, const RepairSettings& settings) {
  const Bitmap& gradient = images.gradient;
  Edges edges{{}, EdgeGrid(gradient.bounds())};
  for (int32_t y = 1; y < gradient.height - 1; y++)
    for (int32_t x = 1; x < gradient.width - 1; x++) {
      const float magnitude = gradient.pixel<float>(x, y)[2], angle = gradient.pixel<float>(x, y)[3];
      if (!(magnitude > settings.minMagnitude)) continue;
      const LXPoint along = direction(-angle), uphill{-along.y, along.x};
      if (const auto p = edgePoint(images.colors, channel, {double(x), double(y)}, uphill)) {
        // List and grid must grow together: the grid numbers points in the order of insertion, and
        // these numbers are used as indices into the list.
        edges.points.push_back({*p, along});
        edges.grid.insert(*p);
      }
    }

  for (size_t i = 0; i < edges.points.size(); i++)
    edges.points[i].line = regression(edges, i, settings.regressionRadius);
  // Moving waits until every line is fitted, since a regression reads the positions of the
  // neighbours and would otherwise mix moved points with unmoved ones.
  for (EdgePoint& p : edges.points) moveOntoLine(p);
  return edges;
}

}  // namespace VL::RedEye::HullEngine
