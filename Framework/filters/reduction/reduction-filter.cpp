/*
 * Reduces a rectangle of an image to one pixel in repeated passes, and joins single pixels into
 * rows. The rectangle is first cut to the image and to whole pixels, and refused if too large;
 * what remains is moved to the origin, where the passes start. A null rectangle becomes a nil
 * image on the way and an empty image at the end.
 */
#include "filters/reduction/reduction-filter.h"

#include <cmath>

#include "core/log.h"
#include "filters/reduction/reduction-filter.vlkl.h"
#include "filters/within-reach.h"

// Rounds inwards: a rectangle from 0.5 to 3.5 gives x = 1 and w = 2, the pixels 1 and 2.
LXRect wholePixelsOf(const LXRect& rect) {
  const LXRect r = LXRectStandardize(rect);
  if (LXRectIsEmpty(r) || LXRectIsInfinite(r)) return LXRectNull;
  const double x = std::ceil(r.x), y = std::ceil(r.y);
  const double w = std::floor(r.x + r.width) - x, h = std::floor(r.y + r.height) - y;
  return w > 0 && h > 0 ? LXRect{x, y, w, h} : LXRectNull;
}

LXRect pixelsToSumUp(const Ref<VLImage>& image, const Ref<VLVector>& rectangle) {
  const LXRect r = wholePixelsOf(LXRectIntersection(image->extent(), rectangle->LXRectValue()));
  if (LXRectIsNull(r) || isWithinReach(r)) return r;
  vl_logger_filter().log(BWLog::Error, "A rectangle of %g by %g pixels is too large to be summed up.", r.width,
                         r.height);
  return LXRectNull;
}

// Joins images into a row, half by half, so that the recipe stays shallow.
static Ref<VLImage> rowFrom(size_t x, std::span<const Ref<VLImage>> images) {
  // Needs at least one image, as an empty span would be halved without end; rowOfPixels sees to
  // that.
  if (images.size() == 1)
    return images[0]->imageByClampingToExtent()->imageByCroppingToRect({static_cast<double>(x), 0, 1, 1});
  const size_t half = images.size() / 2;
  return rowFrom(x + half, images.subspan(half))->imageByCompositingOverImage(rowFrom(x, images.first(half)));
}
Ref<VLImage> rowOfPixels(std::span<const Ref<VLImage>> images) {
  return images.empty() ? VLImage::emptyImage() : rowFrom(0, images);
}

LXRect VLReductionFilter::region() const { return pixelsToSumUp(inputImage, inputExtent); }

Ref<VLImage> VLReductionFilter::offsetAndCrop() const {
  const LXRect r = region();
  if (LXRectIsNull(r)) return nullptr;
  return inputImage->imageByApplyingTransform({1, 0, 0, 1, -r.x, -r.y})
      ->imageByCroppingToRect({0, 0, r.width, r.height});
}

Ref<VLImage> VLAreaReductionFilter::output() {
  Ref<VLImage> image = offsetAndCrop();
  if (!image) return VLImage::emptyImage();
  double w = image->extent().width, h = image->extent().height;
  int pass = 0;
  // With all four kernels, 10 by 7 pixels become 3 by 2, then 2 by 1, then 1 by 1.
  const auto reduce = [&](const VL::GeneralKernel* kernel, int across, int down) {
    const Any bound = across == 1 ? Any(h) : down == 1 ? Any(w) : Any(vec(w, h));
    // Copied into `read` before w and h change: reading is limited by the size before the pass,
    // the output by the size after it.
    const LXRect whole{0, 0, w, h};
    const Region read = [=](int, const LXRect& r) { return LXRectIntersection(scaledBy(across, down)(0, r), whole); };
    w = std::ceil(w / across), h = std::ceil(h / down);
    // A missing kernel gives nil, which ends the loops and leads to an empty image.
    image = kernel ? kernelImage(*kernel, {0, 0, w, h}, read, {image, bound, pass++}) : nullptr;
  };
  while (image && _reduce4X4() && w > 2 && h > 2) reduce(_reduce4X4(), 4, 4);
  while (image && _reduce2X2() && w > 1 && h > 1) reduce(_reduce2X2(), 2, 2);
  while (image && h > 1) reduce(_reduce1X4(), 1, 4);
  while (image && w > 1) reduce(_reduce4X1(), 4, 1);
  if (!image) return VLImage::emptyImage();
  return kernelImage(VL::_reduceCrop, {0, 0, 1, 1}, grownBy(0), {image});
}
