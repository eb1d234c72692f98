#include "Sightline/Vision/RectangleFitting.h"

#include <opencv2/imgproc.hpp>

#include "Sightline/Vision/Picture.h"

namespace vision {
namespace {

cv::Point2f inwardsOf(cv::Point2f side) { return cv::Point2f(-side.y, side.x) / lengthOf(side); }

constexpr int kProbes = 48;  // positions on each side where an edge is searched
constexpr size_t kLeastProbes = kProbes / 4;

// How far a side curves inwards from a straight line, because the sheet isn't flat.
struct Bend {
  float atEnds = 0, inMiddle = 0;
  float at(float along) const { return std::lerp(atEnds, inMiddle, 4 * along * (1 - along)); }
};

// A line fitted to a side.
struct Side {
  cv::Point2f point, direction;
  float support;  // the part of the side that lies on an edge
  float bend = 0;
};

// Searches edges near a rough side. Returns their positions with the bend removed, as if the side were straight.
std::vector<cv::Point2f> edgesAlong(const Edges& edges, cv::Point2f start, cv::Point2f run, Bend bend, int reach) {
  constexpr float kCorner = 0.04f;  // corners may be rounded or folded
  const cv::Point2f inwards = inwardsOf(run);
  std::vector<cv::Point2f> points;
  for (int i = 0; i < kProbes; i++) {
    // There are more probes near the ends, because that is where lines of different objects don't meet.
    const float along = 0.5f - (0.5f - kCorner) * std::cos(kFullTurn / 2 * (i + 0.5f) / kProbes);
    const cv::Point2f aside = inwards * (bend.at(along) - bend.atEnds);
    if (const auto edge = edges.strongestNear(start + run * along + inwards * bend.at(along), inwards, reach))
      points.push_back(*edge - aside);
  }
  return points;
}

Side lineThrough(const std::vector<cv::Point2f>& points) {
  cv::Vec4f line;
  cv::fitLine(points, line, cv::DIST_L2, 0, 0, 0);
  return {{line[2], line[3]}, {line[0], line[1]}, static_cast<float>(points.size()) / kProbes};
}

// The bend for which most of the side seems to lie on edges.
Bend likelyBend(const Edges& edges, cv::Point2f start, cv::Point2f run) {
  constexpr int kGlances = 16, kGain = 3;
  constexpr float kStep = 4, kMost = 0.03f;  // in pixels; relative to the side's length
  const cv::Point2f inwards = inwardsOf(run);
  const auto seen = [&](Bend bend) {
    int count = 0;
    for (int i = 0; i < kGlances; i++) {
      const float along = (i + 0.5f) / kGlances;
      count += edges.crosses(start + run * along + inwards * bend.at(along), inwards);
    }
    return count;
  };
  Bend best;
  int most = seen(best) + kGain - 1;
  for (float size = kStep; size <= kMost * lengthOf(run); size += kStep)
    // The rough side may run through the ends of the bent one or through its middle.
    for (const Bend bend :
         {Bend{0, size}, Bend{0, -size}, Bend{-size * 2 / 3, size / 3}, Bend{size * 2 / 3, -size / 3}})
      if (const int count = seen(bend); count > most) most = count, best = bend;
  return best;
}

std::optional<Side> roughSide(const Edges& edges, cv::Point2f start, cv::Point2f run) {
  const Bend bend = likelyBend(edges, start, run);
  std::vector<cv::Point2f> points = edgesAlong(edges, start, run, bend, 3);
  if (points.size() < kLeastProbes) return std::nullopt;
  // With a wide search range, some points belong to other edges. Those are the farthest from the first line,
  // and are dropped.
  const Side first = lineThrough(points);
  std::ranges::sort(points, {}, [&](cv::Point2f p) { return std::abs(first.direction.cross(p - first.point)); });
  points.resize(points.size() * 2 / 3);
  if (points.size() < kLeastProbes) return std::nullopt;
  Side side = lineThrough(points);
  side.bend = bend.inMiddle - bend.atEnds;
  return side;
}

std::optional<Side> fineSide(const Edges& edges, cv::Point2f start, cv::Point2f run, float bend) {
  constexpr size_t kEnough = kProbes * 9 / 10, kGain = kProbes / 12;
  constexpr float kLong = 200;  // pixels; shorter sides bend by less than 2 pixels
  std::vector<cv::Point2f> points = edgesAlong(edges, start, run, {0, bend}, 1);
  if (lengthOf(run) >= kLong && points.size() >= kProbes / 2 && points.size() < kEnough)
    for (const float other : {bend - 2, bend + 2})
      if (auto others = edgesAlong(edges, start, run, {0, other}, 1); others.size() >= points.size() + kGain)
        points = std::move(others);
  return points.size() < kLeastProbes ? std::nullopt : std::optional(lineThrough(points));
}

struct Shape {
  Corners corners;
  std::array<float, 4> bends;  // the bend of the side that begins at each corner
  float confidence;            // based only on how much of the sides lies on edges
};

template <class F>
std::optional<Shape> shapeOnEdges(const Corners& rough, const F& fitSide) {
  std::array<Side, 4> sides;
  for (size_t i = 0; i < 4; i++) {
    const cv::Point2f run = sideOf(rough, i);
    const std::optional<Side> side = lengthOf(run) < 1 ? std::nullopt : fitSide(i, rough[i], run);
    if (!side) return std::nullopt;
    sides[i] = *side;
  }
  Shape shape;
  float meanSupport = 0, leastSupport = 1;
  for (size_t i = 0; i < 4; i++) {
    const Side &a = sides[(i + 3) % 4], &b = sides[i];
    const double sine = a.direction.cross(b.direction);
    if (std::abs(sine) < 0.1) return std::nullopt;
    shape.corners[i] = a.point + a.direction * ((b.point - a.point).cross(b.direction) / sine);
    shape.bends[i] = b.bend;
    meanSupport += b.support / 4;
    leastSupport = std::min(leastSupport, b.support);
  }
  shape.confidence = meanSupport * leastSupport;
  return shape;
}

// How much of the margin just inside the sides has the same colour.
float evenness(const cv::Mat3b& colors, const Corners& corners) {
  constexpr int kProbes = 24, kLikeColor = 20;
  constexpr float kDepth = 3;
  std::vector<cv::Vec3i> margin;
  for (size_t i = 0; i < 4; i++) {
    const cv::Point2f run = sideOf(corners, i);
    for (int probe = 1; probe <= kProbes; probe++) {
      const cv::Point p = corners[i] + run * (probe / (kProbes + 1.f)) + inwardsOf(run) * kDepth;
      if (cv::Rect({}, colors.size()).contains(p)) margin.push_back(colors(p));
    }
  }
  std::ranges::sort(margin, {}, [](const cv::Vec3i& c) { return c[0] + c[1] + c[2]; });
  const auto isLikeMedian = [&](const cv::Vec3i& c) {
    const cv::Vec3i d = c - margin[margin.size() / 2];
    return std::max({std::abs(d[0]), std::abs(d[1]), std::abs(d[2])}) <= kLikeColor;
  };
  return static_cast<float>(std::ranges::count_if(margin, isLikeMedian)) / (4 * kProbes);
}

}  // namespace

std::optional<FittedRectangle> fitRectangle(const cv::Mat& colors, const Edges& edges, const Corners& rough) {
  // In a busy image there is an edge near almost any line. So only a second fit with a narrow range shows how good
  // the first one is.
  const auto first =
      shapeOnEdges(rough, [&](size_t, cv::Point2f start, cv::Point2f run) { return roughSide(edges, start, run); });
  if (!first) return std::nullopt;
  const auto second = shapeOnEdges(first->corners, [&](size_t i, cv::Point2f start, cv::Point2f run) {
    return fineSide(edges, start, run, first->bends[i]);
  });
  if (!second) return std::nullopt;
  // If sides may bend, those of different objects meet more easily.
  const bool isBent = std::ranges::any_of(first->bends, [](float bend) { return bend != 0; });
  FittedRectangle fit{second->corners, second->confidence * (isBent ? 0.95f : 1)};
  // A sheet's edge has gaps where the background has the same colour. But if the margin isn't of one colour, gaps are a
  // sign that the sides belong to different objects.
  const float sheetLike = std::pow(evenness(colors, fit.corners), 4.f);
  fit.confidence = std::pow(fit.confidence, std::lerp(3.5f, 0.7f, sheetLike));
  return fit;
}

}  // namespace vision
