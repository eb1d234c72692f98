/*
 * Finds the threshold at which a region flooded from a seed looks most like a pupil. The three
 * searches lower the threshold in coarse steps to get near the answer, and then start a new region
 * to go through the neighbourhood one level at a time. `GrowingRegion` keeps the mask between
 * steps, and `BreakoutWatch` compares each region with the one before through `breakoutScore`.
 */
#include "redeye/point-engine/thresholds.h"

#include "redeye/bitmap/seed-fill.h"

namespace VL::RedEye::PointEngine {
namespace {

// Every search first lowers the threshold in steps of this size, and then one by one.
constexpr int32_t kCoarseStep = 8;

// The region around the seed, which grows as the threshold is lowered.
class GrowingRegion {
 public:
  explicit GrowingRegion(const Descent& d)
      : channel_(d.channel), seed_(d.seed), mask_(channel_.width, channel_.height) {
    mask_.set(seed_.x, seed_.y);
  }

  // Thresholds must not rise from call to call, because the region only gains pixels. The next
  // call may overwrite the result, so copy what has to last.
  const BitmaskInfo& lowerTo(int32_t threshold) {
    incrementalSeedFill(mask_, seed_.x, seed_.y, [&](int32_t x, int32_t y) { return channel_.at(x, y) > threshold; });
    // Most thresholds lie within the pupil's edge, and add nothing.
    if (bitmaskArea(mask_) != info_.area) info_ = getBitmaskInfo(mask_, channel_);
    return info_;
  }

 private:
  const Bitmap& channel_;
  IPoint seed_;
  Bitmask mask_;
  BitmaskInfo info_;
};

// Follows the breakout scores of a descent, to tell one that stands out from those before it.
class BreakoutWatch {
 public:
  explicit BreakoutWatch(float suspicious) : suspicious_(suspicious) {}

  bool breaksOut(const BitmaskInfo& info) {
    const float score = breakoutScore(previous_, info);
    // Compares with the average of the earlier scores, so this must precede the update. If that
    // average is 0.01, a score of 0.5 in the coarse pass breaks out; if it's 0.02, it doesn't.
    const bool out = score > 1 || (score > suspicious_ && score > 30 * smoothed_);
    smoothed_ = 0.8f * score + 0.2f * smoothed_;
    previous_ = info;
    return out;
  }
  const BitmaskInfo& previous() const { return previous_; }

 private:
  float suspicious_, smoothed_ = 0;
  BitmaskInfo previous_;
};

struct BestThreshold {
  std::optional<int32_t> threshold;
  float score;

  void offer(int32_t otherThreshold, float otherScore) {
    if (otherScore > score) *this = {otherThreshold, otherScore};
  }
};

int32_t squareOf(double side) { return roundToInt(float(side) * float(side)); }

}  // namespace

std::optional<int32_t> thresholdBySize(const Descent& d, float IOD) {
  // An IOD of 100 allows areas from 30 to 529 pixels.
  const int32_t minArea = squareOf(0.055 * IOD), maxArea = squareOf(0.23 * IOD);
  GrowingRegion coarse(d);
  int32_t largeEnough = d.top;
  for (; coarse.lowerTo(largeEnough).area < minArea; largeEnough -= kCoarseStep)
    if (largeEnough < kCoarseStep) return std::nullopt;

  GrowingRegion fine(d);
  BestThreshold best{.score = -INFINITY};
  // Starts one coarse step higher, since the smallest area may have been reached between two
  // coarse levels.
  for (int32_t t = largeEnough + kCoarseStep; t >= 0; t--) {
    const BitmaskInfo& info = fine.lowerTo(t);
    if (info.area > maxArea) break;
    if (info.area >= minArea) best.offer(t, (info.contrast + info.mincontrast) / 255 + info.ovalness);
  }
  return best.threshold;
}

std::optional<int32_t> thresholdBeforeBreakout(const Descent& d) {
  int32_t start = d.low + kCoarseStep;
  GrowingRegion coarse(d);
  BreakoutWatch coarseWatch(0.44f);
  for (int32_t t = d.top; t >= d.low; t -= kCoarseStep) {
    const BitmaskInfo& info = coarse.lowerTo(t);
    // Near the highest threshold the region is still forming, so sudden growth isn't a breakout yet.
    if ((coarseWatch.breaksOut(info) && 0.68 * d.top >= t) || info.touchingEdge) {
      if (t == d.top) return std::nullopt;
      start = t + kCoarseStep;
      break;
    }
  }

  GrowingRegion fine(d);
  BreakoutWatch fineWatch(0.55f);
  for (int32_t t = start; t >= d.low; t--) {
    const BitmaskInfo& info = fine.lowerTo(t);
    // Needs the previous region, so it must come before `breaksOut`, which replaces that.
    const bool leaks = 0.6 * fineWatch.previous().mincontrast > info.mincontrast;
    if (fineWatch.breaksOut(info) || leaks || info.touchingEdge)
      return t == start ? std::nullopt : std::optional(t + 1);
  }
  return d.low;
}

std::optional<int32_t> thresholdByShape(const Descent& d) {
  // With the top below the low level, the coarse pass has no steps, and `about` is 256. The fine
  // pass then tries 255 to 248, where only a score above 0 counts.
  BestThreshold best{.score = d.top < d.low ? 0 : -INFINITY};
  const auto descend = [&](int32_t from, int32_t to, int32_t step) {
    GrowingRegion region(d);
    for (int32_t t = from; t >= to; t -= step) {
      const BitmaskInfo& info = region.lowerTo(t);
      const bool shapeless = info.area == 1 || info.touchingEdge;
      best.offer(t, shapeless ? 0 : (std::min(info.contrast, 100.f) + info.mincontrast) * info.ovalness);
      if (info.touchingEdge) break;
    }
  };
  descend(d.top, d.low, kCoarseStep);
  const int32_t about = best.threshold.value_or(256);
  descend(std::min(about + kCoarseStep, 255), std::max(about - kCoarseStep, 0), 1);
  return best.threshold;
}

int32_t thresholdOfReflection(const Descent& d) { return d.top < d.low ? 255 : std::min(d.top + kCoarseStep, 255); }

float breakoutScore(const BitmaskInfo& previous, const BitmaskInfo& current) {
  if (previous.area < 6) return 0;

  const float r = float(current.area) / float(previous.area);
  const float growth = r > 5      ? 1
                       : r > 3    ? (r - 3) * 0.125f + 0.75f
                       : r > 1.5f ? (r - 1.5f) * 0.3333333f + 0.25f
                       : r > 1.1f ? (r - 1.1f) * 0.625f
                                  : 0;

  const float q = current.ovalness / (previous.ovalness > 0 ? previous.ovalness : 0.01f);
  const bool neverOval = previous.ovalness < 0.3f && current.ovalness < 0.3f;
  const float shape = neverOval ? 0 : std::clamp((0.5f - q) * 4, 0.f, 1.f);

  const float before = previous.contrast + previous.mincontrast;
  const float k = (current.contrast + current.mincontrast) / (before != 0 ? before : 0.01f);
  // Steady contrast calms the score. If an area goes from 100 to 200 pixels and keeps its shape,
  // growth gives 0.42, and a contrast ratio of 1 takes off 0.5, which leaves 0. A ratio of 0.7
  // adds 0.53 instead, for a score of 0.94.
  const float contrast = k < 0.61f ? 1 : k < 0.8f ? (0.8f - k) * 5.26316f : k < 2 ? -0.5f * k : 0;

  return std::max(growth + shape + contrast, 0.f);
}

}  // namespace VL::RedEye::PointEngine
