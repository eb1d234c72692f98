/*
 * Grows masks outward from a centre pixel. The radial fills test the pixels of growing squares or
 * circles and stop by a count of bright bytes, connected or not. The convex fill instead follows
 * bright runs from row to row, and holds back the last five so that it can drop what lies beyond a
 * neck. The radial fills and the disc limit their radius by the nearest edge beforehand, as their
 * loops don't check bounds.
 */
#include "redeye/masks/mask-planes.h"

#include <array>
#include <numbers>

#include "redeye/bitmap/rounding.h"
#include "redeye/masks/repair-log.h"

namespace VL::RedEye {
namespace {

// How many pixels there are to the nearest edge; negative if the centre lies outside.
int32_t roomAround(IPoint c, const Bitmap& bitmap) {
  return bitmap.bounds().contains(c.x, c.y) ? std::min({c.x, c.y, bitmap.width - 1 - c.x, bitmap.height - 1 - c.y})
                                            : -1;
}

// Negative for a centre outside, which skips the callers' loops. A budget of 100 allows at most 20
// rings, which is a square with a side of 39.
int32_t ringsFor(uint32_t budget, IPoint center, const Bitmap& bitmap) {
  return std::min(roomAround(center, bitmap), int32_t(2 * std::sqrt(float(budget))));
}

struct Run {
  int32_t row = 0, left = 0, right = 0;  // `right` is exclusive
  int32_t overlap = -1;                  // how many columns it shares with the run before
  int64_t sum = 0, weightedSum = 0;

