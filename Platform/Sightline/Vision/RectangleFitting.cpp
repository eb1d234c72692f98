#include "Sightline/Vision/RectangleFitting.h"

#include <opencv2/imgproc.hpp>

#include "Sightline/Vision/Picture.h"

namespace vision {
namespace {

cv::Point2f inwardsOf(cv::Point2f side) { return cv::Point2f(-side.y, side.x) / lengthOf(side); }

struct Side {
  cv::Point2f point, direction;
  float support;  // the part of it that lies on an edge
};

// The line through the edges within reach of a rough side.
std::optional<Side> sideOnEdges(const Edges& edges, cv::Point2f start, cv::Point2f run, int reach) {
  constexpr int kProbes = 48;
  constexpr float kCorner = 0.04f;  // may be rounded or folded
  if (lengthOf(run) < 1) return std::nullopt;
  std::vector<cv::Point2f> points;
  for (int i = 0; i < kProbes; i++) {
    // More of them towards the ends, which is where lines that belong to different things fail to meet.
    const float along = 0.5f - (0.5f - kCorner) * std::cos(kFullTurn / 2 * (i + 0.5f) / kProbes);
    if (const auto edge = edges.strongestNear(start + run * along, inwardsOf(run), reach)) points.push_back(*edge);
  }
  // A wide reach also catches other edges, which lie farthest from the first line.
  for (bool trimmed = reach == 1; points.size() >= kProbes / 4; trimmed = true) {
    cv::Vec4f line;
    cv::fitLine(points, line, cv::DIST_L2, 0, 0, 0);
    const Side side{{line[2], line[3]}, {line[0], line[1]}, static_cast<float>(points.size()) / kProbes};
    if (trimmed) return side;
    std::ranges::sort(points, {}, [&](cv::Point2f p) { return std::abs(side.direction.cross(p - side.point)); });
    points.resize(points.size() * 2 / 3);
  }
  return std::nullopt;
}

// Its confidence tells only how much of the sides lies on edges.
std::optional<FittedRectangle> onEdges(const Edges& edges, const Corners& rough, int reach) {
  std::array<Side, 4> sides;
  for (size_t i = 0; i < 4; i++) {
    const auto side = sideOnEdges(edges, rough[i], sideOf(rough, i), reach);
    if (!side) return std::nullopt;
    sides[i] = *side;
  }
  Corners corners;
  float meanSupport = 0, leastSupport = 1;
  for (size_t i = 0; i < 4; i++) {
    const Side &a = sides[(i + 3) % 4], &b = sides[i];
    const double sine = a.direction.cross(b.direction);
    if (std::abs(sine) < 0.1) return std::nullopt;
    corners[i] = a.point + a.direction * ((b.point - a.point).cross(b.direction) / sine);
    meanSupport += b.support / 4;
    leastSupport = std::min(leastSupport, b.support);
  }
  return FittedRectangle{corners, meanSupport * leastSupport};
}

// The part of the margin just inside the sides that has one colour.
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
  // In a busy picture some edge is near nearly everywhere, so only a second, narrow fit tells how good the first is.
  const auto first = onEdges(edges, rough, 3);
  auto fit = first ? onEdges(edges, first->corners, 1) : std::nullopt;
  if (!fit) return std::nullopt;
  // A sheet's edge has gaps where the ground is of its colour. Without an even margin, gaps rather mean that the sides
  // belong to different things.
  const float sheetLike = std::pow(evenness(colors, fit->corners), 4.f);
  fit->confidence = std::pow(fit->confidence, std::lerp(3.5f, 0.7f, sheetLike));
  return fit;
}

}  // namespace vision
