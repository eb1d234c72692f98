// Glows and shadows of a shape: as single layers, or all of them around a fill.
#include <cmath>

#include "filters/interface/glows.vlkl.h"
#include "filters/interface/mapped-blur.h"

namespace {

// The size is the radius divided by kSizePerRadius and cut to a whole number: a radius of 10 gives
// a size of 3.
constexpr const char* kThreefoldReach = "About three times as far as the effect reaches, in pixels.";

Ref<VLImage> movedBy(const Ref<VLImage>& image, double dx, double dy) {
  return image->imageByApplyingTransform(LXAffineTransformMakeTranslation(dx, dy));
}

// Has the inputs and steps that both layers share. A subclass must call shows() before
// blurredShape(), since that is where a missing shape is caught.
class GlowOrShadow : public VLFilter {
 public:
  VL_INPUT(VLImage, inputImage, .about = "The shape, in its alpha.");
  VL_INPUT(VLVector, inputOffset, .type = Offset, .def = {0, 0}, .about = "How far the effect is moved.");
  VL_INPUT(BWNumber, inputRange, .type = Scalar, .def = 1.0, .min = 0.0, .max = 1.0, .sliderMin = 0.0, .sliderMax = 1.0,
           .about = "The share of the blurred shape at which the effect has its full colour.");

 protected:
  // A range of 0 is raised to 0.01, so the kernels don't get a zero.
  double range() const { return within(inputRange->doubleValue(), 0.01, 1); }
  // An effect that is neither blurred nor moved up or down is hidden by the shape.
  bool shows(bool blurred, const Ref<BWObject>& color) const {
    // The offset counts in both directions: -0.5 is enough, 0.4 is not. The image is tested first,
    // and a clear colour rules out the effect whatever the other values are.
    return inputImage && (blurred || std::fabs(inputOffset->Y()) >= 0.5) && alphaOf(color) > 0;
  }
  // Blurs first and moves the result, so the extent of what is returned already includes the
  // offset.
  Ref<VLImage> blurredShape(uint32_t size, uint32_t spread) const {
    return movedBy(_SKFMappedBlurImageWithSize(inputImage, size, spread), inputOffset->X(), inputOffset->Y());
  }
};

class SKFInnerGlowOrShadowFilter final : public GlowOrShadow {
  VL_FILTER(SKFInnerGlowOrShadowFilter, VLFilter,
            .about = "Makes the layer of a glow or a shadow inside a shape, not yet cut to the shape.")
  VL_INPUT(BWNumber, inputRadius, .type = Scalar, .def = 5.0, .min = 0.0, .max = 50.0, .sliderMin = 0.0,
           .sliderMax = 10.0, .about = kThreefoldReach);
  VL_INPUT(VLColor, inputColor, .type = Color, .def = {0, 0, 0, 0},
           .about = "The colour of the effect. The default is clear, and gives no picture.");

  Ref<VLImage> output() override {
    const double radius = inputRadius->doubleValue();
    // The radius itself is tested, not the size made from it. A radius of 2 gives a size of 0, yet
    // the layer is made, from the unblurred shape.
    if (!shows(radius > 0, inputColor.object())) return nullptr;
    const auto blurred = blurredShape(sizeForRadius(radius), 0);
    // The kernel has no limits of its own here; the crop to the blurred and moved shape makes the
    // layer finite.
    return kernelImage(VL::_innerGorS, LXRectInfinite, {blurred, inputColor, range()})
        ->imageByCroppingToRect(blurred->extent());
  }
};

// Has two ways to get its size: from inputSize, or from the radius if that input is null. A null
// size therefore means something else than a size of 0.
class SKFOuterGlowOrShadowFilter final : public GlowOrShadow {
  VL_FILTER(SKFOuterGlowOrShadowFilter, VLFilter, .about = "Makes the layer of a glow or a shadow behind a shape.")
  VL_INPUT(BWNumber, inputRadius, .type = Scalar, .def = 5.0, .min = 0.0, .max = 50.0, .sliderMin = 0.0,
           .sliderMax = 10.0,
           .about = "The radius of the blur where the size is null and the effect is moved. At 0 there is no effect.");
  VL_INPUT(BWNumber, inputSize, .type = Scalar, .def = 5.0, .min = 0.0, .max = 50.0, .sliderMin = 0.0,
           .sliderMax = 10.0, .about = "How far the effect reaches, in whole pixels.");
  VL_INPUT(BWNumber, inputSpread, .type = Scalar, .def = 0.0, .min = 0.0, .max = 100.0, .sliderMin = 0.0,
           .sliderMax = 100.0, .about = "The percentage of the size that thickens the shape; the rest softens it.");
  VL_INPUT(VLColor, inputColor, .type = Color, .def = {0, 0, 0, 0},
           .about = "The colour of the effect. The default is clear, and gives no picture.");