  int32_t length() const { return right - left; }
};

// Both ends start right of the column, so the run covers the column or begins just after it, and
// has no length if both pixels are dark. Its bytes exceed the threshold, so the sum of a run with
// a length is above 0 and can be a divisor.
Run runThrough(const Bitmap& plane, uint8_t threshold, int32_t column, int32_t row) {
  Run run{row, column + 1, column + 1};
  while (run.left > 0 && plane.at(run.left - 1, row) > threshold) run.left--;
  while (run.right < plane.width && plane.at(run.right, row) > threshold) run.right++;
  for (int32_t x = run.left; x < run.right; x++) {
    run.sum += plane.at(x, row);
    run.weightedSum += int64_t(x) * plane.at(x, row);
  }
  return run;
}

// The last runs, oldest first. A run isn't copied before it is known that it doesn't lie beyond a neck.
using PendingRuns = std::array<Run, 5>;
constexpr size_t kMiddle = 2;

// Scores a run by its mean brightness, its length and its smaller overlap with a neighbour.
// Centred rows of 200 with lengths of 10, 10, 4, 10 and 10 score 8000, 3200 and 8000 around the
// middle. That is a neck, as 16000 is more than 2.8 × 3200 = 8960.
bool hasNeckInTheMiddle(const PendingRuns& runs) {
  const auto leastOverlap = [&](size_t i) { return std::min(runs[i].overlap, runs[i + 1].overlap); };
  const auto score = [&](size_t i) {
    return double(runs[i].sum / runs[i].length()) * leastOverlap(i) * runs[i].length();
  };
  const double before = score(kMiddle - 1), neck = score(kMiddle), after = score(kMiddle + 1);
  return leastOverlap(kMiddle) < 8 && neck < before && neck < after && before + after > 2.8 * neck;
}

size_t convexFillHorizontal(const Bitmap& source, Bitmap& destination, uint8_t threshold, IPoint center,
                            int32_t direction) {
  if (!source.bounds().contains(center.x, center.y)) {
    logRepair("convexFillHorizontal", "[ConvexFill] center lies outside of the buffer");
    return 0;
  }
  if (const int value = source.at(center.x, center.y); value <= threshold) {
    logRepair("convexFillHorizontal", "[ConvexFill] center is below threshold (%d < %d)", value, int(threshold));
    return 0;
  }
  const auto copy = [&](const Run& run) {
    std::copy_n(source.pixel(run.left, run.row), run.length(), destination.pixel(run.left, run.row));
  };

  constexpr int32_t kNarrowest = 5;
  PendingRuns runs;
  size_t pending = 0, seen = 0;
  for (IPoint p = center; p.y >= 0 && p.y < source.height; p.y += direction) {
    Run run = runThrough(source, threshold, p.x, p.y);
    if (!run.length()) break;
    seen += size_t(run.length());
    if (pending)
      run.overlap = std::min(run.right, runs[pending - 1].right) - std::max(run.left, runs[pending - 1].left);
    // A neck found from now on lies after the oldest run, so that can be copied.
    if (pending == runs.size()) {
      copy(runs.front());
      std::shift_left(runs.begin(), runs.end(), 1);
      pending--;
    }
    runs[pending++] = run;
    if (pending == runs.size() && hasNeckInTheMiddle(runs)) {
      // Keeps the two runs before the neck and the neck itself, but not the two beyond.
      pending = kMiddle + 1;
      break;
    }
    // The narrow run is already pending, so it still gets copied.
    if (run.length() < kNarrowest) break;
    // Going on from the centroid, weighted by brightness, lets the fill follow a slanting shape.
    p.x = int32_t(run.weightedSum / run.sum);
  }
  std::for_each_n(runs.begin(), pending, copy);
  return seen;
}

}  // namespace

// Once the budget is used up, bright bytes are written as 0 but still counted. So a result above
// the budget tells that there were more.
uint32_t radialFillRGBA8(const Bitmap& input, Bitmap& output, int channel, uint8_t threshold, uint32_t budget,
                         IPoint c) {
  struct Side {
    IPoint start, step;
  };
  uint32_t count = 0;
  for (int32_t k = 0, rings = ringsFor(budget, c, input); k < rings; k++)
    for (const auto& [start, step] :
         {Side{{-k, -k}, {0, 1}}, Side{{k, -k}, {0, 1}}, Side{{-k, -k}, {1, 0}}, Side{{-k, k}, {1, 0}}}) {
      for (int32_t i = 0; i <= 2 * k; i++) {
        const int32_t x = c.x + start.x + i * step.x, y = c.y + start.y + i * step.y;
        const bool above = input.pixel(x, y)[channel] > threshold;
        output.pixel(x, y)[channel] = above && count < budget ? 255 : 0;
        count += above;
      }
      if (count > budget) return count;
    }
  return count;
}

// The count is tested only between circles, so the last one is completed even if it passes the
// limit.
void radialFillRGBA8_circular(const Bitmap& input, Bitmap& output, int channel, uint8_t threshold, uint32_t budget,
                              float fraction, IPoint c) {
  const int64_t most = truncateToInt(float(budget) * fraction);
  int64_t count = 0;
  // Visits an offset from the centre, and the same offset turned by 90°, 180° and 270°.
  const auto visit = [&](int32_t dx, int32_t dy) {
    for (const IPoint d : {IPoint{dx, dy}, IPoint{-dy, dx}, IPoint{-dx, -dy}, IPoint{dy, -dx}}) {
      const bool above = input.pixel(c.x + d.x, c.y + d.y)[channel] > threshold;
      output.pixel(c.x + d.x, c.y + d.y)[channel] = above ? 255 : 0;
      count += above;
    }
  };
  for (int32_t r = 0, rings = ringsFor(budget, c, input); r < rings && count <= most; r++) {
    visit(0, r);
    // The midpoint method: y steps inward when `error` isn't negative. For r = 2 this visits (1,
    // 2) and (2, 1), and the turns carry them around the circle.
    for (int32_t x = 0, y = r, error = 1 - r; x < y;) {
      x++;
      if (error >= 0) error -= 2 * --y;
      error += 2 * x + 1;
      visit(x, y);
      visit(y, x);
    }
  }
}

void clipRepair(const Bitmap& input, Bitmap& output, int channel, uint8_t threshold) {
  for (int32_t y = 0; y < input.height; y++)
    for (int32_t x = 0; x < input.width; x++) {
      const uint8_t value = input.pixel(x, y)[channel];
      output.pixel(x, y)[channel] = value > threshold ? value : 0;
    }
}

void radialSplatR8(Bitmap& plane, int32_t area, IPoint c) {
  // An area of 314 gives a radius of 9, as the fraction is cut off. For a centre outside, the
  // radius is -1 and nothing is drawn.
  const int64_t r = std::min(roomAround(c, plane), truncateToInt(std::sqrt(area / std::numbers::pi)));
  for (int64_t j = -r; j <= r; j++)
    for (int64_t i = -r; i <= r; i++)
      if (i * i + j * j <= r * r) plane.at(c.x + int32_t(i), c.y + int32_t(j)) = 255;
}

size_t convexFill(const Bitmap& source, Bitmap& destination, uint8_t threshold, IPoint center) {
  const size_t below = convexFillHorizontal(source, destination, threshold, center, 1);
  // Starts a row higher, so that the centre's row isn't counted twice. If that pixel is dark or
  // outside, this half adds nothing.
  return below + convexFillHorizontal(source, destination, threshold, {center.x, center.y - 1}, -1);
}

}  // namespace VL::RedEye
