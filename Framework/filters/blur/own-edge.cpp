/*
 * Crops the endless result of a filter to its picture, and lets a kernel restore the edge if that
 * is finite and fades.
 */
#include "filters/blur/own-edge.h"

#include "Velorin/image/fading-edge.h"
#include "filters/blur/own-edge.vlkl.h"

Ref<VLImage> endingLike(const Ref<VLImage>& picture, const Ref<VLImage>& endless) {
  const LXRect extent = picture->extent();
  const auto inside = endless->imageByCroppingToRect(extent);
  if (!fadesAtEdge(picture) || LXRectIsInfinite(extent)) return inside;
  return kernelImage(VL::_endLike, extentBetweenPixels(picture), {inside, picture, picture->imageByClampingToExtent()});
}
