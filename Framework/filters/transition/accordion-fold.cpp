#include <cmath>

#include "filters/transition/accordion-fold.vlkl.h"
#include "filters/transition/transition.h"

namespace {

// An image, moved so that the middle of its bottom edge is at the origin. It moves by whole pixels, so that it stays
// sharp if its width is odd.
struct Standing {
  explicit Standing(const Ref<VLImage>& given) {
    const LXRect e = LXRectIsEmpty(given->extent()) ? LXRectZero : given->extent();
    const double half = std::floor(e.width / 2);
    foot = {e.x + half, e.y};
    place = {-half, 0, e.width, e.height};
    image = given->imageByApplyingTransform(LXAffineTransformMakeTranslation(-foot.x, -foot.y));
  }
  LXPoint foot;
  LXRect place;
  Ref<VLImage> image;
};

// Region of interest of a warp that keeps the order of rows, and reads columns at up to `widest` times their distance
// from the middle.
template <class RowOf>
Region foldedRegion(double widest, RowOf rowOf) {
  return [=](int, const LXRect& r) {
    if (LXRectIsInfinite(r)) return r;
    const double bottom = rowOf(LXRectGetMinY(r)), height = rowOf(LXRectGetMaxY(r)) - bottom;
    return LXRectInset(LXRectUnion({r.x, bottom, r.width, height}, {r.x * widest, bottom, r.width * widest, height}),
                       -1, -1);
  };
}

class VLAccordionFoldTransition final : public TransitionFilter {
  VL_FILTER(VLAccordionFoldTransition, VLFilter, "8", "10.10", {Transition, Video, StillImage, BuiltIn},
            "Fades between two pictures of different heights while the rows that one has more unfold like bellows.")
  VL_INPUT(BWNumber, inputBottomHeight, .type = Distance, .def = 0, .min = 0,
           .about = "How far above the bottom edge the folds begin.");
  VL_INPUT(BWNumber, inputNumberOfFolds, .type = Scalar, .def = 3, .min = 1, .max = 50, .sliderMin = 1,
           .sliderMax = 10);
  VL_INPUT(BWNumber, inputFoldShadowAmount, .type = Scalar, .def = 0.1, .min = 0, .max = 1, .sliderMin = 0,
           .sliderMax = 1);
  VL_INPUT(BWNumber, inputTime);

  Ref<VLImage> between() override {
    if (!inputImage || !inputTargetImage || isEndless(*this, inputImage) || isEndless(*this, inputTargetImage))
      return nullptr;
    const double time = inputTime->doubleValue();
    if (!(time > 0)) return inputImage;
    if (time >= 1) return inputTargetImage;
    const Standing source(inputImage), target(inputTargetImage);
    return (target.place.height < source.place.height ? unfolded(target, source, 1 - time)
                                                      : unfolded(source, target, time));
  }

  Ref<VLImage> unfolded(const Standing& low, const Standing& tall, double open) const {
    const double folds = within(std::round(inputNumberOfFolds->doubleValue()), 1, 50);
    // The band repeats the bottom row of the low image. At the very edge, half of that row would be missing.
    const double bottom = std::fmax(inputBottomHeight->doubleValue(), 0.5);
    const double more = tall.place.height - low.place.height, gap = open * more, hidden = more - gap;
    const double narrowing = hidden / (folds * (low.place.width + tall.place.width)), squeeze = reciprocal(open);
    const auto foldParms = vec(2 * folds, narrowing, within(inputFoldShadowAmount->doubleValue(), 0, 1) * (1 - open));
    const auto dims = vec(bottom, gap, squeeze, hidden);

    const auto lowRow = [=](double y) { return std::min(y, std::max(y - gap, bottom)); };
    const auto tallRow = [=](double y) { return std::max(y, std::min((y - bottom) * squeeze + bottom, y + hidden)); };
    const LXRect both = LXRectUnion(low.place, tall.place), extent{both.x, 0, both.width, low.place.height + gap};
    const auto lowFolded =
        kernelImage(VL::_accordianWarpS, extent, foldedRegion(1 + narrowing, lowRow), low.image, {foldParms, dims});
    const auto tallFolded =
        kernelImage(VL::_accordianWarpT, extent, foldedRegion(1 + narrowing, tallRow), tall.image, {foldParms, dims});
    return kernelImage(VL::_accordionMix, extent, {lowFolded, tallFolded, foldParms, open, dims})
        ->imageByApplyingTransform(LXAffineTransformMakeTranslation(std::lerp(low.foot.x, tall.foot.x, open),
                                                                    std::lerp(low.foot.y, tall.foot.y, open)));
  }
};

}  // namespace
