// Cuts the source into bars that slide away one after the other.
#include <cmath>

#include "filters/geometry/warp-geometry.h"
#include "filters/transition/bars-swipe.vlkl.h"
#include "filters/transition/sweep.h"
#include "filters/transition/transition.h"

namespace {

// Returns the progress at which the last bar has left the rectangle. `across` counts the bars. Each starts when the
// progress reaches its number, and takes the root of its way over `offset`. Its way is the longest line of the
// rectangle within the bar: constant between two of the corners, and shorter from bar to bar behind the second one.
double progressAtEnd(const LXRect& r, LXPoint across, double offset) {
  constexpr double kGrazed = 0.001;  // a smaller part of a bar comes from rounding
  const double width = 1 / length(across), c = std::fabs(across.x) * width, s = std::fabs(across.y) * width;
  const double bars = projectionOf(r, across).length(), last = std::max(std::ceil(bars - kGrazed) - 1, 0.0);
  const double longest = std::fmin(r.width / s, r.height / c);
  const double corner = bars - longest * s * c / width;
  // One pixel more, so that no edge stays.
  const auto leaves = [&](double bar, double way) { return bar + std::sqrt((way + 1) / offset); };
  const double full = std::min(std::floor(corner), last);
  double end = leaves(full, longest);
  if (full < last) {
    const double perBar = width / (s * c), latest = bars - perBar / offset / 4;
    for (const double bar : {std::floor(latest), std::ceil(latest)}) {
      const double shorter = std::clamp(bar, full + 1, last);
      end = std::max(end, leaves(shorter, (bars - shorter) * perBar));
    }
  }
  return end;
}

class VLBarsSwipeTransition final : public TransitionFilter {
  VL_FILTER(VLBarsSwipeTransition, VLFilter, "6", "10.5", {Transition, Video, StillImage, BuiltIn},
            "Cuts a picture into bars that slide away one after the other and uncover the next picture.")
  VL_INPUT(BWNumber, inputAngle, .def = kPi, .sliderMin = 0, .sliderMax = 2 * kPi,
           .about = "The direction in which one bar follows another, from 0 to a full turn.");
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 30, .min = 2, .sliderMin = 2, .sliderMax = 300,
           .about = "The width of a bar.");
  VL_INPUT(BWNumber, inputBarOffset, .type = Scalar, .def = 10, .min = 1, .sliderMin = 1, .sliderMax = 100,
           .about = "How far a bar has moved when the next one starts.");
  VL_INPUT(BWNumber, inputTime);

  Ref<VLImage> between() override {
    if (!inputImage) return inputTargetImage;
    const LXRect from = inputImage->extent(), to = inputTargetImage ? inputTargetImage->extent() : LXRectNull;
    // Infinite colours have no edge where bars could leave.
    const LXRect area = LXRectIsInfinite(to) ? from : LXRectIsInfinite(from) ? to : LXRectUnion(from, to);
    const double time = within(inputTime->floatValue(), 0, 1);
    if (LXRectIsEmpty(area) || LXRectIsInfinite(area)) return time < 1 ? inputImage : inputTargetImage;
    const auto source = boundedBy(inputImage, area);

    // The bars are counted from the corner that lies farthest against the direction.
    const float angle = std::isfinite(inputAngle->floatValue()) ? inputAngle->floatValue() : 0;
    const double offset = within(inputBarOffset->floatValue(), 0.001, 1e6);
    const LXPoint ahead = direction(angle), slide{-ahead.y * offset, ahead.x * offset};
    const LXPoint across = ahead * (1 / within(inputWidth->floatValue(), 2, 1e6));
    const double first = projectionOf(area, across).lowest;
    const double progress = time * progressAtEnd(area, across, offset);

    // The bars start one after the other, so the first one in a rectangle has moved farthest.
    const auto region = [=](int, const LXRect& r) {
      const Span bars = projectionOf(r, across);
      const double bar = std::max({0.0, std::floor(bars.lowest - first), -std::floor(bars.highest - first)});
      const double way = std::pow(std::max(progress - bar, 0.0), 2);
      return LXRectUnion(r, LXRectOffset(r, way * slide.x, way * slide.y));
    };
    return kernelImage(VL::_barsSwipe, LXRectInfinite, region, source,
                       {vec(across.x, across.y, -first), vec(slide), progress})
        ->imageByCompositingOverImage(inputTargetImage)
        ->imageByCroppingToRect(source->extent());
  }
};

}  // namespace
