// A search for sheets, cards and screens: guess at shapes of four corners, fit each, and keep those that can all be.
#include <opencv2/imgproc.hpp>

#include "Sightline/Vision/Engines.h"
#include "Sightline/Vision/Picture.h"
#include "Sightline/Vision/RectangleFitting.h"

namespace vision {
namespace {

constexpr double kLongSide = 512;  // of the picture that is searched

float areaOf(const Corners& corners) { return static_cast<float>(cv::contourArea(corners)); }

// Perspective sharpens one corner and blunts another, so the corners count together.
bool isRectangular(const Corners& corners, float toleranceInDegrees) {
  double skew = 0;
  for (size_t i = 0; i < 4; i++) {
    const cv::Point2f a = sideOf(corners, i), b = sideOf(corners, i + 1);
    if (!(a.cross(b) > 0)) return false;
    skew += std::abs(std::atan2(a.dot(b), a.cross(b))) / 4;
  }
  return skew * 360 / kFullTurn <= toleranceInDegrees;
}

// A sheet that is bent or folded is less clear than a part of it, which then vouches for it.
constexpr float kVouchedFor = 0.8f;  // of the minimum confidence

std::vector<FittedRectangle> candidatesIn(const cv::Mat& colors, const RectangleSearch& search) {
  constexpr float kRoughness = 5;  // degrees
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

// Of two that are equally clear the larger is meant: the sheet, not the picture on it.
float meritOf(const FittedRectangle& r) { return r.confidence * r.confidence * std::sqrt(areaOf(r.corners)); }

constexpr double kTouch = 4;

bool isAtEdgeOf(const Corners& whole, cv::Point2f p) { return std::abs(cv::pointPolygonTest(whole, p, true)) < kTouch; }

// A good part, such as some columns of a table or the lower half of a page. It shares sides with the whole.
bool isPartOf(const Corners& part, const Corners& whole) {
  constexpr float kLeastShare = 0.3f;
  if (areaOf(part) < kLeastShare * areaOf(whole)) return false;
  const auto isWithin = [&](cv::Point2f corner) { return cv::pointPolygonTest(whole, corner, true) >= -kTouch; };
  const auto isAtEdge = [&](cv::Point2f corner) { return isAtEdgeOf(whole, corner); };
  return std::ranges::all_of(part, isWithin) && std::ranges::count_if(part, isAtEdge) >= 2;
}

// Whether the ground lies on both sides of a line that runs on past a corner.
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

// A sheet's edge runs on past a part of it. The box around prints in line has gaps there.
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

// Two things lie side by side, or one well within the other. Otherwise one shape is made of the other's sides.
bool canBothBe(const Corners& a, const Corners& b) {
  const auto [smaller, larger] = std::ranges::minmax(a, b, {}, areaOf);
  const auto isWithin = [&](cv::Point2f corner) { return cv::pointPolygonTest(larger, corner, true) > 3; };
  if (std::ranges::all_of(smaller, isWithin)) return areaOf(smaller) < 0.6f * areaOf(larger);
  std::vector<cv::Point2f> shared;
  return cv::intersectConvexConvex(a, b, shared) < 0.1f * areaOf(smaller) &&
         cv::pointPolygonTest(larger, (smaller[0] + smaller[2]) / 2, false) < 0;
}

bool hasWantedSides(const Corners& corners, cv::Size picture, const RectangleSearch& search) {
  constexpr float kThinnest = 0.25f;  // of the minimum size
  const auto [shorter, longer] = std::minmax({(lengthOf(sideOf(corners, 0)) + lengthOf(sideOf(corners, 2))) / 2,
                                              (lengthOf(sideOf(corners, 1)) + lengthOf(sideOf(corners, 3))) / 2});
  const float least = search.minimumSize * std::min(picture.width, picture.height), ratio = shorter / longer;
  return longer >= least && shorter >= kThinnest * least && ratio >= search.minimumAspectRatio &&
         ratio <= search.maximumAspectRatio;
}

// The top side is the one that runs most nearly to the right.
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
  // Who asks for one sheet has one, whose edge may well have gaps.
  if (search.maximumCount > 1) candidates = withoutTorn(colors, candidates);
  std::ranges::sort(candidates, std::greater(), meritOf);
  // Sheets that are not wanted still rule out the shapes that borrow their sides.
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
