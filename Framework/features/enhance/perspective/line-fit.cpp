#include "enhance/perspective/line-fit.h"

#include <algorithm>

namespace VL::Perspective {
namespace {

// The regression over a growing run of pixels. Its sums are doubles: far from the origin floats lose the slope.
class LSR {
 public:
  explicit LSR(std::span<const vec2> places) : places_(places), low_(places[0]), high_(places[0]) {
    for (const vec2 p : places) accumulate(p);
    updateFit();
    for (const vec2 p : places) squaredResiduals_ += squaredResidual(p);
  }

  size_t count() const { return places_.size(); }
  double error() const { return squaredResiduals_ / double(count()); }

  // Adds the next pixel of the chain. Its distance is measured to the line as it is, so that a curve soon ends the run.
  void extend() {
    places_ = {places_.data(), count() + 1};
    accumulate(places_.back());
    squaredResiduals_ += squaredResidual(places_.back());
  }

  // Removes the last pixels that are off the line. A run continues around a corner until its error is too large, and
  // the pixels there would turn the line.
  Segment finish(size_t fewest = 2) {
    updateFit();
    while (count() > fewest && !(squaredResidual(places_.back()) <= kLargestOffset * kLargestOffset)) {
      addToSums(places_.back(), -1);
      places_ = places_.first(count() - 1);
      updateFit();
    }
    return {places_, {onLine(places_.front()), onLine(places_.back())}};
  }

 private:
  static constexpr double kLargestOffset = 1;

  bool isWide() const { return high_.x - low_.x > high_.y - low_.y; }

  void addToSums(vec2 p, int times) {
    const double x = p.x, y = p.y;
    sumX_ += times * x, sumY_ += times * y;
    sumXX_ += times * x * x, sumYY_ += times * y * y, sumXY_ += times * x * y;
  }

  void accumulate(vec2 p) {
    addToSums(p, 1);
    low_ = {std::min(low_.x, p.x), std::min(low_.y, p.y)};
    high_ = {std::max(high_.x, p.x), std::max(high_.y, p.y)};
  }

  // Fits the coordinate that varies less as a linear function of the other one.
  void updateFit() {
    const auto n = double(count());
    const double spread = isWide() ? sumXX_ - sumX_ * sumX_ / n : sumYY_ - sumY_ * sumY_ / n;
    const double slope = spread == 0 ? 0 : (sumXY_ - sumX_ * sumY_ / n) / spread;
    a_ = isWide() ? slope : -1;
    b_ = isWide() ? -1 : slope;
    c_ = -(a_ * sumX_ + b_ * sumY_) / n;
  }

  // Infinite or NaN if the run has turned so far that the line is parallel to the direction of measurement.
  double squaredResidual(vec2 p) const {
    const double r = (a_ * p.x + b_ * p.y + c_) / (isWide() ? b_ : a_);
    return r * r;
  }

  vec2 onLine(vec2 p) const {
    return isWide() ? vec2{float(p.x), float(a_ * p.x + c_)} : vec2{float(b_ * p.y + c_), float(p.y)};
  }

  std::span<const vec2> places_;
  vec2 low_, high_;
  double sumX_ = 0, sumY_ = 0, sumXX_ = 0, sumYY_ = 0, sumXY_ = 0;
  double a_ = 0, b_ = 0, c_ = 0;  // a·x + b·y + c = 0
  double squaredResiduals_ = 0;
};

bool continues(const Line& before, const Line& after, const EDLinesParams& params) {
  return length(after.a - before.b) <= params.maxMergeGap &&
         std::fabs(cross(direction(before), direction(after))) <= params.maxMergeSine;
}

}  // namespace

std::vector<Segment> extractLines(std::span<const vec2> ridge, const EDLinesParams& params) {
  std::vector<Segment> segments;
  for (std::span rest = ridge; rest.size() > params.minLineLength;) {
    LSR fit(rest.first(params.minLineLength));
    while (fit.count() < rest.size() && fit.error() <= params.maxLineFitError) fit.extend();
    segments.push_back(fit.finish(params.minLineLength));
    rest = rest.subspan(segments.back().places.size());
  }
  return segments;
}

Lines mergeLines(const std::vector<Segment>& segments, const EDLinesParams& params) {
  Lines lines;
  for (size_t first = 0, end = 0; first < segments.size(); first = end) {
    size_t count = segments[first].places.size();
    for (end = first + 1; end < segments.size() && continues(segments[end - 1].line, segments[end].line, params); end++)
      count += segments[end].places.size();
    lines.push_back(end == first + 1 ? segments[first].line
                                     : LSR({segments[first].places.data(), count}).finish().line);
  }
  return lines;
}

}  // namespace VL::Perspective