  Ref<VLImage> output() override {
    // Limited before the conversion below, because turning a negative or very large number into an
    // unsigned integer is undefined.
    const double radius = within(inputRadius->doubleValue(), 0, kLargestEffectSize);
    // Multiplies by the factor by which sizeForRadius() divides: without a size, a radius of 5
    // gives 14.
    const uint32_t size = inputSize ? wholePartOf(inputSize->doubleValue())  //
                                    : static_cast<uint32_t>(radius * kSizePerRadius);
    // With a size, the radius is just a switch: 5 and 7 give the same layer, while 0 leaves only
    // what the offset shows. Without a size, the effect needs a vertical offset of at least half a
    // pixel.
    if (!shows(radius > 0 && inputSize && size > 0, inputColor.object())) return nullptr;
    // The spread is a share of a given size, so it is left out where the size comes from the
    // radius. A size of 10 with a spread of 50 thickens by 5 and softens by 5.
    const auto blurred = blurredShape(size, inputSize ? wholePartOf(inputSpread->doubleValue(), 100) : 0);
    return kernelImage(VL::_outerGorS, LXRectUnion(inputImage->extent(), blurred->extent()),
                       {blurred, inputColor, range()});
  }
};

// Draws everything in one kernel call from five pictures: the shape, its blur, a moved copy of
// each, and the fill. The glows stay in place, and the shadows follow the offset.
class SKFShapeEffectBlur1 final : public VLFilter {
  VL_FILTER(SKFShapeEffectBlur1, VLFilter, .about = "Fills a shape, and gives it glows and shadows inside and outside.")
  VL_INPUT(VLImage, inputImage, .about = "The shape, in its alpha.");
  // Needed as much as the shape: without a fill there is no output, not even glows.
  VL_INPUT(VLImage, inputFill, .about = "The picture that is shown inside the shape.");
  VL_INPUT(VLVector, inputOffset, .type = Offset, .def = {0, 0},
           .about = "How far the shadows are moved to the left and down.");
  VL_INPUT(BWNumber, inputRadius, .type = Scalar, .def = 5.0, .min = 0.0, .max = 50.0, .sliderMin = 0.0,
           .sliderMax = 10.0, .about = kThreefoldReach);
  VL_INPUT(VLColor, inputGlowColorInner, .type = Color, .def = {0, 0, 0, 0}, .about = "The glow inside the shape.");
  VL_INPUT(VLColor, inputGlowColorOuter, .type = Color, .def = {0, 0, 0, 0}, .about = "The glow around the shape.");
  VL_INPUT(VLColor, inputShadowColorInner, .type = Color, .def = {0, 0, 0, 0}, .about = "The shadow inside the shape.");
  VL_INPUT(VLColor, inputShadowColorOuter, .type = Color, .def = {0, 0, 0, 0}, .about = "The shadow behind the shape.");
  VL_INPUT(BWNumber, inputShadowBlurInner, .type = Boolean, .def = true, .min = false, .max = true,
           .about = "Whether the inner shadow is soft.");
  VL_INPUT(BWNumber, inputShadowBlurOuter, .type = Boolean, .def = true, .min = false, .max = true,
           .about = "Whether the outer shadow is soft.");

  Ref<VLImage> output() override {
    if (!inputImage || !inputFill) return nullptr;
    // The offset is subtracted here, while the filters for single layers add it. An offset of (0,
    // 3) moves the shadows by -3 along y.
    const auto moved = [&](const Ref<VLImage>& image) { return movedBy(image, -inputOffset->X(), -inputOffset->Y()); };
    const auto blurred = _SKFMappedBlurImageWithSize(inputImage, sizeForRadius(inputRadius->doubleValue()), 0);
    // Moving the finished blur saves blurring the moved shape a second time.
    const auto movedBlur = moved(blurred);
    // The extent must hold both the blur in place and the moved one, or an offset would cut off
    // one of them. A missing colour becomes clear, so each effect can be left out by itself. The
    // last vector has the inner switch first and the outer one second.
    return kernelImage(VL::_shapeEffectBlur_1, LXRectUnion(blurred->extent(), movedBlur->extent()),
                       {inputImage, moved(inputImage), blurred, movedBlur, inputFill,
                        orClear(inputGlowColorInner.object()), orClear(inputGlowColorOuter.object()),
                        orClear(inputShadowColorInner.object()), orClear(inputShadowColorOuter.object()),
                        vec(inputShadowBlurInner->boolValue(), inputShadowBlurOuter->boolValue())});
  }
};

}  // namespace
