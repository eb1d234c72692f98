// Finds rough rectangles from straight lines: four lines that lie on edges between their intersections.
#include <opencv2/imgproc.hpp>
#include <span>

#include "Sightline/Vision/Picture.h"
#include "Sightline/Vision/RoughRectangles.h"

namespace vision {
namespace {

constexpr size_t kMostLines = 80, kMostShapes = 128;
constexpr float kShortestSide = 16, kLeastSupport = 0.5f;

// A straight line. Positions on it are relative to the point that is closest to the middle of the image.
class Line {
 public:
  Line(const Edges& edges, cv::Point2f origin, cv::Point2f normal, int reach)
      : origin_(origin), direction_(-normal.y, normal.x), reach_(reach), onEdgeBefore_{0} {
    for (int place = -reach; place < reach; place++)
      onEdgeBefore_.push_back(onEdgeBefore_.back() + edges.crosses(at(place), normal));
  }

  cv::Point2f at(float place) const { return origin_ + direction_ * place; }
  // True if the lines' directions differ by more than 45°.
  bool crosses(const Line& other) const { return std::abs(direction_.cross(other.direction_)) > std::sqrt(0.5); }
  float placeOf(const Line& crossing) const {
    return (crossing.origin_ - origin_).cross(crossing.direction_) / direction_.cross(crossing.direction_);
  }

  // How much of a section of the line lies on an edge.
  float support(float from, float to) const {
    const auto before = [&](float place) { return onEdgeBefore_[std::clamp(cvRound(place) + reach_, 0, 2 * reach_)]; };
    return (before(to) - before(from)) / (to - from);
  }
  bool joins(const Line& a, const Line& b) const {
    const float from = placeOf(a), to = placeOf(b);
    return std::abs(to - from) >= kShortestSide && support(from, to) >= kLeastSupport;
  }

 private:
  cv::Point2f origin_, direction_;
  int reach_;
  std::vector<int> onEdgeBefore_;
};

// A Hough transform in which the pixels of an edge only vote for lines in about the edge's direction. When a line is
// found, the votes of its pixels are withdrawn; otherwise its near duplicates would fill the list.
std::vector<Line> strongestLines(const Edges& edges) {
  constexpr int kAngles = 180, kSpread = 6;
  constexpr float kStep = kFullTurn / 2 / kAngles, kOnTheLine = 2;
  const cv::Point2f middle = cv::Point2f(cv::Point(edges.size())) / 2;
  const int reach = cvCeil(cv::norm(middle)) + 1;
  std::array<cv::Point2f, kAngles> normals;
  for (int i = 0; i < kAngles; i++) normals[i] = turned({1, 0}, i * kStep);

  struct Voter {
    cv::Point2f place;
    int angle;
  };
  cv::Mat1s votes(kAngles, 2 * reach + 2, short{0});
  const auto vote = [&](const Voter& voter, int weight) {
    for (int i = voter.angle - kSpread; i <= voter.angle + kSpread; i++) {
      const int angle = (i + 2 * kAngles) % kAngles;
      short* twoNearest = &votes(angle, cvFloor(voter.place.dot(normals[angle])) + reach);
      twoNearest[0] += weight, twoNearest[1] += weight;
    }
  };
  std::vector<cv::Point> pixels;
  cv::findNonZero(edges.traced(10), pixels);
  std::vector<Voter> voters;
  for (const cv::Point pixel : pixels) {
    voters.push_back({cv::Point2f(pixel) - middle, cvRound(directionOf(edges.gradientAt(pixel)) / kStep)});
    vote(voters.back(), 1);
  }

  std::vector<Line> lines;
  while (lines.size() < kMostLines) {
    double most = 0;
    cv::Point best;
    cv::minMaxLoc(votes, nullptr, &most, nullptr, &best);
    if (most < kShortestSide) break;
    const cv::Point2f normal = normals[best.y];
    const float distance = best.x - reach;
    lines.emplace_back(edges, middle + normal * distance, normal, reach);
    std::erase_if(voters, [&](const Voter& voter) {
      const bool belongs = std::abs(voter.place.dot(normal) - distance) <= kOnTheLine &&
                           std::abs(std::remainder(voter.angle - best.y, kAngles)) <= 3 * kSpread;
      if (belongs) vote(voter, -1);
      return belongs;
    });
  }
  return lines;
}

struct Shape {
  Corners corners;
  float merit;
};

Shape shapeWithin(const std::array<const Line*, 4>& sides) {
  Shape shape{.merit = 1};
  for (size_t i = 0; i < 4; i++) {
    const Line &side = *sides[i], &before = *sides[(i + 3) % 4], &after = *sides[(i + 1) % 4];
    shape.corners[i] = side.at(side.placeOf(before));
    shape.merit *= side.support(side.placeOf(before), side.placeOf(after));
  }
  const double area = cv::contourArea(shape.corners, true);
  if (area < 0) std::ranges::reverse(shape.corners);
  shape.merit *= std::pow(std::abs(area), 0.25);
  return shape;
}

// Adds the quadrilaterals that have the two lines as opposite sides.
void addShapesBetween(const Line& a, const Line& b, std::span<const Line> others, std::vector<Shape>& shapes) {
  std::vector<const Line*> rungs;
  for (const Line& line : others)
    if (line.crosses(a) && line.crosses(b) && line.joins(a, b)) rungs.push_back(&line);
  for (size_t i = 0; i < rungs.size(); i++)
    for (size_t j = 0; j < i; j++)
      if (a.joins(*rungs[i], *rungs[j]) && b.joins(*rungs[i], *rungs[j]))
        shapes.push_back(shapeWithin({&a, rungs[i], &b, rungs[j]}));
}

}  // namespace

std::vector<Corners> cornersOfLines(const Edges& edges) {
  const std::vector<Line> lines = strongestLines(edges);
  std::vector<Shape> shapes;
  for (size_t i = 0; i < lines.size(); i++)
    for (size_t j = i + 1; j < lines.size(); j++)
      if (!lines[i].crosses(lines[j])) addShapesBetween(lines[i], lines[j], std::span(lines).subspan(i + 1), shapes);

  std::ranges::sort(shapes, std::greater(), &Shape::merit);
  std::vector<Corners> found;
  for (size_t i = 0; i < std::min(shapes.size(), kMostShapes); i++) found.push_back(shapes[i].corners);
  return found;
}

}  // namespace vision
