/*
 * Smooths a portrait's sampled blur in a horizontal and a vertical pass, then puts grain on it. At
 * scale 1 the vertical kernel adds the grain itself. At other scales a kernel without noise runs,
 * and the grain is made separately, resized and added in a third step. The blur map in the alpha
 * channel travels along with the colours through the passes.
 */
#include "depth/bokeh/blur.vlkl.h"
#include "depth/stage-image.h"
#include "depth/tuning/tuning.h"

namespace {

class VLPortraitAntialias final : public VLFilter {
  VL_FILTER(VLPortraitAntialias, VLFilter,
            .about = "Smooths the gaps between the samples of a portrait's blur, and adds grain.")
  VL_INPUT(VLImage, inputImage, .about = "With the blur map in its alpha.");
  VL_INPUT(BWNumber, inputMaxBlurInPixels, .about = "The sigma where alpha is 1.");
  VL_INPUT(BWNumber, inputAntiAliasRadius, .about = "How far the smoothing reaches at scale 1.");
  VL_INPUT(BWNumber, inputLumaNoiseAmpl, .about = "The standard deviation of the grain on white.");
  VL_INPUT(BWNumber, inputLumaNoiseModelCoeff,
           .about = "0 for the same grain everywhere, 1 for grain in proportion to luma.");
  VL_INPUT(BWNumber, inputScale, .about = "The size of the image against half the sensor's.");
  VL_INPUT(VLVector, inputRect, .about = "Its size chooses the grain's pattern at scale 1.");
  VL_INPUT(VLVector, inputSensorSize, .about = "Chooses the grain's pattern at other scales.");

  Ref<VLImage> output() override {
    if (!inputImage) return VLImage::emptyImage();
    const LXRect extent = inputImage->extent();
    const float scale = inputScale->floatValue(), widest = inputMaxBlurInPixels->floatValue(),
                radius = inputAntiAliasRadius->floatValue();
    const float amplitude = inputLumaNoiseAmpl->floatValue(), byLuma = inputLumaNoiseModelCoeff->floatValue();
    // Below scale 1 the reach shrinks with the image but not under 3 pixels: a radius of 8 gives 4
    // at scale 0.5, and 3 instead of 2 at scale 0.25. From scale 1 upwards it is the plain radius.
    // The same number sets the kernels' loops and the regions they ask for, so the two can't drift
    // apart.
    const double reach = within(scale < 1 ? std::max(3.0f, radius * scale) : radius, 0, kMostRadius);

    // The extent is infinite because the vertical pass reads rows above and below the image. The
    // clamped input provides them.
    const auto rows = stageImage(VL::_sparserendering_antialias_x, LXRectInfinite, grownBy(reach, 0),
                                 {inputImage->imageByClampingToExtent(), widest, reach, scale}, kVLFormatRGBAh);
    if (scale == 1)
      return stageImage(VL::_sparserendering_antialias_y, extent, grownBy(0, reach),
                        {rows, vec(widest, reach, byLuma, amplitude), vec(inputRect->Z(), inputRect->W(), scale)},
                        kVLFormatRGBAh);
    // This stays infinite as well; the crop to the image's extent comes with the grain.
    const auto smoothed = stageImage(VL::_sparserendering_antialias_y_no_noise, LXRectInfinite, grownBy(0, reach),
                                     {rows, vec(widest, reach, scale)}, kVLFormatRGBAh);
    // With an amplitude of 0 the noise generator is left out, but the kernel still runs, with an
    // empty image in its place.
    return stageImage(VL::_sparserendering_add_noise, extent,
                      {smoothed, amplitude != 0 ? grain(scale) : VLImage::emptyImage(), vec(byLuma, amplitude)},
                      kVLFormatRGBAh);
  }

  // The grain for scale 1, resized. Sizes below a quarter would cost more and look the same.
  Ref<VLImage> grain(float scale) const {
    const double s = within(scale, 0.25, 64);
    // The pattern depends on half the sensor's size and not on the scale, so a preview and the
    // full picture show the same grain, resized. It is rendered before the transform, so that the
    // resizing works on finished pixels.
    return stageImage(VL::_noiseGenerator, LXRectInfinite, {vec(inputSensorSize->X() / 2, inputSensorSize->Y() / 2)},
                      kVLFormatRh)
        ->_imageByRenderingToIntermediate()
        ->imageByApplyingTransform(LXAffineTransformMakeScale(s, s), false);
  }
};

}  // namespace
