// Sheets, cards and screens: outlines with four corners, moved onto the edges of the picture and judged by them.
#include <opencv2/imgproc.hpp>
#include <optional>

#include "Sightline/Vision/Engines.h"
#include "Sightline/Vision/Picture.h"

namespace vision {
namespace {

constexpr double kLongSide = 512;  // of the picture that is searched

// Clockwise, in OpenCV's coordinates: whole numbers are the centres of pixels.
using Corners = std::array<cv::Point2f, 4>;

struct Candidate {
  Corners corners;
  float confidence;
};

float lengthOf(cv::Point2f v) { return std::hypot(v.x, v.y); }
cv::Point2f sideOf(const Corners& corners, size_t i) { return corners[(i + 1) % 4] - corners[i % 4]; }
float areaOf(const Corners& corners) { return static_cast<float>(cv::contourArea(corners)); }

// Pictures of two values, in each of which another kind of sheet has a closed outline.
std::vector<cv::Mat> outlinePictures(const cv::Mat& colors, bool fast) {
  std::vector<cv::Mat> pictures;
  for (const double threshold : {20, 60}) {
    cv::Mat edges;
    cv::Canny(colors, edges, threshold, 3 * threshold);
    cv::dilate(edges, pictures.emplace_back(), cv::Mat());
  }
  if (fast) return pictures;
  std::vector<cv::Mat> channels;
  cv::split(colors, channels);
  for (const cv::Mat& channel : channels) {
    cv::threshold(channel, pictures.emplace_back(), 0, 255, cv::THRESH_BINARY | cv::THRESH_OTSU);
    cv::adaptiveThreshold(channel, pictures.emplace_back(), 255, cv::ADAPTIVE_THRESH_MEAN_C, cv::THRESH_BINARY, 51, 5);
  }
  return pictures;
}

std::vector<Corners> fourCorneredOutlines(const cv::Mat& twoValued) {
  constexpr size_t kShortestOutline = 40;
  std::vector<std::vector<cv::Point>> outlines;
  cv::findContours(twoValued, outlines, cv::RETR_LIST, cv::CHAIN_APPROX_NONE);
  std::vector<Corners> found;
  for (const auto& outline : outlines) {
    if (outline.size() < kShortestOutline) continue;
    std::vector<cv::Point> hull, p;
    cv::convexHull(outline, hull);
    cv::approxPolyDP(hull, p, 0.02 * cv::arcLength(hull, true), true);
    if (p.size() == 4) found.push_back({p[0], p[1], p[2], p[3]});
  }
  return found;
}

// How strongly the colours change, and in which direction.
class Edges {
 public:
  explicit Edges(const cv::Mat& colors) {
    cv::Sobel(colors, dx_, CV_32F, 1, 0);
    cv::Sobel(colors, dy_, CV_32F, 0, 1);
  }

  // The strongest edge that crosses the normal within a few pixels of the point.
  std::optional<cv::Point2f> near(cv::Point2f point, cv::Point2f normal) const {
    constexpr int kReach = 4;
    constexpr float kWeakest = 24;
    float strengths[2 * kReach + 1];
    for (int i = -kReach; i <= kReach; i++) strengths[i + kReach] = strengthAt(point + normal * i, normal);
    const float* peak = std::max_element(strengths + 1, strengths + 2 * kReach);
    if (*peak < kWeakest) return std::nullopt;
    const float curvature = peak[-1] - 2 * peak[0] + peak[1];
    const float between = curvature < 0 ? std::clamp((peak[-1] - peak[1]) / (2 * curvature), -1.f, 1.f) : 0;
    return point + normal * (static_cast<float>(peak - strengths - kReach) + between);
  }

 private:
  float strengthAt(cv::Point2f p, cv::Point2f normal) const {
    const int x = cvFloor(p.x), y = cvFloor(p.y);
    if (x < 0 || y < 0 || x + 1 >= dx_.cols || y + 1 >= dx_.rows) return 0;
    const auto across = [&](int row, int column) { return dx_(row, column) * normal.x + dy_(row, column) * normal.y; };
    const float u = p.x - x, v = p.y - y;
    const cv::Vec3f change = (across(y, x) * (1 - u) + across(y, x + 1) * u) * (1 - v) +
                             (across(y + 1, x) * (1 - u) + across(y + 1, x + 1) * u) * v;
    return std::max({std::abs(change[0]), std::abs(change[1]), std::abs(change[2])});
  }

