/*
 * Averages the measured light over wide areas, enlarges it to the picture's size and adds it
 * there.
 */
#include "raw/decoder/lost-light.h"

#include "raw/decoder/lost-light.vlkl.h"

Ref<VLImage> withLostLight(const Ref<VLImage>& image, Ref<VLImage> lost, double noise) {
  // The width of one of the small image's pixels in the picture: 4 at first, and 32 after three
  // halvings.
  double size = kLostLightSpacing;
  for (constexpr double kWide = 32; size < kWide; size *= 2)
    lost = kernelImage(VL::_rawMeanOfFour, LXRectInfinite, scaledBy(2), {lost});
  lost = lost->imageByInsertingIntermediate(true)->imageByApplyingTransform(LXAffineTransformMakeScale(size, size));
  return kernelImage(VL::_rawAddLight, LXRectInfinite, {image, lost, darkLight(noise)});
}
