/*
 * Prepares images for detectors in two steps: geometry first, then pixels.
 * adjustedImageFromImage() turns and reduces an image and hands back the way to the original
 * coordinates; workingPixels() and videoPixels() render into a new buffer through renderedInto(),
 * as BGRA within a longest side or as Y'CbCr at full size. If the rendering fails they return nil,
 * not a half-filled buffer.
 */
#include "detectors/working-image.h"

#include <algorithm>
#include <cmath>

#include "Velorin/VLRenderDestination.h"
#include "Velorin/VLRenderTask.h"
#include "Velorin/image/orientation.h"

// A side never falls below one pixel: 10000 by 2 within 1024 is scaled by 0.1024, and the height
// of 0.2 becomes 1.
LXSize sizeWithin(LXSize size, double longSide) {
  const double scale = std::min(1.0, longSide / std::max(size.width, size.height));
  return {std::max(1.0, std::round(size.width * scale)), std::max(1.0, std::round(size.height * scale))};
}

Ref<VLImage> stretchedTo(const Ref<VLImage>& image, LXSize size) {
  const LXRect to{0, 0, size.width, size.height};
  return laidOver(image, to)->imageByCroppingToRect(to);
}

static Ref<DQPixelBuffer> renderedInto(const Ref<DQPixelBuffer>& pixels, const Ref<VLImage>& image,
                                       const Ref<VLContext>& context) {
  const auto destination = VLRenderDestination::withPixelBuffer(pixels);
  destination->setColorSpace(LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
  destination->_setKeepsIntermediates(false);
  return context->startTaskToRender(image, destination)->waitUntilCompleted() ? pixels : nullptr;
}

Ref<DQPixelBuffer> workingPixels(const Ref<VLImage>& image, const Ref<VLContext>& context, double longSide) {
  if (!hasFiniteArea(image)) return nullptr;
  const LXSize size = sizeWithin({image->extent().width, image->extent().height}, longSide);
  const auto pixels =
      DQPixelBufferCreate(static_cast<uint64_t>(size.width), static_cast<uint64_t>(size.height), 'BGRA');
  return renderedInto(pixels, stretchedTo(image, size), context);
}

Ref<DQPixelBuffer> videoPixels(const Ref<VLImage>& image, const Ref<VLContext>& context) {
  if (!hasFiniteArea(image)) return nullptr;
  const LXRect extent = image->extent();
  const auto pixels =
      DQPixelBufferCreate(BWNumber::truncated(extent.width), BWNumber::truncated(extent.height), '420f');
  if (!pixels) return nullptr;
  pixels->setAttachment(kDQImageBufferYCbCrMatrixKey, kDQImageBufferYCbCrMatrix_ITU_R_601_4);
  // Transparent pixels become gray, because text on them may be black or white.
  const auto placed = image->imageByApplyingTransform(LXAffineTransformMakeTranslation(-extent.x, -extent.y));
  return renderedInto(pixels, placed->imageByCompositingOverImage(VLImage::grayImage()), context);
}

LXAffineTransform ctmForImageWithBounds(const LXRect& bounds, int orientation) {
  // Between 1024 and 1228 the size stays as it is; 4000 by 3000 gets s = 0.256 and becomes 1024 by
  // 768.
  const double longSide = std::max(bounds.width, bounds.height), s = longSide > 1228 ? 1024 / longSide : 1;
  // The shift follows the scaling, so it is scaled too: an origin of 100 gives -25.6 at s = 0.256.
  // Origins within 0.01 of zero count as zero.
  const auto shift = [&](double origin) { return std::abs(origin) > 0.01 ? -origin * s : 0; };
  return LXAffineTransformConcat({s, 0, 0, s, shift(bounds.x), shift(bounds.y)},
                                 orientationTransform(orientation, {0, 0, bounds.width * s, bounds.height * s}));
}

// The translation acts before the inverse: if the result's extent begins at -1, pixel 0 first
// becomes -1 and is then led back to the original.
Ref<VLImage> adjustedImageFromImage(const Ref<VLImage>& image, int orientation, LXAffineTransform& inverseCTM) {
  const LXAffineTransform ctm = ctmForImageWithBounds(image->extent(), orientation);
  const auto adjusted = image->imageByApplyingTransform(ctm);
  // Rounding may let the extent begin a pixel before the origin.
  inverseCTM = LXAffineTransformTranslate(LXAffineTransformInvert(ctm), adjusted->extent().x, adjusted->extent().y);
  return adjusted;
}
