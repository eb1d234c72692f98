/*
 * Blurs an image by the distance from a line, while a band along that line stays sharp and can be
 * made more vivid. Three versions of the image are prepared: one sharpened, one blurred by the
 * radius and one by three times the radius. A kernel then mixes them at each pixel, guided by a
 * vector that measures the distance from the line. Without a usable radius or line, the work ends
 * early.
 */
#include "Velorin/image/fading-edge.h"
#include "filters/blur/own-edge.h"
#include "filters/geometry/warp-geometry.h"
#include "filters/stylize/depth-of-field.vlkl.h"

namespace {

class VLDepthOfField final : public VLFilter {
  VL_FILTER(VLDepthOfField, VLFilter, "9", "10.6", {Stylize, Video, StillImage, BuiltIn},
            "Keeps a band of a picture sharp and blurs the rest more and more, as a tilted lens does.")
  VL_INPUT(VLImage, inputImage);
  VL_INPUT(VLVector, inputPoint0, .type = Position, .def = {0, 300}, .about = "A point of the line that stays sharp.");
  VL_INPUT(VLVector, inputPoint1, .type = Position, .def = {300, 300}, .about = "Another point of that line.");
  VL_INPUT(BWNumber, inputSaturation, .type = Scalar, .def = 1.5, .min = 0.0, .sliderMin = 0.0, .sliderMax = 10.0,
           .about = "How vivid the colours of the sharp band are; 1 leaves them.");
  VL_INPUT(BWNumber, inputUnsharpMaskRadius, .type = Scalar, .def = 2.5, .min = 0.0, .sliderMin = 0.0,
           .sliderMax = 10.0, .about = "The size of the details that are sharpened in the band.");
  VL_INPUT(BWNumber, inputUnsharpMaskIntensity, .type = Scalar, .def = 0.5, .min = 0.0, .sliderMin = 0.0,
           .sliderMax = 10.0, .about = "How much they are sharpened.");
  VL_INPUT(BWNumber, inputRadius, .type = Scalar, .def = 6.0, .min = 0.0, .sliderMin = 0.0, .sliderMax = 30.0,
           .about = "The blur a quarter of the picture's height from the line; at half of it, it is three times that.");

  Ref<VLImage> inFocus() const {
    Ref<VLImage> image = inputImage;
    if (const float saturation = inputSaturation->floatValue(); saturation != 1)
      image = image->imageByApplyingFilter("VLColorControls", {{kVLInputSaturationKey, saturation}});
    // Written as a negation, so that a value that isn't a number skips the sharpening too.
    if (!(inputUnsharpMaskRadius->floatValue() > 0 && inputUnsharpMaskIntensity->floatValue() > 0)) return image;
    return image->imageByApplyingFilter("VLUnsharpMask", {{kVLInputRadiusKey, inputUnsharpMaskRadius},
                                                          {kVLInputIntensityKey, inputUnsharpMaskIntensity}});
  }
  // Clamped before the blur, so that nothing clear from outside is mixed into the border;
  // endingLike then gives the result the end of the original.
  Ref<VLImage> outOfFocus(float radius) const {
    return endingLike(inputImage, inputImage->imageByClampingToExtent()->imageByApplyingFilter(
                                      "VLDiscBlur", {{kVLInputRadiusKey, radius}}));
  }

  Ref<VLImage> output() override {
    const float radius = inputRadius->floatValue();
    // Without a blur the input is returned as it is, even without the saturation and sharpening of
    // the band.
    if (!inputImage || !(radius > 0)) return inputImage;
    const auto sharp = inFocus();
    const LXPoint onLine = pointOf(inputPoint0), along = pointOf(inputPoint1) - onLine;
    const LXRect own = inputImage->_extentOfPicture();
    // If the image has no height, the length of the line determines the size.
    const double quarter = (LXRectIsInfinite(own) ? length(along) : own.height) / 4;
    // Two equal points give no direction, and the division below would be by zero. The sharpened
    // image is still returned.
    if (!(length(along) > 0 && quarter > 0)) return sharp;
    // At a right angle to the line, and 1 / quarter long, so that its dot product with an offset
    // from the line counts quarters of the height. With the default points and a height of 400, it
    // is (0, 0.01): 100 pixels above the line give 1, and 200 give 2.
    const LXPoint across = LXPoint{-along.y, along.x} * (1 / length(along) / quarter);
    return kernelImage(VL::_tiltShift, extentBetweenPixels(sharp),
                       {sharp, outOfFocus(radius), outOfFocus(3 * radius), vec(onLine), vec(across)});
  }
};

}  // namespace
