/*
 * Moves a ring-shaped wave outwards from the centre and hands its position to one kernel, which
 * reads both pictures and a shading image. The distance to the farthest corner of the extent sets
 * the speed, so the wave leaves the rectangle just at time 1. What the pictures cover decides how
 * they are read at their borders and where the result is cropped.
 */
#include <cmath>

#include "filters/geometry/warp-geometry.h"
#include "filters/transition/ripple.vlkl.h"
#include "filters/transition/sweep.h"
#include "filters/transition/transition.h"

namespace {

class VLRippleTransition final : public TransitionFilter {
  VL_FILTER(VLRippleTransition, VLFilter, "9", "10.4", {Transition, Video, StillImage, BuiltIn},
            "Sends a circular wave over a picture, inside of which the next one shows.")
  VL_INPUT(VLImage, inputShadingImage,
           .about =
               "The lights on a ball, which the wave's slopes reflect. Its middle lies over all that is flat. "
               "The transition can't do without it; a clear picture adds no light.");
  VL_INPUT(VLVector, inputCenter);
  VL_INPUT(VLVector, inputExtent, .def = {0, 0, 300, 300}, .about = "The rectangle that the wave has left at the end.");
  VL_INPUT(BWNumber, inputTime);
  VL_INPUT(BWNumber, inputWidth, .type = Distance, .def = 100, .min = 1, .sliderMin = 10, .sliderMax = 300,
           .about = "The wave is two and a quarter times as wide.");
  VL_INPUT(BWNumber, inputScale, .type = Scalar, .def = 50, .min = -50, .sliderMin = -50, .sliderMax = 50,
           .identity = 0, .about = "How far the wave moves pixels.");

  Ref<VLImage> between() override {
    const LXRect crossed = inputExtent->LXRectValue();
    const auto shading = heldByTexture(boundedBy(inputShadingImage, crossed));
    // All three images are needed, even at the start and the end of the transition.
    if (!inputImage || !inputTargetImage || !shading) return nullptr;

    // An empty extent may be the null rectangle, whose origin is infinite. Zero keeps the move of
    // the shading to the origin finite.
    const LXRect ball = LXRectIsEmpty(shading->extent()) ? LXRectZero : shading->extent();
    const double width = 2.25 * inputWidth->floatValue(), scale = inputScale->floatValue();
    // The kernel gets the wave's inner edge, time * way - width. With a width of 225 and a corner
    // 200 away it runs from -225, where the wave has not yet left the centre, to 200, where all of
    // it is past the corner.
    const double way = farthestFrom(inputCenter->LXPointValue(), cornersOf(crossed)) + width;
    // The shading is moved to the origin before the kernel reads it, so its region starts there
    // and covers it whole. Pixels of the pictures move by up to the scale, which can be negative;
    // without the absolute value, -50 would shrink the region instead of growing it.
    const auto region = [=](int index, const LXRect& r) {
      return index == 2 ? LXRect{0, 0, ball.width, ball.height} : LXRectInset(r, -std::fabs(scale), -std::fabs(scale));
    };
    const LXRect from = inputImage->extent(), to = inputTargetImage->extent();
    // If both images have the same extent, they are clamped, so that nothing shines through at their border, where the
    // wave pulls pixels inwards.
    const bool covers = LXRectEqualToRect(from, to);
    const auto read = [&](const Ref<VLImage>& image) { return covers ? image->imageByClampingToExtent() : image; };
    // Clamped pictures are infinite, so the extent comes from the originals. Where they differ,
    // the crossed rectangle is included, so that the wave also shows beside them.
    const LXRect extent = covers ? from : LXRectUnion(LXRectUnion(from, to), crossed);
    // Cropped, because the wave also pushes pixels over the border.
    return kernelImage(VL::_rippleTransition, LXRectInfinite, region,
                       {read(inputImage), read(inputTargetImage),
                        shading->imageByApplyingTransform(LXAffineTransformMakeTranslation(-ball.x, -ball.y))
                            ->imageByClampingToExtent(),
                        inputCenter, vec(inputTime->floatValue() * way - width, reciprocal(width / 9), 1.0 / 3, scale),
                        vec(ball.width, ball.height)})
        ->imageByCroppingToRect(extent);
  }
};

}  // namespace
