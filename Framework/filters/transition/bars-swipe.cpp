// The source in bars that slide away one after the other.
#include <cmath>

#include "filters/geometry/warp-geometry.h"
#include "filters/transition/bars-swipe.vlkl.h"
#include "filters/transition/sweep.h"

namespace {

// The area and the bars' angle, turned by whole quarters so that the first bar lies at the origin.
struct Quadrant {
  float width, height, sine, cosine;
};

// The progress at which the last bar has left. A bar needs the root of its way over `offset`, and has gone when it has
// crossed either the width or the height that lies before it. Roots of negative ways are passed over.
double maximum_time(const Quadrant& q, float barWidth, float offset) {
  constexpr double kNearlyNothing = 0.00001;
  const auto timeFor = [&](double across, double up) {
    return std::fmin(std::sqrt(across / (offset * q.sine)), std::sqrt(up / (offset * q.cosine)));
  };
  const int bars = truncated(std::ceil((q.height * q.sine + q.width * q.cosine) / barWidth));
  double time = 0;
  if (q.sine < kNearlyNothing) {
    time = std::sqrt(q.height / offset) + bars - 1;
  } else if (q.cosine < kNearlyNothing) {
    time = std::sqrt(q.width / offset) + bars - 1;
  } else if (bars == 1) {
    time = timeFor(q.width, q.height);
  } else {
    bool pastCorner = false;
    for (int bar = 1; bar < bars; ++bar) {
      // The upper end of the edge before this bar, which lies on the left side or else on the top.
      const double edge = bar * barWidth;
      const double along = std::fmax(-edge * q.cosine / q.sine, (edge * q.sine - q.height) / q.cosine);
      const double x = edge * q.cosine + along * q.sine, y = edge * q.sine - along * q.cosine;
      if (!pastCorner && x > kNearlyNothing) {
        pastCorner = true;
        time = std::fmax(time, bar - 1 + timeFor(q.width, q.height));
      }
      time = std::fmax(time, bar + timeFor(q.width - x, y));
    }
  }
  return time + kNearlyNothing;
}

class VLBarsSwipeTransition final : public VLFilter {
  VL_FILTER(VLBarsSwipeTransition, VLFilter, "6", "10.5", {Transition, Video, StillImage, BuiltIn},
            "Cuts a picture into bars that slide away one after the other and uncover the next picture.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLImage, inputTargetImage);
  VL_INPUT(BWNumber, inputAngle, .def = kPi, .sliderMin = 0, .sliderMax = 2 * kPi,
           .about = "The direction in which one bar follows another, from 0 to a full turn.");
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 30, .min = 2, .sliderMin = 2, .sliderMax = 300,
           .about = "The width of a bar.");
  VL_INPUT(BWNumber, inputBarOffset, .type = Scalar, .def = 10, .min = 1, .sliderMin = 1, .sliderMax = 100,
           .about = "How far a bar has moved when the next one starts.");
  VL_INPUT(BWNumber, inputTime);

  Ref<VLImage> output() override {
    if (!inputImage) return inputTargetImage;
    constexpr double kLargest = 16384;
    const LXRect both = LXRectUnion(inputImage->extent(), inputTargetImage->extent());
    const auto width = static_cast<float>(std::min(both.width, kLargest));
    const auto height = static_cast<float>(std::min(both.height, kLargest));
    const float angle = inputAngle->floatValue(), sine = std::sin(angle), cosine = std::cos(angle);
    const float barWidth = std::fmax(inputWidth->floatValue(), 2.0f), offset = inputBarOffset->floatValue();

    // The bars are counted from the corner that lies farthest against the direction.
    const float s = std::fabs(sine), c = std::fabs(cosine);
    const int quarters = truncated(static_cast<float>(angle / (kPi / 2)));
    const LXPoint across{(quarters == 1 || quarters == 2 ? -c : c) / barWidth,
                         (quarters == 2 || quarters == 3 ? -s : s) / barWidth};
    const double first = projectionOf({0, 0, width, height}, across).lowest;
    const Quadrant quadrant = quarters == 1 || quarters == 3 ? Quadrant{height, width, c, s}
                              : quarters == 2                ? Quadrant{width, height, s, c}
                                                             : Quadrant{width, height, sine, cosine};
    const double end = maximum_time(quadrant, barWidth, offset);
    const double progress = std::isfinite(end) ? within(inputTime->floatValue(), 0, 1) * end : 0;
    const LXPoint slide{-sine * offset, cosine * offset};

    // No bar of a rectangle has moved farther than its first.
    const auto region = [=](int, const LXRect& r) {
      const Span bars = projectionOf(r, across);
      const double bar = std::max({0.0, std::floor(bars.lowest - first), -std::floor(bars.highest - first)});
      const double way = std::pow(std::max(progress - bar, 0.0), 2);
      return LXRectUnion(r, LXRectOffset(r, way * slide.x, way * slide.y));
    };
    return kernelImage(VL::_barsSwipe, LXRectInfinite, region, inputImage,
                       {vec(across.x, across.y, -first), vec(slide), progress})
        ->imageByCompositingOverImage(inputTargetImage)
        ->imageByCroppingToRect(inputImage->extent());
  }
};

}  // namespace
