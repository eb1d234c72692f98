// Finds sheets of paper, cards and screens: guesses quadrilaterals, fits each to edges, and keeps those that don't
// exclude each other.
#include <opencv2/imgproc.hpp>

#include "Sightline/Vision/Engines.h"
#include "Sightline/Vision/Picture.h"
#include "Sightline/Vision/RectangleFitting.h"

namespace vision {
namespace {

constexpr double kLongSide = 512;  // to which the image is scaled for the search

float areaOf(const Corners& corners) { return static_cast<float>(cv::contourArea(corners)); }

// Perspective makes some corners sharper and others blunter, so the mean deviation is used.
bool isRectangular(const Corners& corners, float toleranceInDegrees) {
  double skew = 0;
  for (size_t i = 0; i < 4; i++) {
    const cv::Point2f a = sideOf(corners, i), b = sideOf(corners, i + 1);
    if (!(a.cross(b) > 0)) return false;
    skew += std::abs(std::atan2(a.dot(b), a.cross(b))) / 4;
  }
  return skew * 360 / kFullTurn <= toleranceInDegrees;
}

// A bent or folded sheet may have less confidence than a part of it. So its confidence may be a little below the
// minimum if a part of it reaches that.
constexpr float kVouchedFor = 0.8f;  // relative to the minimum confidence

std::vector<FittedRectangle> candidatesIn(const cv::Mat& colors, const RectangleSearch& search) {
  constexpr float kRoughness = 5;  // in degrees
  const Edges edges(colors);
  std::vector<Corners> guesses = cornersOfOutlines(colors, edges);
  if (!search.fast) std::ranges::copy(cornersOfLines(edges), std::back_inserter(guesses));
  std::vector<FittedRectangle> candidates;
  for (const Corners& guess : guesses) {
    if (!isRectangular(guess, search.quadratureTolerance + kRoughness)) continue;
    const auto fit = fitRectangle(colors, edges, guess);
    if (fit && fit->confidence >= kVouchedFor * search.minimumConfidence &&
        isRectangular(fit->corners, search.quadratureTolerance))
      candidates.push_back(*fit);
  }
  return candidates;
}

// Of two equally clear candidates, the larger one is preferred: the sheet, not the picture on it.
float meritOf(const FittedRectangle& r) { return r.confidence * r.confidence * std::sqrt(areaOf(r.corners)); }

constexpr double kTouch = 4;

bool isAtEdgeOf(const Corners& whole, cv::Point2f p) { return std::abs(cv::pointPolygonTest(whole, p, true)) < kTouch; }

// Whether a candidate is a large part of another one and shares sides with it, such as some columns of a table or the
// lower half of a page.
bool isPartOf(const Corners& part, const Corners& whole) {
  constexpr float kLeastShare = 0.3f;
  if (areaOf(part) < kLeastShare * areaOf(whole)) return false;
  const auto isWithin = [&](cv::Point2f corner) { return cv::pointPolygonTest(whole, corner, true) >= -kTouch; };
  const auto isAtEdge = [&](cv::Point2f corner) { return isAtEdgeOf(whole, corner); };
  return std::ranges::all_of(part, isWithin) && std::ranges::count_if(part, isAtEdge) >= 2;
}

// Whether the edge ends past a corner: the colour is the same on both sides of the extended line.
bool hasGapPast(const cv::Mat3b& colors, cv::Point2f corner, cv::Point2f ahead) {
  constexpr int kReach = 6, kSameColor = 10;
  constexpr float kAside = 2.5f;
  const cv::Point2f aside = cv::Point2f(-ahead.y, ahead.x) * kAside;
  for (int step = 1; step <= kReach; step++) {
    const cv::Point a = corner + ahead * step + aside, b = corner + ahead * step - aside;
    const cv::Rect picture({}, colors.size());
    if (picture.contains(a) && picture.contains(b) && cv::norm(colors(a), colors(b), cv::NORM_INF) < kSameColor)
      return true;
  }
  return false;
}

// Whether `whole` is only a box around several aligned things, such as prints. Then its edge has gaps next to the part;
// the edge of a real sheet continues.
bool isTornBeside(const cv::Mat3b& colors, const Corners& part, const Corners& whole) {
  constexpr float kAhead = 10;
  int gaps = 0;
  for (size_t i = 0; i < 4; i++)
    for (const size_t next : {i + 1, i + 3}) {
      const cv::Point2f from = part[next % 4], corner = part[i], ahead = (corner - from) / lengthOf(corner - from);
      if (!isAtEdgeOf(whole, from) || !isAtEdgeOf(whole, corner) || !isAtEdgeOf(whole, corner + ahead * kAhead))
        continue;
      if (!hasGapPast(colors, corner, ahead)) return false;
      gaps++;
    }
  return gaps > 0;
}

std::vector<FittedRectangle> withoutTorn(const cv::Mat& colors, const std::vector<FittedRectangle>& candidates) {
  std::vector<FittedRectangle> sheets;
  std::ranges::copy_if(candidates, std::back_inserter(sheets), [&](const FittedRectangle& whole) {
    return std::ranges::none_of(candidates, [&](const FittedRectangle& part) {
      return areaOf(part.corners) < areaOf(whole.corners) && isPartOf(part.corners, whole.corners) &&
             isTornBeside(colors, part.corners, whole.corners);
    });
  });
  return sheets;
}

const FittedRectangle& wholeOf(const FittedRectangle& part, const std::vector<FittedRectangle>& candidates) {
  const auto sizeOf = [](const FittedRectangle& r) { return std::sqrt(r.confidence) * areaOf(r.corners); };
  const FittedRectangle* whole = &part;
  for (const FittedRectangle& c : candidates)
    if (sizeOf(c) > sizeOf(*whole) && isPartOf(part.corners, c.corners)) whole = &c;
  return *whole;
}

// Whether both candidates can be real: they lie side by side, or one is well inside the other. Otherwise one is made of
// the other's sides.
bool canBothBe(const Corners& a, const Corners& b) {
  const auto [smaller, larger] = std::ranges::minmax(a, b, {}, areaOf);
  const auto isWithin = [&](cv::Point2f corner) { return cv::pointPolygonTest(larger, corner, true) > 3; };
  if (std::ranges::all_of(smaller, isWithin)) return areaOf(smaller) < 0.6f * areaOf(larger);
  std::vector<cv::Point2f> shared;
  return cv::intersectConvexConvex(a, b, shared) < 0.1f * areaOf(smaller) &&
         cv::pointPolygonTest(larger, (smaller[0] + smaller[2]) / 2, false) < 0;
}

bool hasWantedSides(const Corners& corners, cv::Size picture, const RectangleSearch& search) {
  constexpr float kThinnest = 0.25f;  // relative to the minimum size
  const auto [shorter, longer] = std::minmax({(lengthOf(sideOf(corners, 0)) + lengthOf(sideOf(corners, 2))) / 2,
                                              (lengthOf(sideOf(corners, 1)) + lengthOf(sideOf(corners, 3))) / 2});
  const float least = search.minimumSize * std::min(picture.width, picture.height), ratio = shorter / longer;
  return longer >= least && shorter >= kThinnest * least && ratio >= search.minimumAspectRatio &&
         ratio <= search.maximumAspectRatio;
}

// Converts to the image's pixels. The top side is the one that is closest to horizontal, running to the right.
Quadrilateral inPicture(const FittedRectangle& fit, cv::Size searched, cv::Size picture) {
  const auto tilt = [&](size_t i) { return std::abs(directionOf(sideOf(fit.corners, i))); };
  const size_t first = std::ranges::min({0, 1, 2, 3}, {}, tilt);
  const auto at = [&](size_t i) {
    const cv::Point2f p = fit.corners[(first + i) % 4];
    return Point{(p.x + 0.5f) * picture.width / searched.width, (p.y + 0.5f) * picture.height / searched.height};
  };
  return {at(0), at(1), at(2), at(3), fit.confidence};
}

}  // namespace

std::vector<Quadrilateral> findRectangles(const Pixels& pixels, const RectangleSearch& search) {
  const cv::Mat picture = uprightColors(pixels);
  const double scale = kLongSide / std::max(picture.cols, picture.rows);
  const cv::Size size(std::max(1, cvRound(picture.cols * scale)), std::max(1, cvRound(picture.rows * scale)));
  cv::Mat colors;
  cv::GaussianBlur(resized(picture, size), colors, {3, 3}, 0);

  std::vector<FittedRectangle> candidates = candidatesIn(colors, search);
  // If only one sheet is wanted, gaps in its edge are accepted.
  if (search.maximumCount > 1) candidates = withoutTorn(colors, candidates);
  std::ranges::sort(candidates, std::greater(), meritOf);
  // Sheets outside the requested sizes still exclude candidates that share their sides.
  std::vector<Corners> real;
  std::vector<Quadrilateral> found;
  const auto isNew = [&](const FittedRectangle& c) {
    return std::ranges::all_of(real, [&](const Corners& better) { return canBothBe(better, c.corners); });
  };
  for (const FittedRectangle& clear : candidates) {
    if (found.size() == search.maximumCount) break;
    if (clear.confidence < search.minimumConfidence || !isNew(clear)) continue;
    const FittedRectangle& whole = wholeOf(clear, candidates);
    const FittedRectangle c{(isNew(whole) ? whole : clear).corners, clear.confidence};
    real.push_back(c.corners);
    if (hasWantedSides(c.corners, size, search)) found.push_back(inPicture(c, size, picture.size()));
  }
  return found;
}

}  // namespace vision