  cv::Mat3f dx_, dy_;
};

struct Side {
  cv::Point2f point, direction;
  float support;  // the part of it that lies on an edge
};

std::optional<Side> sideOnEdges(const Edges& edges, cv::Point2f start, cv::Point2f run) {
  constexpr int kProbes = 32;
  constexpr float kCorner = 0.08f;  // may be rounded or folded
  constexpr float kOnTheLine = 1.5f;
  const cv::Point2f normal = cv::Point2f(-run.y, run.x) / lengthOf(run);
  std::vector<cv::Point2f> points;
  for (int i = 0; i < kProbes; i++)
    if (const auto edge = edges.near(start + run * std::lerp(kCorner, 1 - kCorner, i / (kProbes - 1.f)), normal))
      points.push_back(*edge);
  if (points.size() < kProbes / 4) return std::nullopt;

  cv::Vec4f line;
  cv::fitLine(points, line, cv::DIST_HUBER, 0.5, 0.01, 0.01);
  Side side{{line[2], line[3]}, {line[0], line[1]}, 0};
  for (const cv::Point2f& p : points)
    if (std::abs(side.direction.cross(p - side.point)) < kOnTheLine) side.support += 1.f / kProbes;
  return side;
}

std::optional<Candidate> fitted(const Edges& edges, const Corners& rough) {
  std::array<Side, 4> sides;
  for (size_t i = 0; i < 4; i++) {
    const auto side = sideOnEdges(edges, rough[i], sideOf(rough, i));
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
  return Candidate{corners, meanSupport * leastSupport};
}

bool isWanted(const Corners& corners, cv::Size picture, const RectangleSearch& search) {
  constexpr float kThinnest = 0.25f;  // of the minimum size
  const auto [shorter, longer] = std::minmax({(lengthOf(sideOf(corners, 0)) + lengthOf(sideOf(corners, 2))) / 2,
                                              (lengthOf(sideOf(corners, 1)) + lengthOf(sideOf(corners, 3))) / 2});
  const float least = search.minimumSize * std::min(picture.width, picture.height), ratio = shorter / longer;
  if (longer < least || shorter < kThinnest * least) return false;
  if (ratio < search.minimumAspectRatio || ratio > search.maximumAspectRatio) return false;
  // Perspective sharpens one corner and blunts another, so the corners count together.
  double skew = 0;
  for (size_t i = 0; i < 4; i++) {
    const cv::Point2f a = sideOf(corners, i), b = sideOf(corners, i + 1);
    if (a.cross(b) <= 0) return false;
    skew += std::abs(std::atan2(a.dot(b), a.cross(b))) * 360 / kFullTurn / 4;
  }
  return skew <= search.quadratureTolerance;
}

bool areOneRectangle(const Corners& a, const Corners& b) {
  std::vector<cv::Point2f> outline;
  const float shared = cv::intersectConvexConvex(a, b, outline);
  return shared > 0.6f * (areaOf(a) + areaOf(b) - shared);
}

// Of two that are equally clear the larger is meant: the sheet, not the picture on it.
float meritOf(const Candidate& c) { return c.confidence * c.confidence * std::pow(areaOf(c.corners), 0.25f); }

// The top side is the one that runs most nearly to the right.
Quadrilateral inPicture(const Candidate& candidate, cv::Size searched, cv::Size picture) {
  Corners corners = candidate.corners;
  const auto tilt = [&](size_t i) { return std::abs(directionOf(sideOf(corners, i))); };
  std::ranges::rotate(corners, corners.begin() + std::ranges::min({0, 1, 2, 3}, {}, tilt));
  const auto at = [&](size_t i) {
    return Point{(corners[i].x + 0.5f) * picture.width / searched.width,
                 (corners[i].y + 0.5f) * picture.height / searched.height};
  };
  return {at(0), at(1), at(2), at(3), candidate.confidence};
}

}  // namespace

std::vector<Quadrilateral> findRectangles(const Pixels& pixels, const RectangleSearch& search) {
  const cv::Mat picture = uprightColors(pixels);
  const double scale = kLongSide / std::max(picture.cols, picture.rows);
  const cv::Size size(std::max(1, cvRound(picture.cols * scale)), std::max(1, cvRound(picture.rows * scale)));
  cv::Mat colors;
  cv::GaussianBlur(resized(picture, size), colors, {3, 3}, 0);

  const Edges edges(colors);
  std::vector<Candidate> candidates;
  for (const cv::Mat& twoValued : outlinePictures(colors, search.fast))
    for (const Corners& rough : fourCorneredOutlines(twoValued))
      if (const auto c = fitted(edges, rough);
          c && c->confidence >= search.minimumConfidence && isWanted(c->corners, size, search))
        candidates.push_back(*c);
  std::ranges::sort(candidates, std::greater(), meritOf);

  std::vector<Corners> kept;
  std::vector<Quadrilateral> found;
  for (const Candidate& c : candidates) {
    if (found.size() == search.maximumCount) break;
    if (std::ranges::any_of(kept, [&](const Corners& better) { return areOneRectangle(better, c.corners); })) continue;
    kept.push_back(c.corners);
    found.push_back(inPicture(c, size, picture.size()));
  }
  return found;
}

}  // namespace vision
