/*
 * Builds tables that map each of the 256 shades to a new one, and adjusts shade templates toward
 * those of an existing pupil.
 */
#include "redeye/point-engine/tonality.h"

namespace VL::RedEye::PointEngine {
namespace {

template <class F>
TransferTable tableOf(F entry) {
  TransferTable table;
  for (int32_t i = 0; i < 256; i++) table[size_t(i)] = clampToByte(entry(i));
  return table;
}

}  // namespace

TransferTable automaticTransferTable(int32_t average, int32_t target) {
  constexpr int32_t kLastDarkened = 180, kFade = 20;
  const float factor = target < average ? float(target) / float(average) : 1;
  return tableOf([&](int32_t i) {
    const float spared = float(std::clamp(i - kLastDarkened, 0, kFade)) / kFade;
    // For an average of 100 and a target of 50, shade 100 becomes 50 and 180 becomes 90, but 200
    // stays 200.
    return roundToInt(float(i) * (spared * (1 - factor) + factor));
  });
}

TransferTable buildTransferTable(const ShadeTemplate& source, const ShadeTemplate& target) {
  constexpr int32_t kFirstKept = 240;
  return tableOf([&](int32_t i) {
    const auto ramp = [&](IPoint from, IPoint to) {
      // Neither ramp divides by 0: the first serves shades from `lo` to below `med`, and the
      // second those from `med` to below 240.
      return from.y + roundToInt(float((i - from.x) * (to.y - from.y)) / float(to.x - from.x));
    };
    if (i >= kFirstKept) return i;
    if (i < source.lo) return target.lo;
    if (i < source.med) return ramp({source.lo, target.lo}, {source.med, target.med});
    return ramp({source.med, target.med}, {kFirstKept, kFirstKept});
  });
}

ShadeTemplate withMedianLike(ShadeTemplate target, const ShadeTemplate& existing) {
  const double range = existing.hi - existing.lo, fraction = range != 0 ? (existing.med - existing.lo) / range : 0.5;
  target.med = roundToInt(fraction * (target.hi - target.lo) + target.lo);
  return target;
}

ShadeTemplate movedToward(ShadeTemplate target, const ShadeTemplate& existing) {
  const int32_t lo = roundToInt(0.6641 * target.lo + 0.3359 * existing.lo);
  target.hi = std::min(lo + target.hi - target.lo, 255);
  // Set last, since the line above needs the old `lo` to keep the target's range.
  target.lo = lo;
  return target;
}

}  // namespace VL::RedEye::PointEngine
